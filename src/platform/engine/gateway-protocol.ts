import { decodeUriText, encodeUriComponent } from "../../formats/uri.ts";
import { type HttpHeaders, headerOf } from "../http.ts";

/**
 * How the app's own requests, such as those of downloads, go through the engine's media gateway.
 *
 * All files of a download share one gateway address: each request names in a header the file that it wants, such as one
 * that the download's playlist lists. Unlike a player, the app is told at once, and exactly, why a file can't be had.
 */
const TARGET = "x-gateway-target";
const FAILURE = "x-gateway-failure";
const REACHED = "x-gateway-reached";

/** Among the headers of a source: the address of the one quality of a stream that its player is offered. */
export const WANTED_VARIANT = "x-gateway-variant";

/** Among the headers of a source: the address of the page from which the download was begun. */
export const BEGUN_FROM = "x-gateway-page";

/** What a player's log says when the server of its film has kept silent for too long. */
export const SILENT_SERVER = "Silent Server";

/** "redirects": there are too many; "notWeb": one leads to no web address; "private": one leads into this network. */
export type GatewayFailure = "unreachable" | "insecure" | "timeout" | "failed" | "redirects" | "notWeb" | "private";

export function headersForTarget(url: string): HttpHeaders {
  return [[TARGET, encodeUriComponent(url)]];
}

/** The address that a download's request asks for; null in the request of a player. */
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

/** Where redirects have led, which is the base of a playlist's relative addresses. Null when there were none. */
export function reachedUrlOf(headers: HttpHeaders): string | null {
  return decodeUriText(headerOf(headers, REACHED) ?? "") || null;
}
