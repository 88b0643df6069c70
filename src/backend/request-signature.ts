import { hmacSha256, sha256Hex } from "../formats/hashes.ts";
import { decodeUriText, queryPairsOf, type Uri } from "../formats/uri.ts";
import { randomHexId } from "./request-ids.ts";

export interface RequestSigning {
  readonly appId: string;
  readonly key: string;
}

/** The headers that prove to a server who has made this request. `seconds` is the server's time. */
export function signatureHeaders(
  { appId, key }: RequestSigning,
  request: { readonly method: string; readonly url: Uri; readonly body: string | null },
  seconds: number,
  nonce = randomHexId(),
): [name: string, value: string][] {
  const lines = [
    request.method,
    canonicalPath(request.url),
    canonicalQuery(request.url),
    sha256Hex(request.body ?? ""),
    String(seconds),
    nonce,
  ];
  return [
    ["X-App-Id", appId],
    ["X-Timestamp", String(seconds)],
    ["X-Nonce", nonce],
    ["X-Signature", hmacSha256(key, lines.join("\n")).toHex()],
  ];
}

/** The gateway in front of the server takes these beginnings away before the signature is checked. */
function canonicalPath(url: Uri): string {
  const path = decodeUriText(url.path) ?? url.path;
  const rest = path.replace(/^\/v1(\/adm)?(?=\/|$)/, "");
  return rest === "" ? "/" : rest;
}

function canonicalQuery(url: Uri): string {
  return queryPairsOf(url)
    .sort(([name, value], [otherName, otherValue]) => compare(name, otherName) || compare(value, otherValue))
    .map(([name, value]) => `${name}=${value}`)
    .join("&");
}

function compare(one: string, other: string): number {
  return one < other ? -1 : one > other ? 1 : 0;
}
