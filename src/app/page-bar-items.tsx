import { ArmorBadgeButton } from "../armor/screens/armor-badge.tsx";
import { FoundMediaPill } from "../sniffer/found-media-pill.tsx";
import type { PageBarItem } from "../tabs/browser-page-link.ts";
import type { AppParts } from "./start-up.ts";

/** What stands in the bar over a page, in its order there. */
export function barItemsOf({ armor, sniffer }: AppParts): readonly PageBarItem[] {
  const items: PageBarItem[] = [];
  if (armor) items.push({ place: "field", component: (at) => <ArmorBadgeButton armor={armor} {...at} /> });
  if (sniffer) items.push({ place: "bar", component: (at) => <FoundMediaPill sniffer={sniffer} {...at} /> });
  return items;
}
