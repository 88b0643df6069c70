/*
 * Asks for the current password and, twice, for a new one, and has the server change it. The new
 * one is checked here first; then come the request, the removal of this device's stored key, a
 * toast and the closing of the page. If the check or the request fails, the page stays with a
 * message, and the stored key is left alone.
 */
import { useState } from "react";
import { closePage } from "../../account/account-route.tsx";
import { driveLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { NTextField } from "../../kit/content/controls/text-field.tsx";
import { useProblem } from "../../kit/content/controls/use-problem.ts";
import { showToast } from "../../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../../kit/shells/page-scaffold.tsx";
import { vaultClear } from "../../platform/app-shell.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { DriveApi } from "../drive-api.ts";
import { driveErrorMessage } from "../drive-error-texts.ts";
import styles from "./vault-page.module.css";
import { LONGEST_VAULT_PASSWORD, newPasswordProblem } from "./vault-rules.ts";

/** Gives the private space another password. It stays open. */
export function DriveVaultPasswordPage({ api }: { api: DriveApi }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // Kept in state so that the same three notifiers, and what was typed into them, last through
  // each render.
  const [fields] = useState(() => [new ValueNotifier(""), new ValueNotifier(""), new ValueNotifier("")] as const);
  const [current, password, again] = fields;
  const [busy, setBusy] = useState(false);
  // Shown at the last field whatever it is about, so an error about the current password appears
  // there, too.
  const [message, setMessage] = useProblem(fields);
  const title = texts.pick("改密码", "Change password");

  async function change() {
    if (busy) return;
    const problem = newPasswordProblem(texts, password.value, again.value);
    // A null result clears the earlier message before the request goes out.
    setMessage(problem);
    if (problem !== null) return;
    setBusy(true);
    try {
      // The current password is sent as typed, without a check here, so a wrong one comes back as
      // an error. The key is cleared only after this call has succeeded.
      await api.changeVaultPassword(current.value, password.value);
      // This device's key belonged to the old password.
      await vaultClear().catch(() => {});
      // Leaving the page does not take the change back: by now the password is changed and the key
      // removal has been tried, and only the toast and the closing are skipped.
      if (!context.mounted) return;
      showToast(context, texts.pick("密码已修改", "Password changed"));
      closePage(context);
    } catch (error) {
      if (context.mounted) setMessage(driveErrorMessage(texts, error));
    } finally {
      // Runs after success as well as after failure, but touches the state only while the page is
      // still there.
      if (context.mounted) setBusy(false);
    }
  }

  // Shared by the three fields, which cannot be edited while the request runs.
  const common = { obscure: true, maxLength: LONGEST_VAULT_PASSWORD, enabled: !busy };
  return (
    <NPageScaffold title={title}>
      <div className={styles.page}>
        <div className={styles.form}>
          <NTextField
            {...common}
            controller={current}
            label={texts.pick("当前密码", "Current password")}
            inputAction="next"
          />
          <NTextField
            {...common}
            controller={password}
            label={texts.pick("设置 4–32 位密码", "Set a password (4–32 characters)")}
            inputAction="next"
          />
          <NTextField
            {...common}
            controller={again}
            label={texts.pick("再输一次", "Enter it again")}
            error={message}
            onSubmitted={change}
          />
          <NActionButton label={title} filled busy={busy} onPressed={change} />
        </div>
      </div>
    </NPageScaffold>
  );
}
