/*
 * Shows a member's invite code with the counts that have come of it, and takes the code of whoever
 * invited them. Code and counts come out of one load, while the form keeps its own field and
 * reports its own errors. Binding a code doesn't load the page again, so the counts stay as they
 * were loaded.
 */
import { AccountField, useAccountForm } from "../account/account-fields.tsx";
import { accountText } from "../account/account-texts.ts";
import { LoadedPage } from "../account/loaded-page.tsx";
import { useLoad } from "../account/use-load.tsx";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NSurfaceCard } from "../kit/content/tiles/surface-card.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { writeClipboard } from "../platform/engine/view/app-clipboard.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { activitySectionTitle } from "./activity-sections.ts";
import styles from "./invite-page.module.css";
import type { InviteInfo } from "./member-records.ts";
import type { MemberServices } from "./member-services.ts";
import { loadErrorText, rewardActionErrorText } from "./reward-error-texts.ts";
import { hasPoints } from "./rewards.ts";
import { NStatTile, StatCard } from "./stat-tile.tsx";

/** The member's own invitation, what has come of it, and the place for the code of whoever has invited them. */
export function InvitePage({ services }: { services: MemberServices }) {
  const texts = pagesLocalizationsOf(useUiContext());
  // The cards are drawn from this one reply, so they need no loading states of their own.
  const load = useLoad(() => services.member.invite());
  return (
    <LoadedPage title={activitySectionTitle(texts, "invite")} load={load} errorText={loadErrorText}>
      {(invite) => (
        <div className={styles.cards}>
          <CodeCard code={invite.code} />
          <CountsCard invite={invite} />
          <BindCard services={services} />
        </div>
      )}
    </LoadedPage>
  );
}

function CodeCard({ code }: { code: string }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  async function copy() {
    // Awaited before the toast, so that "copied" isn't claimed while the writing is still under
    // way. The page may have been closed in the meantime, hence the question whether it is still
    // mounted.
    await writeClipboard({ text: code, html: "" });
    if (context.mounted) showToast(context, accountText(texts, "copied"));
  }
  return (
    <NSurfaceCard>
      <div className={styles.code}>
        <span className={styles.label}>{texts.pick("我的邀请码", "我的邀請碼", "My invite code")}</span>
        <strong>
          {groupsOf(code).map((group, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two groups may read the same.
            <span key={i}>{group}</span>
          ))}
        </strong>
        <NActionButton filled label={texts.pick("复制邀请码", "複製邀請碼", "Copy code")} onPressed={copy} />
      </div>
    </NSurfaceCard>
  );
}

/** Four letters are read at a glance. Only the eye sees the gap between them: whoever copies the code gets none. */
function groupsOf(code: string): readonly string[] {
  // "ABCDEFGHIJ" becomes "ABCD", "EFGH" and "IJ". The `u` flag keeps a character outside the basic
  // plane whole, and `s` lets the dot take line breaks, so nothing of the code is dropped. An
  // empty code matches nothing, and `match` then returns null, hence the empty list.
  return code.match(/.{1,4}/gsu) ?? [];
}

/**
 * The count of rewards appears only where the app shows points at all; the other two always do.
 */
function CountsCard({ invite: { invited, activated, rewarded } }: { invite: InviteInfo }) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <StatCard>
      <NStatTile value={invited} label={texts.pick("成功邀请", "成功邀請", "Invited")} />
      <NStatTile value={activated} label={texts.pick("已激活", "已啟用", "Activated")} />
      {hasPoints() && <NStatTile value={rewarded} label={texts.pick("已发奖励", "已發獎勵", "Rewarded")} />}
    </StatCard>
  );
}

function BindCard({ services }: { services: MemberServices }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // The name `code` ties three places together: this field, the `name` of the `AccountField` and
  // the key under which an error is returned. Renaming one means renaming all.
  const form = useAccountForm(() => ({ code: "" }));

  // Serves both the button and the keyboard's done key, so the checks stand here and not at either
  // of them.
  async function bind() {
    const { code: field } = form.fields;
    // Spaces around a pasted code are dropped. If nothing remains, nothing is sent and no error
    // appears.
    const code = field.value.trim();
    if (code === "") return;
    await form.run(
      async () => {
        // The device id is fetched first and goes along with the code. If either call fails, the
        // lines below are skipped: the field keeps what was typed for another try, and the error
        // becomes the text for `code`.
        await services.member.bindInvite(code, await services.deviceId());
        field.value = "";
        if (context.mounted) {
          showToast(context, texts.pick("绑定成功", "繫結成功", "Bound successfully"), { tone: "success" });
        }
      },
      (error) => ({ code: rewardActionErrorText(texts, error) }),
    );
  }
  return (
    <NSurfaceCard>
      <div className={styles.bind}>
        <h2>{texts.pick("填写邀请码", "填寫邀請碼", "Enter an invite code")}</h2>
        <AccountField
          form={form}
          name="code"
          label={texts.pick("邀请码", "邀請碼", "Invite code")}
          inputAction="done"
          onSubmitted={bind}
        />
        <NActionButton label={texts.pick("绑定", "繫結", "Bind")} busy={form.busy} onPressed={bind} />
      </div>
    </NSurfaceCard>
  );
}
