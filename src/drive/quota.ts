export type NQuotaLevel = "normal" | "nearFull" | "full";

/** From this part on a drive counts as nearly full. */
const NEARLY_FULL = 0.9;

/** "42%", cut down to the whole part; "<1%" for the first few files. */
export function quotaPercentLabel(used: number, limit: number): string {
  if (limit < 1) return "0%";
  const percent = (used * 100) / limit;
  if (used > 0 && percent < 1) return "<1%";
  return `${Math.trunc(Math.min(Math.max(percent, 0), 100))}%`;
}

export function quotaLevelOf(used: number, limit: number): NQuotaLevel {
  // Without any room the first byte is too much.
  const ratio = limit > 0 ? used / limit : used > 0 ? 1 : 0;
  return ratio >= 1 ? "full" : ratio >= NEARLY_FULL ? "nearFull" : "normal";
}
