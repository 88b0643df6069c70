/** Four numbers, each below 65536. */
export type PluginVersion = readonly number[];

/** Null for anything but one to four numbers with dots between them; "1.2" is 1.2.0.0. */
export function parsePluginVersion(value: unknown): PluginVersion | null {
  if (typeof value !== "string" || !/^(0|[1-9]\d{0,4})(\.(0|[1-9]\d{0,4})){0,3}$/.test(value)) return null;
  const parts = value.split(".").map(Number);
  return parts.every((part) => part <= 65_535) ? [...parts, 0, 0, 0].slice(0, 4) : null;
}

/** Below 0 when `a` is the lower one, 0 when they are equal. */
export function comparePluginVersions(a: PluginVersion, b: PluginVersion): number {
  const first = a.findIndex((part, i) => part !== b[i]);
  return first < 0 ? 0 : Math.sign(a[first]! - b[first]!);
}

export function newerPluginVersion(a: PluginVersion | null, b: PluginVersion | null): PluginVersion | null {
  if (!a || !b) return a ?? b;
  return comparePluginVersions(a, b) < 0 ? b : a;
}
