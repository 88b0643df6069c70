import type { FileHandle } from "node:fs/promises";
import type { NodeHttpClient } from "../../platform/http.node.ts";
import type { HttpHeaders, HttpResponse } from "../../platform/http.ts";
import { openFile } from "../../platform/open-file.node.ts";
import { errorText } from "../../toolkit/error-reporter.ts";
import type { FileRange } from "./upload-calls.ts";
import { UploadException } from "./upload-exception.ts";

const SMALLEST_PIECE = 128 * 1024;
const LARGEST_PIECE = 2 * 1024 * 1024;
/** Pieces that are sent within this time may be larger. */
const QUICK_MS = 100;
const LONGEST_MESSAGE = 2048;
/** How often progress is told at most. */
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
    await using file = await openFile(range.path).catch(failLocally);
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

/**
 * While one piece is on its way, the next one is read, into the memory of the one before. The pieces grow on fast ways:
 * many small ones take more time than their bytes, and a large one on a slow way looks as if nothing moved.
 *
 * The one before has been sent by then, since pieces of this size make the socket ask for time.
 */
async function* readPieces(
  file: FileHandle,
  offset: number,
  length: number,
  onPiece: (sent: number) => void,
): AsyncGenerator<Uint8Array> {
  let size = SMALLEST_PIECE;
  const memory = [Buffer.alloc(0), Buffer.alloc(0)];
  let turn = 0;
  const read = (from: number) => {
    turn = 1 - turn;
    if (memory[turn]!.length < size) memory[turn] = Buffer.allocUnsafeSlow(size);
    const reading = fill(file, memory[turn]!.subarray(0, length - from), offset + from);
    // Perhaps nobody awaits this piece any more, and then its failure doesn't matter.
    reading.catch(() => {});
    return reading;
  };
  let next = read(0);
  for (let sent = 0; sent < length; ) {
    const piece = await next;
    if (piece.length === 0) throw new UploadException("localFile", "file shrank");
    sent += piece.length;
    if (sent < length) next = read(sent);
    onPiece(sent);
    const start = performance.now();
    yield piece;
    if (performance.now() - start < QUICK_MS) size = Math.min(size * 2, LARGEST_PIECE);
  }
}

/** Answers less than there is room for only at the end of the file. */
async function fill(file: FileHandle, room: Buffer, offset: number): Promise<Buffer> {
  let filled = 0;
  while (filled < room.length) {
    const { bytesRead } = await file.read(room, filled, room.length - filled, offset + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return room.subarray(0, filled);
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
