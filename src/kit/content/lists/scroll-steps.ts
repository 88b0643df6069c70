/** Where a page up or down leads: most of what is in sight, in whole steps. */
export function pagedOffset(offset: number, max: number, viewport: number, direction: 1 | -1, snapStep = 0): number {
  let distance = 0.8 * viewport;
  if (snapStep > 0) distance = Math.max(snapStep, Math.floor(distance / snapStep) * snapStep);
  let target = offset + direction * distance;
  if (snapStep > 0) target = Math.round(target / snapStep) * snapStep;
  return Math.min(Math.max(target, 0), max);
}

/** The nearest whole step; null when the content rests on one, or at its end. */
export function snappedOffset(offset: number, max: number, snapStep: number): number | null {
  if (offset <= 0.5 || offset >= max - 0.5) return null;
  const target = Math.min(Math.max(Math.round(offset / snapStep) * snapStep, 0), max);
  return Math.abs(target - offset) < 0.5 ? null : target;
}
