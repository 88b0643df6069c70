import { open, stat, truncate } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { type HttpHeaders, headerOf } from "../../../src/platform/http.ts";
import { headersForRest, isRestOfOther, readRestAnswer, validatorOf } from "../../../src/platform/http-ranges.ts";
import { hasCode } from "../../../src/platform/platform-call-error.ts";
import { debugPrint, errorText } from "../../../src/toolkit/error-reporter.ts";
import { askUpstream, type CookiesFor } from "../media/upstream.node.ts";
import type { NetworkState } from "../network-state.node.ts";
import type { BegunFile } from "./download-folder.node.ts";

const PATIENCE_MS = 60_000;
const FIRST_PAUSE_MS = 1000;
/** With pauses that double, so many take more than half an hour. */
const MOST_FAILURES = 12;

export interface LoadOptions {
  readonly http: NodeHttpClient;
  readonly network: NetworkState;
  /** Holds the bytes so far. */
  readonly file: string;
  readonly cookiesFor: CookiesFor;
  /** Hears what an answer says of the file, before its first byte is written. */
  onAnswer(download: BegunFile): Promise<void>;
  /** Hears that the rest will take its time. */
  onWait(): void;
}

/** The server won't give the file, however often it is asked. */
class RefusedError extends Error {}

/**
 * Loads what is missing of a file, over every break of the connection, as soon as there is a network that may be used.
 * Answers false when the server doesn't give it. An aborted load fails, and can go on another time.
 */
export async function loadRest(download: BegunFile, options: LoadOptions, signal: AbortSignal): Promise<boolean> {
  const { network, file } = options;
  const need = { unmetered: download.wifiOnly };
  let known = download;
  const load: LoadOptions = {
    ...options,
    onAnswer: (news) => {
      known = news;
      return options.onAnswer(news);
    },
  };
  for (let failures = 0; failures < MOST_FAILURES; ) {
    if (!(await network.isUsable(need))) options.onWait();
    await network.until(true, need, signal);
    const attempt = new AbortController();
    const stop = AbortSignal.any([signal, attempt.signal]);
    const endAttempt = () => attempt.abort();
    network.until(false, need, stop).then(endAttempt, endAttempt);
    const before = await lengthOf(file);
    try {
      await loadOnce(known, load, stop);
      return true;
    } catch (error) {
      signal.throwIfAborted();
      const isFinal = error instanceof RefusedError || hasCode(error, "refused") || hasCode(error, "insecure");
      debugPrint(`download ${isFinal ? "ended" : "interrupted"}: ${errorText(error)}`);
      if (isFinal) return false;
      options.onWait();
      // The network has gone: that is no failure of the server.
      if (attempt.signal.aborted) continue;
      failures = (await lengthOf(file)) > before ? 1 : failures + 1;
      await sleep(FIRST_PAUSE_MS * 2 ** (failures - 1), null, { signal, ref: false });
    } finally {
      attempt.abort();
    }
  }
  return false;
}

async function loadOnce(download: BegunFile, options: LoadOptions, signal: AbortSignal): Promise<void> {
  const { http, file, cookiesFor } = options;
  const { url, validator, contentType, total } = download;
  const have = validator ? await lengthOf(file) : 0;
  const headers: HttpHeaders = [
    ...download.headers,
    ["accept-encoding", "identity"],
    ...(have > 0 ? headersForRest(have, validator) : []),
  ];
  const request = { url, method: "GET", headers, cookiesFor, publicOnly: false, patienceMs: PATIENCE_MS };
  const { response } = await askUpstream(http, request, signal);
  try {
    const { status } = response;
    const rest = readRestAnswer(response, have);
    if (rest === "complete") return;
    if (rest === "misfit" || isRestOfOther(rest, response.headers, { validator, total })) {
      await truncate(file);
      throw new Error("the server has another part than the one that is missing");
    }
    if ([408, 425, 429].includes(status) || status >= 500) throw new Error(`the server is busy: ${status}`);
    if (!rest) throw new RefusedError(`the server answers ${status}`);
    const type = headerOf(response.headers, "content-type") ?? "";
    // Sites answer with a page when the person isn't signed in any more.
    if (/^text\/html/i.test(type) && contentType && !/html/i.test(contentType)) {
      throw new RefusedError("the server gives a page in place of the file");
    }
    await options.onAnswer({
      ...download,
      contentType: contentType || type,
      validator: validatorOf(response.headers),
      total: rest.total ?? (rest.start > 0 ? total : null),
    });
    await using output = await open(file, rest.start === 0 ? "w" : "a", 0o600);
    let length = rest.start;
    await response.forEachPiece(async (piece) => {
      length += piece.length;
      // It may have no end.
      if (rest.total !== null && length > rest.total) {
        await truncate(file);
        throw new Error("the server sends more than the file has");
      }
      await output.writeFile(piece);
    });
    if (rest.total !== null && length < rest.total) throw new Error(`${rest.total - length} bytes are missing`);
    await output.datasync();
  } finally {
    response.close();
  }
}

async function lengthOf(file: string): Promise<number> {
  return stat(file).then(
    ({ size }) => size,
    () => 0,
  );
}
