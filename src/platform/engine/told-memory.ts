/** The memory that sites are told of, in gigabytes: as on real phones the nearest power of two, 8 at the most. */
export function toldMemory(gigabytes: number): number {
  const lower = 2 ** Math.floor(Math.log2(gigabytes));
  return Math.min(gigabytes > lower * 1.5 ? lower * 2 : lower, 8);
}
