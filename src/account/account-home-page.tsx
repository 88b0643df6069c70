/*
 * Shows one page with two faces, chosen by the current user: the sign-in while there is none, the
 * account pane once there is. Because the page follows `currentUser`, signing in or out swaps the
 * content in place without opening another page. `ensureSignedIn` uses the same page as a step on
 * the way to something else.
 */
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { NTwoPaneLayout } from "../kit/shells/two-pane-layout.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import { accountPage, isPageOpen } from "./account-route.tsx";
import { accountManagerOf, useAccountManager, useAccountPane } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import { signInAndReturn } from "./sign-in-and-return.ts";
import { SignInPage } from "./sign-in-page.tsx";
import { showWelcomeSheet } from "./welcome-sheet.tsx";

/** Opens the account: the sign-in, or the signed-in person's home. */
export function openAccountHome(context: UiContext): Promise<void> {
  return pushPage(context, accountPage("account/home", <AccountHomePage />, "accountHome"));
}

function AccountHomePage() {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const user = useValue(useAccountManager().currentUser);
  // The pane is keyed by the user's id below, so a switch to another account mounts it afresh
  // instead of carrying over the state of the previous one.
  const Pane = useAccountPane();
  // The person may have left the page by the time the new account is there; the sheet is then
  // skipped. Nobody awaits it, so its failure goes to the log.
  const welcome = () => {
    if (isPageOpen(context)) logFailure(showWelcomeSheet(context), "welcome: ");
  };
  return (
    <NPageScaffold title={accountText(texts, "account")}>
      {user ? (
        <NTwoPaneLayout
          list={<Pane key={String(user.id)} user={user} />}
          placeholder={
            <NStatusPanel
              mood="curious"
              message={texts.pick("从左边选一项", "從左邊選一項", "Pick an item on the left")}
            />
          }
        />
      ) : (
        <SignInPage onNewAccount={welcome} />
      )}
    </NPageScaffold>
  );
}

/** See `signInAndReturn`. */
export function ensureSignedIn(context: UiContext): Promise<boolean> {
  // Hands over `currentUser` itself, not its value of this moment, along with a way to open the
  // page.
  return signInAndReturn(context.navigator, accountManagerOf(context).currentUser, () => openAccountHome(context));
}
