import { BrandPack } from "../brand/brand-pack.ts";
import { parseUri } from "../formats/uri.ts";
import { decodeUrlComponentSafe } from "../formats/web-addresses.ts";

/** The app's names, which its own pages use as titles. */
export function appTitles(): ReadonlySet<string> {
  return new Set(["zh", "en"].map((language) => BrandPack.current.appTitleFor(language)));
}

/** The title when it says more than the address, else "". */
export function informativeTitleOrEmpty(title: string, url: string): string {
  return isInformativeTitle(title, appTitles(), url) ? title : "";
}

/**
 * What the address bar shows of a web address at rest: its host without "www."; null for other addresses. A page that
 * another one has made ("blob:") belongs to the host of that one.
 */
export function addressDisplayHost(url: string): string | null {
  const uri = parseUri(url.replace(/^blob:/i, ""));
  if (!uri?.host || !["http", "https"].includes(uri.scheme)) return null;
  return uri.host.replace(/^www\./, "");
}

/**
 * Whether a title is worth showing or keeping beside its address.
 *
 * Pages without a title get one from the engine: the address, whole or cut off, with or without "www.", its
 * host, or the name of the file.
 */
export function isInformativeTitle(title: string, appNames: Iterable<string>, url: string): boolean {
  const lowerTitle = title.trim().toLowerCase();
  if (lowerTitle === "") return false;
  const squeezedTitle = withoutSpace(lowerTitle);
  for (const name of appNames) if (withoutSpace(name.toLowerCase()) === squeezedTitle) return false;
  if (/^([a-z][a-z0-9+.-]*:\/\/|(about|data|blob|javascript|file|view-source):\S*$)/.test(lowerTitle)) return false;

  const address = url.trim().toLowerCase();
  if (address === "") return true;
  const uri = parseUri(address);
  const bareTitle = lowerTitle.replace(/\/$/, "");
  const addresses = [address, decodeUrlComponentSafe(address)].map(withoutScheme);
  if (addresses.some((bare) => repeatsAddress(bareTitle, bare, uri?.host ?? ""))) return false;

  const fileName = uri?.path.split("/").at(-1) ?? "";
  return !fileName.includes(".") || ![fileName, decodeUrlComponentSafe(fileName)].includes(bareTitle);
}

/** Whether the title is the address, its host, or an address that was cut off behind the host. */
function repeatsAddress(title: string, address: string, host: string): boolean {
  const forms = [{ address, host }];
  if (address.startsWith("www.")) forms.push({ address: address.slice(4), host: host.replace(/^www\./, "") });
  return forms.some(
    (form) =>
      title === form.address ||
      (form.host !== "" && title.startsWith(form.host) && (title === form.host || form.address.startsWith(title))),
  );
}

function withoutScheme(address: string): string {
  return address.replace(/^[a-z][a-z0-9+.-]*:(\/\/)?/, "").replace(/\/$/, "");
}

function withoutSpace(text: string): string {
  return text.replace(/\s+/g, "");
}
