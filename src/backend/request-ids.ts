/** 16 random bytes from a secure source, as 32 digits in lower case. */
export function randomHexId(): string {
  return crypto.getRandomValues(new Uint8Array(16)).toHex();
}

/** A random UUID (version 4). */
export function newRequestId(): string {
  const digits = [...randomHexId()];
  digits[12] = "4";
  digits[16] = "89ab"[Number.parseInt(digits[16]!, 16) & 3]!;
  return digits.join("").replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
