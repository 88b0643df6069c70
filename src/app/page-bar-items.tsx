import { FoundMediaPill } from "../sniffer/found-media-pill.tsx";
import type { PageBarItem } from "../tabs/browser-page-link.ts";
import type { AppParts } from "./start-up.ts";

/** What stands in the bar over a page, in its order there. */
export function barItemsOf({ sniffer }: AppParts): readonly PageBarItem[] {
  const items: PageBarItem[] = [];
  if (sniffer) items.push((at) => <FoundMediaPill sniffer={sniffer} {...at} />);
  return items;
}
