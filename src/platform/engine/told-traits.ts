/** How a device that is made up appears to sites. Page engine and screens ask here, so that they say the same. */

/** Phones tell the nearest power of two, 8 at the most. */
export function toldMemory(gigabytes: number): number {
  const lower = 2 ** Math.floor(Math.log2(gigabytes));
  return Math.min(gigabytes > lower * 1.5 ? lower * 2 : lower, 8);
}
