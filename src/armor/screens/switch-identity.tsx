import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { toastPresenterOf } from "../../kit/overlays/toasts.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import type { ArmorController } from "../armor-controller.ts";

/** Long enough to be read by somebody who looks at something else. */
const STAY_MS = 8000;

/** Shows sites a fixed identity. The first time nobody is signed in to any site with it, and a toast says why. */
export async function switchToFixedIdentity(context: UiContext, armor: ArmorController, id: string): Promise<void> {
  const texts = pagesLocalizationsOf(context);
  const toasts = toastPresenterOf(context);
  // Asked before the switch: once the identity is in use, sites begin to know it.
  const isKnown = armor.isKnownToSites(id).catch(() => true);
  if (!armor.selectIdentity(id) || (await isKnown) || armor.activeIdentity.id !== id) return;
  const message = texts.pick(
    "网站还不认识这套身份，需要重新登录。换回「自动」，原来的登录状态就回来了。",
    "網站還不認識這套身份，需要重新登入。換回「自動」，原來的登入狀態就回來了。",
    "Sites don't know you with this identity yet, so you aren't signed in. “Auto” brings your sign-ins back.",
  );
  const hide = toasts.show(message, { durationMs: STAY_MS });
  const stop = armor.subscribe(() => {
    if (armor.activeIdentity.id === id) return;
    stop();
    hide();
  });
}
