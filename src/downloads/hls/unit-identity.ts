/*
 * Reduces an address to a text that stays equal when only its signature changes. The scheme is
 * left out, and an address that can't be parsed gives "".
 */
import { decodeFormText, parseUri } from "../../formats/uri.ts";

/** What stays of an address when its signature is renewed: host, path, and the parameters that sign nothing. */
export function unitIdentity(url: string): string {
  const { host = "", path = "", query = null } = parseUri(url) ?? {};
  const kept = (query ?? "").split("&").filter((piece) => piece !== "" && !isSigningParam(piece.split("=", 1)[0]!));
  // Sorted, so that `b=2&token=x&a=1` and `a=1&b=2` both end in `?a=1&b=2`.
  return host + path + (kept.length > 0 ? `?${kept.sort().join("&")}` : "");
}

const signingParams = new Set([
  "token",
  "sign",
  "sig",
  "signature",
  "expires",
  "expire",
  "exp",
  "e",
  "t",
  "ts",
  "time",
  "timestamp",
  "auth",
  "auth_key",
  "key",
  "hmac",
  "policy",
  "st",
  "hash",
  "md5",
  "wssecret",
  "wstime",
  "hdnts",
  "hdnea",
  "verify",
  "nonce",
  "sid",
  "session",
]);

export function isSigningParam(name: string): boolean {
  // Decoded first, so that `%74oken` is known as `token`; a name that can't be decoded is compared
  // as written.
  const plain = (decodeFormText(name) ?? name).toLowerCase();
  return signingParams.has(plain) || /^x-(amz|goog)-/.test(plain);
}
