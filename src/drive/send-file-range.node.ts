import { type FileHandle, open } from "node:fs/promises";
import type { NodeHttpClient } from "../platform/http.node.ts";
import type { HttpHeaders, HttpResponse } from "../platform/http.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import type { FileRange } from "./upload-calls.ts";
import { UploadException } from "./upload-exception.ts";

/** Small enough to be seen moving on the slowest connection. */
const PIECE_BYTES = 128 * 1024;
const LONGEST_MESSAGE = 2048;
/** Progress is told so often at most. */
const STEPS = 200;

export interface SendOptions {
  readonly signal: AbortSignal;
  onProgress(sent: number, length: number): void;
  /** How long nothing may move, neither the bytes nor the answer to them. */
  readonly patienceMs?: number;
}

/**
 * Sends a stretch of a file and answers the headers of the reply; fails with an `UploadException`.
 *
 * Whatever goes wrong first is told: the connection breaks in consequence, with an error that says less.
 */
export async function sendFileRange(
  http: NodeHttpClient,
  range: FileRange,
  { signal, onProgress, patienceMs = 60_000 }: SendOptions,
): Promise<HttpHeaders> {
  const stop = new AbortController();
  let failure: UploadException | null = null;
  const fail = (error: UploadException) => {
    failure ??= error;
    stop.abort();
    return failure;
  };
  const cancel = () => fail(new UploadException("cancelled", "cancelled"));
  if (signal.aborted) throw cancel();
  signal.addEventListener("abort", cancel);
  const stall = setTimeout(() => fail(new UploadException("network", "stalled")), patienceMs);
  const failLocally = (error: unknown): never => {
    throw fail(error instanceof UploadException ? error : new UploadException("localFile", errorText(error)));
  };
  try {
    await using file = await open(range.path).catch(failLocally);
    const length = await lengthOf(file, range).catch(failLocally);
    let told = 0;
    const pieces = readPieces(file, range.offset, length, (sent) => {
      stall.refresh();
      if (sent - told <= Math.trunc(length / STEPS) && sent !== length) return;
      told = sent;
      onProgress(sent, length);
    });
    const response = await http.send(
      {
        method: range.method,
        url: range.url,
        headers: headersOf(range, length),
        body: length === 0 ? "" : failing(pieces, failLocally),
      },
      stop.signal,
    );
    stall.refresh();
    const message = await readAnswer(response, () => stall.refresh());
    const { status, headers } = response;
    if (status >= 200 && status < 300) return headers;
    throw new UploadException(status < 500 ? "rejected" : "network", message, status);
  } catch (error) {
    throw failure ?? (error instanceof UploadException ? error : new UploadException("network", errorText(error)));
  } finally {
    clearTimeout(stall);
    signal.removeEventListener("abort", cancel);
    // An answer may have come before the body's end: nobody needs the rest.
    stop.abort();
  }
}

async function lengthOf(file: FileHandle, { offset, length }: FileRange): Promise<number> {
  const { size } = await file.stat();
  const wanted = length ?? size - offset;
  if (offset < 0 || wanted < 0 || offset + wanted > size) throw new UploadException("localFile", "range out of file");
  return wanted;
}

/** The length is this one, whatever the storage's own headers say. */
function headersOf({ headers }: FileRange, length: number): HttpHeaders {
  const others = Object.entries(headers).filter(([name]) => name.toLowerCase() !== "content-length");
  return [...others, ["Content-Length", String(length)]];
}

/** While one piece is on its way, the next one is read. */
async function* readPieces(
  file: FileHandle,
  offset: number,
  length: number,
  onPiece: (sent: number) => void,
): AsyncGenerator<Uint8Array> {
  const read = (from: number) => {
    const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, length - from));
    const reading = file.read(piece, 0, piece.length, offset + from);
    // Nobody may want it any more.
    reading.catch(() => {});
    return reading;
  };
  let next = read(0);
  for (let sent = 0; sent < length; ) {
    const { buffer, bytesRead } = await next;
    if (bytesRead === 0) throw new UploadException("localFile", "file shrank");
    sent += bytesRead;
    if (sent < length) next = read(sent);
    onPiece(sent);
    yield buffer.subarray(0, bytesRead);
  }
}

async function* failing(pieces: AsyncIterable<Uint8Array>, fail: (error: unknown) => never) {
  try {
    yield* pieces;
  } catch (error) {
    fail(error);
  }
}

/** The beginning of what the storage says: for a refusal that tells the reason. The status tells the rest. */
async function readAnswer(response: HttpResponse, onPiece: () => void): Promise<string> {
  const decoder = new TextDecoder();
  let message = "";
  let room = LONGEST_MESSAGE;
  for (let piece = await response.read(); piece !== null && room > 0; piece = await response.read()) {
    onPiece();
    message += decoder.decode(piece.subarray(0, room), { stream: true });
    room -= piece.length;
  }
  return message;
}
