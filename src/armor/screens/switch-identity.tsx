import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { showConfirmDialog } from "../../kit/overlays/dialogs.tsx";
import { toastPresenterOf } from "../../kit/overlays/toasts.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import type { ArmorController } from "../armor-controller.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import type { FpIdentityKind } from "../armor-vocabulary.ts";
import { confirmRealDevice } from "./confirm-real-device.tsx";

/** Long enough to be read by somebody who looks at something else. */
const STAY_MS = 8000;

/** Counts the changes that are wanted: only the last one goes on. */
let lastWish = 0;

/**
 * Shows sites another identity, unless the person wants to keep what they have written. Without an identity it makes
 * the first fixed one.
 */
export async function switchIdentity(context: UiContext, armor: ArmorController, identity: ArmorIdentity | null) {
  if (identity?.id === armor.activeIdentity.id) {
    // Whoever taps what is in use has changed their mind.
    lastWish++;
    return;
  }
  const kind = identity?.kind ?? "fixed";
  if (!(await mayChangeTo(kind, context, armor)) || !context.mounted) return;
  const name = pagesLocalizationsOf(context).pick("身份 1", "身份 1", "Identity 1");
  const id = identity?.id ?? armor.createFixedIdentity(name);
  if (id !== null && kind === "fixed") await switchToFixedIdentity(context, armor, id);
  else if (id !== null) armor.selectIdentity(id);
}

/** Asks one question for all that speaks against it. */
async function mayChangeTo(kind: FpIdentityKind, context: UiContext, armor: ArmorController): Promise<boolean> {
  const loss = await lossWith(kind, context, armor);
  if (loss === null) return false;
  if (kind === "real") return confirmRealDevice(context, loss);
  if (loss === "") return true;
  const texts = pagesLocalizationsOf(context);
  return showConfirmDialog(context, loss, {
    title: texts.pick("离开打开的网页？", "離開開啟的網頁？", "Leave the open pages?"),
    confirmLabel: texts.pick("离开", "離開", "Leave"),
    cancelLabel: texts.pick("留下", "留下", "Stay"),
  });
}

/**
 * What people should know before sites see an identity of that kind: "" when they have written nothing that would be
 * lost. Null when they have gone on to something else meanwhile.
 */
export async function lossWith(
  kind: FpIdentityKind,
  context: UiContext,
  armor: ArmorController,
): Promise<string | null> {
  const wish = ++lastWish;
  // An engine that has ended holds nothing any more.
  const isLost = await armor.wouldLoseDrafts(kind).catch(() => false);
  if (!context.mounted || wish !== lastWish) return null;
  if (!isLost) return "";
  return pagesLocalizationsOf(context).pick(
    "换身份后，打开的网页会重新加载，你在里面填写的内容会丢失。",
    "換身份後，開啟的網頁會重新載入，你在裡面填寫的內容會遺失。",
    "Open pages load anew with another identity, and what you have typed there is lost.",
  );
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
