import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { showConfirmDialog } from "../../kit/overlays/dialogs.tsx";
import { toastPresenterOf } from "../../kit/overlays/toasts.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import type { ArmorController } from "../armor-controller.ts";

/** Long enough to be read by somebody who looks at something else. */
const STAY_MS = 8000;

/** Shows sites another identity, unless the person wants to keep what they have typed. */
export async function switchIdentity(context: UiContext, armor: ArmorController, id: string): Promise<void> {
  if (!(await mayLeavePages(context, armor, id))) return;
  if (armor.identityById(id)?.kind === "fixed") await switchToFixedIdentity(context, armor, id);
  else armor.selectIdentity(id);
}

async function mayLeavePages(context: UiContext, armor: ArmorController, id: string): Promise<boolean> {
  if (!(await armor.wouldLoseInput(id))) return true;
  if (!context.mounted) return false;
  const texts = pagesLocalizationsOf(context);
  const message = texts.pick(
    "换身份后，打开的网页会重新加载，你在里面填写的内容会丢失。",
    "換身份後，開啟的網頁會重新載入，你在裡面填寫的內容會遺失。",
    "Open pages load anew with another identity, and what you have typed there is lost.",
  );
  return showConfirmDialog(context, message, {
    title: texts.pick("离开打开的网页？", "離開開啟的網頁？", "Leave the open pages?"),
    confirmLabel: texts.pick("离开", "離開", "Leave"),
    cancelLabel: texts.pick("留下", "留下", "Stay"),
  });
}

/** Shows sites a fixed identity. The first time nobody is signed in to any site with it, and a toast says why. */
async function switchToFixedIdentity(context: UiContext, armor: ArmorController, id: string): Promise<void> {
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
