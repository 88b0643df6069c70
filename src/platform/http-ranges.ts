import { type HttpHeaders, type HttpResponse, headerOf } from "./http.ts";

/**
 * Loading a file in parts: asking for what is missing, and telling whether the answer fits what is there.
 *
 * A server may ignore the range and send the whole file, send another part, or have another file by now. Parts that
 * don't belong together make a broken file that looks whole, so an answer counts only when it says where it begins.
 */

/** Tells whether the server still has the same file: its "etag" or "last-modified". Null when it can't tell. */
export function validatorOf(headers: HttpHeaders): string | null {
  const [etag, lastModified] = [headerOf(headers, "etag"), headerOf(headers, "last-modified")];
  // Some servers put a file's name into it, in letters that no request can send back.
  const isSendable = (text: string | null) => /^[ -~\x80-\xff]+$/.test(text ?? "");
  // Files with the same weak "etag" may differ in their bytes, so parts of them may not fit together.
  if (isSendable(etag) && !etag!.startsWith("W/")) return etag;
  return isSendable(lastModified) ? lastModified : null;
}

/** Asks for all bytes from `start` on. With a validator, a server that has another file by now sends that one whole. */
export function headersForRest(start: number, validator: string | null): HttpHeaders {
  const range = ["range", `bytes=${start}-`] as const;
  return validator ? [range, ["if-range", validator]] : [range];
}

/** Whether an answer comes from another version than the one with this validator: not every server heeds "if-range". */
function isOtherVersion(validator: string | null, headers: HttpHeaders): boolean {
  const now = headerOf(headers, validator?.startsWith('"') ? "etag" : "last-modified");
  return validator !== null && now !== null && now !== validator;
}

/**
 * Whether the rest of a file belongs to another one than the bytes before it, of which this was known. Some servers name
 * no version with the rest. Another length then tells of another file.
 */
export function isRestOfOther(
  rest: RestAnswer,
  headers: HttpHeaders,
  known: { readonly validator: string | null; readonly total: number | null },
): boolean {
  if (rest === null || typeof rest === "string" || rest.start === 0) return false;
  const isOtherLength = known.total !== null && rest.total !== null && rest.total !== known.total;
  return isOtherLength || isOtherVersion(known.validator, headers);
}

/** Where the part that came begins, and how long the whole file is; null for what isn't said. */
export function contentRangeOf(headers: HttpHeaders): { start: number | null; total: number | null } {
  const text = headerOf(headers, "content-range") ?? "";
  return { start: lengthIn(/^\s*bytes\s+(\d+)-/i.exec(text)?.[1]), total: lengthIn(/\/(\d+)\s*$/.exec(text)?.[1]) };
}

/** How long the body is; null when that isn't said. */
export function contentLengthOf(headers: HttpHeaders): number | null {
  return lengthIn(headerOf(headers, "content-length"));
}

/** A server may write what it likes there, and no file is longer than numbers are exact. */
function lengthIn(text: string | null | undefined): number | null {
  return /^\d+$/.test(text ?? "") && Number.isSafeInteger(Number(text)) ? Number(text) : null;
}

/**
 * What an answer is for somebody who has the first `have` bytes of a file:
 * - "complete": nothing is missing;
 * - "misfit": the answer doesn't go with these bytes, which are worth nothing any more;
 * - a body: it goes on at `start`, which is 0 for the file from its beginning; `total` is null when nobody knows it;
 * - null: the answer is no file at all, and its status tells why.
 */
export type RestAnswer = "complete" | "misfit" | { readonly start: number; readonly total: number | null } | null;

export function readRestAnswer(
  { status, headers }: Pick<HttpResponse, "status" | "headers">,
  have: number,
): RestAnswer {
  const { start, total } = contentRangeOf(headers);
  if (status === 416) return have > 0 && total === have ? "complete" : "misfit";
  if (status === 206) return start === have ? { start, total } : "misfit";
  if (status !== 200) return null;
  return { start: 0, total: contentLengthOf(headers) };
}
