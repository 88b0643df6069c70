const HOUR_MS = 3_600_000;

/** How many days an entry of the trash has left: begun ones count, and there is always one. */
export function trashDaysLeft(purgeAt: number, now: number): number {
  const hours = Math.trunc((purgeAt - now) / HOUR_MS);
  return Math.min(Math.max(Math.trunc((hours + 23) / 24), 1), 65_536);
}
