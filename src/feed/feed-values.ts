import { parseUri, type Uri } from "../formats/uri.ts";

/** Readers of single values from the feed's JSON. What can't be used reads as null, never as an error. */

/** A text without the white space around it; null when nothing is left. */
export function readFeedText(value: unknown): string | null {
  return typeof value === "string" ? value.trim() || null : null;
}

/** Any number, without its fraction. */
export function readFeedInt(value: unknown): number | null {
  const number = readFeedNumber(value);
  return number === null ? null : Math.trunc(number) + 0;
}

export function readFeedNumber(value: unknown): number | null {
  return typeof value === "number" || typeof value === "bigint" ? Number(value) : null;
}

/** Pictures and clips come over https only. */
export function parseHttpsUrl(value: unknown): Uri | null {
  const uri = typeof value === "string" ? parseUri(value.trim()) : null;
  return uri?.scheme === "https" && uri.host !== "" ? uri : null;
}
