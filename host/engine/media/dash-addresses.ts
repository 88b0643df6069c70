import { referenceResolver } from "../../../src/formats/uri.ts";

const references = /(<(BaseURL|Location)\b[^<>]*>)([^<]+)|(\s(?:media|initialization|sourceURL|index)=")([^"]+)/g;

/**
 * Has the addresses of a DASH manifest lead through the gateway. They are patterns, which the player fills in: so only
 * the folder in front of them is replaced. Addresses relative to the manifest's own folder stay as they are.
 */
export function replaceDashAddresses(manifest: string, base: string, replace: (folder: string) => string): string {
  const resolve = referenceResolver(base);
  const replaced = (written: string) => {
    const reference = written.trim().replaceAll("&amp;", "&");
    if (!/^([a-z][a-z0-9+.-]*:|\/|(.*\/)?\.\.\/)/i.test(reference)) return written;
    const end = reference.split(/[$?#]/, 1)[0]!.lastIndexOf("/") + 1;
    const folder = resolve(reference.slice(0, end));
    if (!folder || !/^https?:/i.test(folder)) return "";
    return replace(folder) + reference.slice(end).replaceAll("&", "&amp;");
  };
  return manifest.replace(
    references,
    (_, tag?: string, _name?: string, text?: string, attribute?: string, value?: string) =>
      tag ? tag + replaced(text!) : attribute! + replaced(value!),
  );
}
