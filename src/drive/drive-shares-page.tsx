/*
 * Lists the share codes page by page, and lets the person see a code again or revoke it. Tapping a
 * row opens the code in a dialog; the button at its end asks for confirmation, revokes the share
 * and reloads the list. List and revocation use the same controller, which is how the refresh
 * reaches the rows.
 */
import { driveLocalizationsOf, type NimbrelDriveLocalizations } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { systemClock } from "../toolkit/clock.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import type { DriveApi, DriveShare } from "./drive-api.ts";
import { driveDateLabel } from "./drive-file.ts";
import { DriveScaffold, orToast, useListTexts } from "./drive-screen.tsx";
import { showShareCodeDialog } from "./share-sheets.tsx";

/** The codes that the person has given out. */
export function DriveSharesPage({ api }: { api: DriveApi }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const shares = useOwned(() => cursorPagedController((cursor) => api.listShares(cursor)));
  const revokeLabel = texts.pick("撤销分享", "Revoke share");
  const revoke = async ({ id }: DriveShare) => {
    const question = texts.pick(
      "撤销后这个分享码不能再用；别人已经存下的不受影响。",
      "The code stops working. Copies others already saved are not affected.",
    );
    const isSure = await showConfirmDialog(context, question, { title: revokeLabel, confirmLabel: revokeLabel });
    // The page may have been closed while the question was open; then nothing is revoked, even
    // after a yes.
    if (!isSure || !context.mounted) return;
    // `orToast` turns a failure into a toast and answers false, so the list is reloaded after a
    // success and otherwise stays as it is, with the share still in it.
    if (await orToast(context, () => api.revokeShare(id))) await shares.refresh();
  };
  return (
    <DriveScaffold title={texts.pick("我分享的", "My shares")}>
      <NPagedListView
        controller={shares}
        itemBuilder={(share) => (
          <NInfoRow
            icon={glyphs.link}
            hue="blue"
            title={share.name}
            subtitle={`${share.code} · ${expiryLabel(texts, share)}`}
            onTap={() => showShareCodeDialog(context, share.code)}
            trailing={<NToolbarButton icon={glyphs.trash2} label={revokeLabel} onPressed={() => revoke(share)} />}
          />
        )}
        emptyIcon={glyphs.link}
        emptyText={texts.pick("还没有分享过文件", "Nothing shared yet")}
        {...useListTexts()}
      />
    </DriveScaffold>
  );
}

/**
 * Null has to be handled first, as it stands for a share without an end. The comparison is strict:
 * with the clock at 1000, an end of 999 reads as expired, while 1000 still shows its date. The
 * label is worked out on rendering, so a row that expires while on screen changes with the next
 * render.
 */
function expiryLabel(texts: NimbrelDriveLocalizations, { expiresAt }: DriveShare): string {
  if (expiresAt === null) return texts.pick("永久有效", "No expiry");
  if (expiresAt < systemClock.now()) return texts.pick("已过期", "Expired");
  const date = driveDateLabel(expiresAt);
  return texts.pick(`${date} 到期`, `Expires ${date}`);
}
