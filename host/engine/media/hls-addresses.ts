import { resolveUri } from "../../../src/formats/uri.ts";

/** Replaces every address in a playlist; the player then asks the gateway for all of them. */
export function replaceAddresses(playlist: string, base: string, replace: (url: string) => string): string {
  const replaced = (reference: string) => {
    const target = resolveUri(base, reference.trim());
    // Keys may also lie in the playlist itself.
    return target === null || !/^https?$/.test(target.scheme) ? reference : replace(target.text);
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
