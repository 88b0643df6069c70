/*
 * Opens the drive page and ties it to whoever is signed in. Names of interrupted uploads are taken
 * from the manager and shown before the page is pushed. Once open, the page follows the account: a
 * change closes what lies above it and builds the home page anew with the new account's queue.
 */
import { useEffect, useMemo, useRef } from "react";
import { appLocalizationsOf } from "../base/localizations.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { ValueListenable } from "../toolkit/change-notifier.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import { DriveHomePage } from "./drive-home-page.tsx";
import { closePagesAbove } from "./drive-screen.tsx";
import type { DriveUploadManager } from "./uploads/drive-upload-manager.ts";

/** How many names a toast has room for. */
const MOST_NAMES = 5;

type Account = ValueListenable<{ readonly id: bigint } | null>;

/** Opens the drive of the signed-in account, and tells once which of its uploads were interrupted for good. */
export async function openDrivePage(context: UiContext, drive: DriveUploadManager, account: Account): Promise<void> {
  const names = await drive.takeInterruptedNames();
  if (names.length > 0) {
    const text = appLocalizationsOf(context).pick(
      "这些上传被中断了, 请重新上传: ",
      "These uploads were interrupted, please upload them again: ",
    );
    // With seven names the toast lists five and ends in "(+2)"; with five or fewer nothing is
    // added.
    const more = names.length - MOST_NAMES;
    showToast(context, text + names.slice(0, MOST_NAMES).join(", ") + (more > 0 ? ` … (+${more})` : ""));
  }
  if (!context.mounted) return;
  await pushPage(context, {
    name: "drive",
    build: () => (
      <TrackedPage pageName="drive">
        <DriveRoutePage drive={drive} account={account} />
      </TrackedPage>
    ),
  });
}

/** Another account gets a drive of its own: nothing of the last one's stays. */
function DriveRoutePage({ drive, account }: { drive: DriveUploadManager; account: Account }) {
  const context = useUiContext();
  const id = useValue(account)?.id ?? null;
  const shownFor = useRef(id);
  useEffect(() => {
    // Only leaving an account counts, be it for another or for none. Going from null to an account
    // closes nothing.
    const isOver = shownFor.current !== null && shownFor.current !== id;
    shownFor.current = id;
    if (isOver) closePagesAbove(context);
  }, [context, id]);
  const { api, shell, queue } = drive;
  const parts = useMemo(() => ({ api, shell, queue }), [api, shell, queue]);
  // The key changes with the account, so React discards the old page together with its state.
  return <DriveHomePage key={String(id)} drive={parts} />;
}
