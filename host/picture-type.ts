const marks: [type: string, at: number, mark: string][] = [
  ["image/png", 0, "\x89PNG\r\n"],
  ["image/jpeg", 0, "\xff\xd8\xff"],
  ["image/gif", 0, "GIF8"],
  ["image/webp", 8, "WEBP"],
  ["image/avif", 4, "ftypavif"],
  ["image/avif", 4, "ftypavis"],
  ["image/bmp", 0, "BM"],
  ["image/x-icon", 0, "\0\0\x01\0"],
];

/** Each comment ends at its first "-->": with any other pattern, a few dozen of them would take hours. */
const svgStart =
  /^(?:\xef\xbb\xbf)?\s*(?:<\?xml[^>]*>\s*|<!--(?:(?!-->)[\s\S])*-->\s*|<!DOCTYPE svg[^>]*>\s*)*<svg[\s>]/i;

/** The type of a picture by its first bytes; null for anything else, whatever its name says. */
export function pictureTypeOf(start: Uint8Array): string | null {
  const text = Array.from(start, (byte) => String.fromCharCode(byte)).join("");
  const found = marks.find(([, at, mark]) => text.startsWith(mark, at));
  if (found) return found[0];
  return svgStart.test(text) ? "image/svg+xml" : null;
}
