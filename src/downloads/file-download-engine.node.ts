import { type FileHandle, open, rm, stat } from "node:fs/promises";
import type { Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { createBrotliDecompress, createGunzip, createInflate, createZstdDecompress } from "node:zlib";
import { headerOf } from "../platform/http.ts";
import { readRestAnswer } from "../platform/http-ranges.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import type { DownloadEngine, DownloadJob, TransferResponse, TransferRunner } from "./download-engine.ts";
import { DownloadAborted, DownloadFailure, failureFromFileError } from "./download-failure.ts";
import { partValidatorOf } from "./transfer-calls.ts";

/** After so many bytes they are synced to the disk: at the end of a large file there is little left to wait for. */
const SYNC_BYTES = 64 * 1024 * 1024;

/**
 * Loads a plain file with one request an attempt, which goes on where the last one broke off.
 *
 * What the part belongs to is saved before its first byte: parts of two versions make a broken file that looks whole.
 */
export class FileDownloadEngine implements DownloadEngine {
  async run(job: DownloadJob, runner: TransferRunner): Promise<void> {
    const { url, outputFile } = job;
    const known = readMemo(runner.memo);
    let have = await lengthOf(outputFile);
    // The last attempt ended between the last byte and the file's name. The address may not work a second time.
    if (have > 0 && have === known.total) return syncFile(outputFile);
    if (have > 0 && !known.validator) {
      await discard(job, runner);
      have = 0;
    }
    const range = have > 0 ? { range: { start: have }, ifRange: known.validator } : {};
    const response = await runner.fetch(url, range);
    try {
      const rest = readRestAnswer(response, have);
      if (rest === null) throw failureFor(response.status);
      // Some servers name no version with the rest. Another length then tells of another file.
      const length = rest === "complete" ? have : rest !== "misfit" && rest.start > 0 ? rest.total : null;
      const isOther = rest === "misfit" || (known.total !== null && length !== null && length !== known.total);
      if (isOther || (response.status === 206 && isChanged(known, response))) {
        await discard(job, runner);
        throw new DownloadFailure("network", true, "the server has another file by now");
      }
      if (rest === "complete") return syncFile(outputFile);
      refuseSignInPage(response, known.contentType ?? textOrNull(job.hints.mimeType));
      if (rest.start < have) await discard(job, runner);
      const decoder = decoderFor(response, url);
      // The length of what is packed says nothing, and its parts don't fit together.
      const total = decoder ? null : (rest.total ?? (rest.start > 0 ? known.total : null));
      await runner.saveMemo(decoder ? {} : { ...memoOf(response), ...(total !== null && { total }) });
      runner.reportProgress(rest.start, total);
      if (total !== null) await runner.ensureFreeSpace(total - rest.start);
      const pieces = decoder ? unpacked(response, decoder) : response;
      const received = await writeBody(job, pieces, rest.start, runner, total);
      // Another process may have written to the file: a browser that was killed takes its time to end.
      const isSpoilt = received !== (await lengthOf(outputFile));
      if (!isSpoilt && (total === null || received === total)) return;
      if (isSpoilt) await discard(job, runner);
      throw new DownloadFailure("network", true, `${received} of ${total} bytes came`);
    } finally {
      response.close();
    }
  }
}

interface KnownFile {
  readonly etag: string | null;
  readonly lastModified: string | null;
  readonly total: number | null;
  readonly contentType: string | null;
  readonly validator: string | null;
}

function readMemo(memo: Readonly<Record<string, unknown>>): KnownFile {
  const [etag, lastModified, contentType] = [memo.etag, memo.lastModified, memo.contentType].map(textOrNull);
  return {
    etag: etag!,
    lastModified: lastModified!,
    total: Number.isInteger(memo.total) ? (memo.total as number) : null,
    contentType: contentType!,
    validator: partValidatorOf(memo),
  };
}

function memoOf({ headers }: TransferResponse): Record<string, string> {
  const said = {
    etag: headerOf(headers, "etag"),
    lastModified: headerOf(headers, "last-modified"),
    contentType: headerOf(headers, "content-type"),
  };
  return Object.fromEntries(Object.entries(said).filter((entry): entry is [string, string] => entry[1] !== null));
}

/** Whether the server has another version by now: not every server heeds "if-range". */
function isChanged(known: KnownFile, { headers }: TransferResponse): boolean {
  const differ = (before: string | null, now: string | null) => before !== null && now !== null && before !== now;
  return (
    differ(known.etag, headerOf(headers, "etag")) || differ(known.lastModified, headerOf(headers, "last-modified"))
  );
}

/** Sites answer with a page when the person isn't signed in any more; what there is of the file is kept. */
function refuseSignInPage({ headers }: TransferResponse, expected: string | null): void {
  const isPage = (type: string) => /^\s*(text\/html|application\/xhtml)/i.test(type);
  if (!expected || isPage(expected) || !isPage(headerOf(headers, "content-type") ?? "")) return;
  throw new DownloadFailure("sourceExpired", false, "the server gives a page in place of the file");
}

function failureFor(status: number): DownloadFailure {
  const isBusy = [408, 425, 429].includes(status) || status >= 500;
  return new DownloadFailure(isBusy ? "network" : "http", isBusy, `HTTP ${status}`);
}

const decoders: Readonly<Record<string, () => Transform>> = {
  gzip: createGunzip,
  "x-gzip": createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
  zstd: createZstdDecompress,
};

/** For a server that packs what it sends although it was asked not to; null for what is packed as a file. */
function decoderFor({ headers }: TransferResponse, url: string): Transform | null {
  const encoding = headerOf(headers, "content-encoding")?.trim().toLowerCase() ?? "";
  const isPackedFile = /\.(t?gz|svgz|br|zst)$/i.test(url.replace(/[?#].*$/, ""));
  return Object.hasOwn(decoders, encoding) && !isPackedFile ? decoders[encoding]!() : null;
}

function unpacked(response: TransferResponse, decoder: Transform): Pick<TransferResponse, "forEachPiece"> {
  const packed = async function* () {
    for (let piece = await response.read(); piece !== null; piece = await response.read()) yield piece;
  };
  const unpack = (use: (piece: Uint8Array) => Promise<unknown>) =>
    pipeline(packed, decoder, async (pieces: AsyncIterable<Uint8Array>) => {
      for await (const piece of pieces) await use(piece);
    });
  return {
    forEachPiece: (use) =>
      unpack(use).catch((error: unknown) => {
        if (error instanceof DownloadFailure || error instanceof DownloadAborted) throw error;
        throw new DownloadFailure("network", true, `what came can't be unpacked: ${errorText(error)}`);
      }),
  };
}

/** Answers how long the file is then. */
async function writeBody(
  job: DownloadJob,
  response: Pick<TransferResponse, "forEachPiece">,
  start: number,
  runner: TransferRunner,
  total: number | null,
): Promise<number> {
  let length = start;
  let unsynced = 0;
  let syncing: Promise<void> = Promise.resolve();
  await using output = await openFile(job.outputFile, start === 0 ? "w" : "a");
  try {
    await response.forEachPiece(async (piece) => {
      length += piece.length;
      // Such a body may have no end.
      if (total !== null && length > total) {
        await discard(job, runner);
        throw new DownloadFailure("network", true, `more than ${total} bytes came`);
      }
      await output.writeFile(piece).catch(failWriting);
      unsynced += piece.length;
      runner.reportProgress(length, total);
      if (unsynced < SYNC_BYTES) return;
      unsynced = 0;
      // A body without an end, or many at once, must leave the app room for what it saves itself.
      await runner.ensureFreeSpace(total === null ? SYNC_BYTES : Math.min(SYNC_BYTES, total - length));
      await syncing;
      syncing = output.datasync().catch(failWriting);
      // Whoever awaits `syncing` next hears of its failure.
      syncing.catch(() => {});
    });
  } finally {
    await syncing;
  }
  await output.datasync().catch(failWriting);
  return length;
}

function openFile(file: string, flags: "w" | "a"): Promise<FileHandle> {
  // Not executable: no downloaded program runs by a mere click.
  return open(file, flags, 0o600).catch(failWriting);
}

function failWriting(error: unknown): never {
  throw failureFromFileError(error);
}

async function syncFile(file: string): Promise<void> {
  await using handle = await openFile(file, "a");
  await handle.datasync().catch(failWriting);
}

async function discard({ outputFile }: DownloadJob, runner: TransferRunner): Promise<void> {
  await rm(outputFile, { force: true }).catch(failWriting);
  await runner.markRestarted();
}

async function lengthOf(file: string): Promise<number> {
  return stat(file).then(
    ({ size }) => size,
    () => 0,
  );
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}
