/*
 * Asks for one ad when the component mounts and draws nothing until it has arrived. The placement
 * manager is told when the item is shown, tapped and closed, and it also supplies the picture.
 */
import { useEffect, useState } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { pageOpener } from "../base/page-opener.ts";
import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import { AdRowCard } from "../feed/ads/ad-cards.tsx";
import type { PlacementItem } from "../feed/ads/placement.ts";
import { placementManager } from "../feed/ads/placements.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { debugPrint, errorName } from "../toolkit/error-reporter.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";

/** One ad at the end of the page below a film: nothing moves when it comes or goes. */
export function PlayerAdSlot() {
  const context = useUiContext();
  const [item, setItem] = useState<PlacementItem | null>(null);
  useEffect(() => {
    const manager = placementManager();
    // Without a manager, or while reporting is suppressed, nothing is requested and the slot stays
    // empty.
    if (!manager || isReportingSuppressed()) return;
    let isHere = true;
    manager.load("content.player", 1).then(
      ([first = null]) => {
        // An answer that comes after unmounting is dropped, so it isn't reported as shown.
        if (!isHere || !first) return;
        setItem(first);
        manager.reportShown(first);
      },
      (error: unknown) => {
        debugPrint(`player placement load failed: ${errorName(error)}`);
      },
    );
    return () => {
      isHere = false;
    };
  }, []);
  if (!item) return null;
  const open = () => {
    // An item is set only after the effect has found a manager, which the assertion relies on.
    placementManager()!.reportClick(item);
    const { actionKind, actionTarget } = item;
    // Other kinds of action open nothing, though the click has been reported.
    return actionKind === "url" && isHttpUrlWithHost(actionTarget)
      ? pageOpener.current?.(actionTarget!, false)
      : undefined;
  };
  const close = () => {
    placementManager()!.closeSlot(item);
    setItem(null);
    const texts = pagesLocalizationsOf(context);
    showToast(context, texts.pick("已关闭广告", "已關閉廣告", "Ad closed"));
  };
  const image = placementManager()!.pictureOf(item);
  return <AdRowCard title={item.title} description={item.description} image={image} onTap={open} onClose={close} />;
}
