import type { PageCompanion } from "../tabs/browser-page-link.ts";
import type { AppParts } from "./start-up.ts";

/** The subsystems that take part in the browser page, each with the function that its folder offers for that. */
export function companionsOf({ sniffer }: AppParts): readonly PageCompanion[] {
  return sniffer ? [({ tabs }) => sniffer.bindTabs(tabs)] : [];
}
