/*
 * Listens to the account manager's `authErrors` for as long as the component is mounted, and draws
 * only its children. Each error first closes the pages that need a signed-in person, then shows a
 * toast with the reason.
 */
import { type ReactNode, useEffect, useRef } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { authErrorMessage } from "./account-error-texts.ts";
import { openAccountHome } from "./account-home-page.tsx";
import { closeSignedInAccountPages, isAccountHomeOpen } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";

/** Tells whoever is at the app when their session has ended by itself, and leads them to sign in again. */
export function AccountEventsListener({ children }: { children: ReactNode }) {
  const context = useUiContext();
  // The ref hands the listener the context of the latest drawing without subscribing anew each
  // time.
  const latest = useRef(context);
  useEffect(() => {
    latest.current = context;
  });
  const { authErrors } = useAccountManager();
  useEffect(
    () =>
      authErrors.listen((error) => {
        const { current: place } = latest;
        const texts = pagesLocalizationsOf(place);
        closeSignedInAccountPages();
        const label = texts.pick("重新登录", "重新登入", "Sign in again");
        // Asked after the pages were closed, so it answers for what is left. If the account home
        // is still open, the toast needs no button to it.
        const action = isAccountHomeOpen() ? null : { label, onPressed: () => openAccountHome(place) };
        showToast(place, authErrorMessage(texts, error), { tone: "warning", action });
      }),
    [authErrors],
  );
  return children;
}
