/** A place that a device can seem to be in. */
export interface RegionSpec {
  readonly tz: string;
  /** The most preferred one first. */
  readonly languages: readonly string[];
}

/** Made-up devices get their region by its position in this list: moving an entry changes devices that people have. */
export const regions: readonly RegionSpec[] = [
  { tz: "Asia/Shanghai", languages: ["zh-CN", "en"] },
  { tz: "Asia/Shanghai", languages: ["zh-CN"] },
  { tz: "America/New_York", languages: ["en-US"] },
  { tz: "America/Los_Angeles", languages: ["en-US"] },
  { tz: "Europe/London", languages: ["en-GB", "en"] },
  { tz: "Europe/Berlin", languages: ["de-DE", "en"] },
  { tz: "Europe/Paris", languages: ["fr-FR"] },
  { tz: "Asia/Tokyo", languages: ["ja-JP", "en"] },
  { tz: "Asia/Seoul", languages: ["ko-KR"] },
];

/**
 * The region that a device tells sites when it shall look like most others. The person still has to be able to read the
 * sites, so it is a region that speaks their first language.
 *
 * Page engine and screens ask here, so that the screens name what sites are told.
 */
export function commonRegionFor(languages: readonly string[]): RegionSpec {
  return nearestRegion(languages[0] ?? "") ?? regions[2]!;
}

/** Of the regions that speak a language ("en-US" is English) the one whose clocks are nearest to this machine's. */
export function nearestRegion(language: string): RegionSpec | null {
  const speaking = regions.filter((region) => nameOf(region.languages[0]!) === nameOf(language));
  const distances = speaking.map(({ tz }) => Math.abs(minutesAheadIn(tz)));
  return speaking[distances.indexOf(Math.min(...distances))] ?? null;
}

/** How far the clocks of a time zone are ahead of this machine's now. */
export function minutesAheadIn(timeZone: string): number {
  const now = new Date();
  const clock = new Intl.DateTimeFormat("en", { timeZone, timeZoneName: "longOffset" }).format(now);
  const [, sign, hours = 0, minutes = 0] = /GMT(?:([+-])(\d+):(\d+))?/.exec(clock) ?? [];
  const fromGreenwich = (Number(hours) * 60 + Number(minutes)) * (sign === "-" ? -1 : 1);
  return fromGreenwich + now.getTimezoneOffset();
}

function nameOf(language: string): string {
  return language.toLowerCase().replace(/[-_].*/, "");
}
