import { decodeUriText, encodeUriComponent } from "../../formats/uri.ts";
import { type HttpHeaders, headerOf } from "../http.ts";

/**
 * How downloads talk with the engine's media gateway.
 *
 * One address stands for a task: a request names what it wants in a header, which may be anything that the task's own
 * playlists name. Unlike a player, who makes such a request hears at once, and exactly, why there is no answer.
 */
const TARGET = "x-gateway-target";
const FAILURE = "x-gateway-failure";
const REACHED = "x-gateway-reached";

/** Among the headers of a source: the address of the only quality of a stream that its player gets. */
export const WANTED_VARIANT = "x-gateway-variant";

/** What a player's log says when the server of its film has kept silent for too long. */
export const SILENT_SERVER = "Silent Server";

/** "redirects": there is no end of them; "notWeb": one leads elsewhere; "private": into this network. */
export type GatewayFailure = "unreachable" | "insecure" | "timeout" | "failed" | "redirects" | "notWeb" | "private";

export function headersForTarget(url: string): HttpHeaders {
  return [[TARGET, encodeUriComponent(url)]];
}

/** Null in the request of a player. */
export function targetIn(headers: Readonly<Record<string, string | string[] | undefined>>): string | null {
  const target = headers[TARGET];
  return typeof target === "string" ? decodeUriText(target) : null;
}

export function headersForFailure(failure: GatewayFailure): HttpHeaders {
  return [[FAILURE, failure]];
}

/** Why the gateway has no answer of the server; null when the answer is the server's own. */
export function gatewayFailureOf(headers: HttpHeaders): GatewayFailure | null {
  return headerOf(headers, FAILURE) as GatewayFailure | null;
}

export function headersForReached(url: string): HttpHeaders {
  return [[REACHED, encodeUriComponent(url)]];
}

/** Where redirects have led: relative addresses in a playlist count from there. Null when there was none. */
export function reachedUrlOf(headers: HttpHeaders): string | null {
  return decodeUriText(headerOf(headers, REACHED) ?? "") || null;
}
