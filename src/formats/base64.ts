/** The standard alphabet, with padding. */
export function encodeBase64(bytes: Uint8Array): string {
  return bytes.toBase64();
}

/** "-" and "_" in place of "+" and "/", without padding. */
export function encodeBase64Url(bytes: Uint8Array): string {
  return bytes.toBase64({ alphabet: "base64url", omitPadding: true });
}

/**
 * The bytes of a text that is exactly what the encoder of that alphabet writes; else null. So white space,
 * letters of the other alphabet, missing or surplus "=" and stray last bits are refused.
 */
export function decodeBase64(text: string, alphabet: "standard" | "url" = "standard"): Uint8Array<ArrayBuffer> | null {
  const bytes = decodeBase64Lenient(text);
  if (bytes === null) return null;
  return (alphabet === "url" ? encodeBase64Url(bytes) : encodeBase64(bytes)) === text ? bytes : null;
}

/** Takes both alphabets, even mixed, with or without padding; null when it isn't base64 at all. */
export function decodeBase64Lenient(text: string): Uint8Array<ArrayBuffer> | null {
  if (/\s/.test(text)) return null;
  try {
    return Uint8Array.fromBase64(text.replaceAll("-", "+").replaceAll("_", "/"));
  } catch {
    return null;
  }
}
