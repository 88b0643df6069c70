/*
 * Builds the warning that stands before a switch to the real device and resolves to the person's
 * answer. It only asks; switching is left to the caller.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { showConfirmDialog } from "../../kit/overlays/dialogs.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";

/** Asks before every site gets to see the real device. `loss` tells what would go with the open pages, if anything. */
export function confirmRealDevice(context: UiContext, loss: string): Promise<boolean> {
  const texts = pagesLocalizationsOf(context);
  // Each language gives two paragraphs: what sites will learn, then when the switch makes sense.
  const message = texts.pick(
    [
      "所有网站都会读到这台设备的真实特征，可以凭它认出你，并把你在不同网站的访问对上。",
      "适合网站出问题、需要排查时临时用；使用期间地址栏的盾牌和本页会一直显示橙色提醒。只是某个网站有问题时，用「本站放行」更合适。",
    ],
    [
      "所有網站都會讀到這臺裝置的真實特徵，可以憑它認出你，並把你在不同網站的訪問對上。",
      "適合網站出問題、需要排查時臨時用；使用期間網址列的盾牌和本頁會一直顯示橙色提醒。只是某個網站有問題時，用「本站放行」更合適。",
    ],
    [
      "Every site will read this device's real traits, can recognise you by them and link your visits across sites.",
      "Use it temporarily when a site breaks and you need to troubleshoot. The shield in the address bar and this page keep showing an orange warning while it is on. If only one site has a problem, “Allow this site” is a better fit.",
    ],
  );
  // Blank lines separate the paragraphs. If loss is empty, the join leaves two line breaks at the
  // end, and trim removes them.
  return showConfirmDialog(context, [...message, loss].join("\n\n").trim(), {
    title: texts.pick("切换到「真实设备」？", "切換到「真實裝置」？", "Switch to “Real device”?"),
    confirmLabel: texts.pick("切换到真实设备", "切換到真實裝置", "Switch to Real device"),
  });
}
