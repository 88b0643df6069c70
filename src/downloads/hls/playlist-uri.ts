import { parseIpv6 } from "../../formats/ip-addresses.ts";
import { parseUri, referenceResolver, resolveUri, type Uri, withParts } from "../../formats/uri.ts";

/** Name servers know no longer ones, and a playlist can have many. */
const MAX_LABEL_LENGTH = 63;
const plainHost = /^[a-z0-9_-]+(\.[a-z0-9_-]+)*\.?$/;

/** The web address that a playlist means, its host as name servers know it; null for anything else. */
export function resolvePlaylistUri(reference: string, base: Uri | string): string | null {
  const uri = resolveUri(base, reference.trim());
  if (uri === null || !/^https?$/.test(uri.scheme) || (uri.port ?? 0) > 65535) return null;
  const { host, text } = uri;
  if (host.includes("%") || parseIpv6(host) !== null) return text;
  const isPlain = plainHost.test(host);
  const labels = isPlain ? [] : host.split(".");
  if (labels.some(({ length }) => length > MAX_LABEL_LENGTH)) return null;
  const encoded = isPlain ? host : labels.map(punycodeEncodeLabel).join(".");
  if (!plainHost.test(encoded)) return null;
  return uri.authority!.includes(encoded) ? text : withParts(uri, { host: encoded }).text;
}

/** Resolves the references of one playlist, which can have many thousands. Most of them lie beside each other. */
export function playlistUriResolver(base: string): (reference: string) => string | null {
  const baseUri = parseUri(base);
  const ownText = baseUri && resolvePlaylistUri("", baseUri);
  const resolveBeside = ownText === null ? () => null : referenceResolver(ownText);
  /** The last server that was named, with the slash behind it. */
  let server: string | null = null;
  return (reference) => {
    const text = reference.trim();
    if (server !== null && text.startsWith(server) && !text.includes("/.")) return text;
    if (!/^([^:/?#]*:|\/\/)/.test(text)) return resolveBeside(text);
    const uri = baseUri && resolvePlaylistUri(text, baseUri);
    if (uri !== null && uri === text) server = /^[^/]*\/\/[^/?#]*\//.exec(uri)?.[0] ?? null;
    return uri;
  };
}

/** One label of a host name in the letters of name servers: "bücher" becomes "xn--bcher-kva" (RFC 3492). */
export function punycodeEncodeLabel(label: string): string {
  const points = Array.from(label.toLowerCase(), (character) => character.codePointAt(0)!);
  const basic = points.filter((point) => point < 0x80);
  if (basic.length === points.length) return label.toLowerCase();
  let output = String.fromCharCode(...basic);
  if (basic.length > 0) output += "-";
  let next = 0x80;
  let delta = 0;
  let bias = 72;
  let done = basic.length;
  for (const least of [...new Set(points)].filter((point) => point >= next).sort((a, b) => a - b)) {
    delta += (least - next) * (done + 1);
    next = least;
    for (const point of points) {
      if (point < next) delta++;
      if (point !== next) continue;
      output += encodeDelta(delta, bias);
      bias = adaptBias(delta, done + 1, done === basic.length);
      delta = 0;
      done++;
    }
    next++;
    delta++;
  }
  return `xn--${output}`;
}

function encodeDelta(delta: number, bias: number): string {
  let digits = "";
  let rest = delta;
  for (let at = 36; ; at += 36) {
    const threshold = Math.min(26, Math.max(1, at - bias));
    const isLast = rest < threshold;
    const digit = isLast ? rest : threshold + ((rest - threshold) % (36 - threshold));
    digits += "abcdefghijklmnopqrstuvwxyz0123456789"[digit];
    if (isLast) return digits;
    rest = Math.floor((rest - threshold) / (36 - threshold));
  }
}

function adaptBias(delta: number, count: number, isFirst: boolean): number {
  let rest = Math.floor(delta / (isFirst ? 700 : 2));
  rest += Math.floor(rest / count);
  let steps = 0;
  for (; rest > 455; steps += 36) rest = Math.floor(rest / 35);
  return steps + Math.floor((36 * rest) / (rest + 38));
}
