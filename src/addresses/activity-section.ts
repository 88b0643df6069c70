import { encodeFormComponent } from "../formats/uri.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";

/** Where the activity centre is served; null while there is none. */
export const activityHubUrl = new ValueNotifier<string | null>(null);

const sections = ["hub", "welfare", "invite", "flip", "streak", "ai", "claims"] as const;

/** A part of the activity page. */
export type ActivitySection = (typeof sections)[number];

/** The section that a text names; null for any other text. */
export function normaliseActivitySection(text: string | null): ActivitySection | null {
  const name = (text ?? "").trim().toLowerCase();
  return sections.find((section) => section === name) ?? null;
}

/** The section that an activity page shows: "hub" in "…/index.html#/hub?from=menu". */
export function activityRouteOf(url: string): string {
  return /#\/?([^?]*)/.exec(url)?.[1] ?? "";
}

/** The address of a section, "hub" without one. `from` tells the page where somebody comes from. */
export function memberHubUrl(base: string, from: string | null, section: string | null): string {
  const name = normaliseActivitySection(section);
  if (name === null && from === null) return base;
  const query = from === null ? "" : `?from=${encodeFormComponent(from)}`;
  return `${base.replace(/#.*/s, "")}#/${name ?? "hub"}${query}`;
}
