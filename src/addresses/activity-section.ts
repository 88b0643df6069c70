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
