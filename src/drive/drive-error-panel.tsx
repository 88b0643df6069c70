/*
 * Turns a failed read of the drive into a panel with one way onward. An error of authentication
 * leads to signing in and then to the retry; any other error gets its text and a plain retry
 * button.
 */
import { ensureSignedIn } from "../account/account-home-page.tsx";
import { driveLocalizationsOf } from "../base/localizations.ts";
import type { Glyph } from "../kit/glyphs.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { isDriveAuthError } from "./drive-api.ts";
import { driveErrorMessage } from "./drive-error-texts.ts";
import { DriveSignInPanel } from "./drive-folder-list-page.tsx";

/** Stands where something of the drive couldn't be read: says why, and offers what helps. */
export function DriveErrorPanel(props: { icon: Glyph; error: unknown; onRetry: () => Promise<unknown> }) {
  const { icon, error, onRetry } = props;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  if (isDriveAuthError(error)) {
    const signIn = async () => {
      // The retry waits for a successful sign-in, and is dropped if the panel's context was
      // unmounted in the meantime.
      if ((await ensureSignedIn(context)) && context.mounted) await onRetry();
    };
    return <DriveSignInPanel onSignIn={signIn} />;
  }
  return (
    <NStatusPanel
      icon={icon}
      message={driveErrorMessage(texts, error)}
      primaryLabel={texts.pick("重试", "Retry")}
      onPrimary={onRetry}
    />
  );
}
