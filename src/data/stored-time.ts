/** The database keeps times as whole seconds since 1970; the app counts milliseconds. */
export function toStoredTime(milliseconds: number): bigint {
  return BigInt(Math.trunc(milliseconds / 1000));
}

export function fromStoredTime(seconds: bigint): number {
  return Number(seconds) * 1000;
}
