import { parseUri, referenceResolver } from "../../../src/formats/uri.ts";

/** Replaces every address in a playlist; the player then asks the gateway for all of them. */
export function replaceAddresses(playlist: string, base: string, replace: (url: string) => string): string {
  const resolve = referenceResolver(base);
  const replaced = (reference: string) => {
    const target = resolve(reference.trim());
    // Keys may also lie in the playlist itself.
    return target === null || !/^https?:/i.test(target) ? reference : replace(target);
  };
  return playlist
    .split("\n")
    .map((line) => {
      if (line.trim() === "") return line;
      if (!line.startsWith("#")) return replaced(line);
      return line.replace(/\bURI="([^"]*)"/g, (_, reference: string) => `URI="${replaced(reference)}"`);
    })
    .join("\n");
}

/** No stream has more qualities. To look for one among all that a playlist can hold would take long. */
const MOST_VARIANTS = 1000;

/** Leaves out all qualities of a stream but one; a playlist that doesn't have it stays whole. */
export function keepVariant(playlist: string, base: string, wanted: string): string {
  const resolve = referenceResolver(base);
  /** `url` is null for lines that belong to all qualities. */
  const parts: { readonly text: string; readonly url: string | null }[] = [];
  let variant: string[] | null = null;
  for (const line of playlist.split("\n")) {
    if (line.startsWith("#EXT-X-STREAM-INF:")) variant ??= [];
    variant?.push(line);
    if (!variant) parts.push({ text: line, url: null });
    else if (line.trim() !== "" && !line.startsWith("#")) {
      parts.push({ text: variant.join("\n"), url: resolve(line.trim()) ?? "" });
      variant = null;
    }
  }
  if (parts.filter(({ url }) => url !== null).length > MOST_VARIANTS) return playlist;
  const place = placeOf(wanted);
  const isWanted = parts.some(({ url }) => url === wanted)
    ? (url: string) => url === wanted
    : // The address's signature may have been renewed since the person chose this quality.
      (url: string) => placeOf(url) === place;
  const kept = parts.filter(({ url }) => url === null || isWanted(url));
  return kept.some(({ url }) => url !== null) ? kept.map(({ text }) => text).join("\n") : playlist;
}

function placeOf(url: string): string {
  const { host = "", path = "" } = parseUri(url) ?? {};
  return host + path;
}
