/*
 * Turns the units of a plan into files in the job's folder, decrypting them on the way.
 * `fetchKeys` has to run before `fetchAllUnits`, because an encrypted unit finds its key only in
 * the cache filled there. The workers share one iterator of pending units. Each unit streams
 * through the length checks and its cipher into a ".part" file, which is renamed and only then
 * counted in the job state. A refused address leads to one shared renewal of the playlist, which
 * writes new URLs into the same plan objects. Other failures abort the requests of all workers
 * through `stop`.
 */
import { open, rename, rm } from "node:fs/promises";
import { decodeUtf8Lossy } from "../../formats/utf8.ts";
import { headerOf } from "../../platform/http.ts";
import type { TransferResponse, TransferRunner } from "../download-engine.ts";
import { DownloadAborted, DownloadFailure, failureFromFileError } from "../download-failure.ts";
import type { HlsJobState } from "./hls-job-state.node.ts";
import { unsupported } from "./hls-plan.node.ts";
import { type HlsRequests, SourceExpiredSignal, WorkerStopSignal } from "./hls-requests.node.ts";
import type { HlsPlan, HlsUnit } from "./hls-unit.node.ts";
import { parseSafeInt } from "./parse-playlist.ts";
import { makeSegmentCipher, type SegmentCipher } from "./segment-cipher.node.ts";

const UNITS_AT_ONCE = 3;
const MAX_KEYS = 5000;
const MAX_KEY_BYTES = 64 * 1024;
const MAX_REFRESHES = 5;
/** Streams can be larger than any disk: so much stays free for what the app saves itself. */
const SPARED_BYTES = 64 * 1024 * 1024;

export interface FetchOptions {
  readonly plan: HlsPlan;
  readonly state: HlsJobState;
  readonly requests: HlsRequests;
  readonly runner: Pick<TransferRunner, "isStopped" | "reportProgress" | "ensureFreeSpace">;
  /** Ends the requests when one of them has failed for good. */
  readonly stop: AbortController;
  readonly maxUnitBytes: number;
  /** Reads the playlist anew. */
  resolve(): Promise<HlsPlan>;
}

/** Loads all units of a stream that aren't there yet, three at a time. */
export class UnitFetcher {
  readonly #options: FetchOptions;
  readonly #segments: number;
  readonly #keyCache = new Map<string, Uint8Array>();
  #inFlightBytes = 0;
  #lastReported = 0;
  #firstFailure: unknown = null;
  #refreshCount = 0;
  /** How often the addresses have been renewed, and the renewal that is on its way for everybody. */
  #refreshGeneration = 0;
  #refreshInFlight: Promise<void> | null = null;

  constructor(options: FetchOptions) {
    this.#options = options;
    this.#segments = options.plan.units.filter(({ isInit }) => !isInit).length;
  }

  async fetchKeys(): Promise<void> {
    const { plan, requests } = this.#options;
    // A key that many units share is asked for once, and keys that only finished units need aren't
    // asked for at all.
    const urls = new Set(plan.units.flatMap(({ done, keyUrl }) => (done || keyUrl === null ? [] : keyUrl)));
    if (urls.size > MAX_KEYS) throw unsupported("密钥数量异常");
    for (const url of urls) {
      try {
        const key = await requests.readSmall(
          await requests.openRangedRequest(url),
          MAX_KEY_BYTES,
          "密钥响应超过 64 KB",
        );
        if (key.length !== 16) throw unsupported("密钥长度不是 16 字节");
        this.#keyCache.set(url, key);
      } catch (error) {
        // A refused key ends the download at once: the playlist is renewed only for refused units.
        if (!(error instanceof SourceExpiredSignal)) throw error;
        throw new DownloadFailure("sourceExpired", false, "取密钥被拒绝");
      }
    }
  }

  async fetchAllUnits(): Promise<void> {
    // All workers pull from this one iterator, so no unit is taken twice. The index is attached
    // before the filter: with units 0 and 1 done, the first one handed out is still 2 and gets its
    // own file name.
    const pending = this.#options.plan.units.entries().filter(([, { done }]) => !done);
    await Promise.all(Array.from({ length: UNITS_AT_ONCE }, () => this.#unitWorker(pending)));
    // Workers keep their errors to themselves, so the outcome is decided here. A stop by the user
    // goes before a recorded failure.
    if (this.#options.runner.isStopped) throw new DownloadAborted();
    if (this.#firstFailure) throw this.#firstFailure;
  }

  /** How much the whole film will have is guessed from the segments that are there. */
  reportHlsProgress(): void {
    const { state, runner } = this.#options;
    const { doneSegments, doneBytes } = state;
    this.#lastReported = Math.max(this.#lastReported, doneBytes + this.#inFlightBytes);
    // With 3 of 12 segments done and 30 MB there, the guess is 30 * 12 / 3 = 120 MB. Before the
    // first segment is done there is no guess.
    const total = doneSegments === 0 ? null : Math.round((doneBytes * this.#segments) / doneSegments);
    runner.reportProgress(this.#lastReported, total && Math.max(total, this.#lastReported));
  }

  /** Takes one unit after the other. The first failure of any worker ends them all. */
  async #unitWorker(pending: Iterator<[number, HlsUnit]>): Promise<void> {
    const { stop, runner } = this.#options;
    for (let next = pending.next(); !next.done && !stop.signal.aborted && !runner.isStopped; next = pending.next()) {
      try {
        await this.#fetchUnitWithRefresh(...next.value);
      } catch (error) {
        if (error instanceof WorkerStopSignal) return;
        // Aborting makes the requests of the other workers fail too; `??=` keeps those later
        // errors from hiding the cause.
        this.#firstFailure ??= error;
        stop.abort();
      }
    }
  }

  async #fetchUnitWithRefresh(index: number, unit: HlsUnit): Promise<void> {
    // Read before the request, so that a refusal can be matched to the addresses it was about. If
    // two workers are refused at generation 0 and one has already renewed them when the other gets
    // here, the counter is 1 and the other just tries again.
    const generation = this.#refreshGeneration;
    try {
      await this.#fetchUnit(index, unit);
      return;
    } catch (error) {
      if (!(error instanceof SourceExpiredSignal)) throw error;
    }
    // Another worker may have renewed the addresses meanwhile.
    if (generation === this.#refreshGeneration) {
      // Whoever is refused during a renewal waits for the same promise, and gets its error if it
      // fails. Clearing it afterwards lets a later refusal start another one.
      this.#refreshInFlight ??= this.#refreshManifest().finally(() => {
        this.#refreshInFlight = null;
      });
      await this.#refreshInFlight;
    }
    try {
      await this.#fetchUnit(index, unit);
    } catch (error) {
      throw error instanceof SourceExpiredSignal ? expired("重新取清单后仍被拒绝") : error;
    }
  }

  async #refreshManifest(): Promise<void> {
    if (this.#refreshCount === MAX_REFRESHES) throw expired("重新取清单的次数用完了，仍被拒绝");
    this.#refreshCount++;
    const { plan, resolve } = this.#options;
    const { units, order } = await resolve();
    // Files are named by unit index, so a playlist with other units or another order would mix two
    // streams in one output.
    if (units.length !== plan.units.length || order.length !== plan.order.length) throw expired("清单已变，分片数不同");
    if (units.some(({ fingerprint }, index) => fingerprint !== plan.units[index]!.fingerprint)) {
      throw expired("清单已变，分片内容不同");
    }
    if (order.some((unit, position) => unit !== plan.order[position])) throw expired("清单已变，顺序不同");
    // Workers hold these same unit objects, so their second try sees the new address. `keyUrl`
    // stays as it was, since the cached keys are found by it. No await comes between the checks
    // and the counter, so nobody sees a half renewed plan.
    for (const [index, { url }] of units.entries()) plan.units[index]!.url = url;
    this.#refreshGeneration++;
  }

  async #fetchUnit(index: number, unit: HlsUnit): Promise<void> {
    const { requests, state, runner } = this.#options;
    const { byteRange, url } = unit;
    // The end is inclusive: offset 1000 and length 500 ask for bytes 1000 to 1499.
    const range = byteRange && { start: byteRange.offset, end: byteRange.offset + byteRange.length - 1 };
    const file = state.unitFile(index);
    const part = `${file}.part`;
    let written = 0;
    let checkAt = 0;
    const response = await requests.openRangedRequest(url, range ?? undefined);
    try {
      const output = await open(part, "w").catch(failWriting);
      try {
        await this.#receive(response, unit, async (bytes) => {
          // Checked before the first byte and then about every 8 MiB, so that three workers
          // together stay well within the spared 64 MiB between two checks.
          if (written >= checkAt) {
            await runner.ensureFreeSpace(SPARED_BYTES);
            checkAt = written + SPARED_BYTES / 8;
          }
          await output.writeFile(bytes).catch(failWriting);
          written += bytes.length;
          this.#inFlightBytes += bytes.length;
          this.reportHlsProgress();
        });
      } finally {
        await output.close();
      }
      await rename(part, file).catch(failWriting);
    } catch (error) {
      response.close();
      await rm(part, { force: true }).catch(() => {});
      throw error;
    } finally {
      // `markDone` adds the same bytes to `doneBytes` right after this, without an await between,
      // so no progress report counts them twice.
      this.#inFlightBytes -= written;
    }
    state.markDone(index, written);
    this.reportHlsProgress();
  }

  /** Hands on what belongs to the unit, decrypted. */
  async #receive(
    response: TransferResponse,
    unit: HlsUnit,
    write: (bytes: Uint8Array) => Promise<void>,
  ): Promise<void> {
    const { requests, maxUnitBytes } = this.#options;
    const { byteRange } = unit;
    const cipher = this.#cipherFor(unit);
    const announced = headerOf(response.headers, "content-length");
    const expected = byteRange?.length ?? (announced === null ? null : parseSafeInt(announced));
    if (!byteRange && expected !== null && expected > maxUnitBytes) throw tooLarge();
    // Status 200 means that the server ignored the range and sends the file from its first byte;
    // the unit is then cut out of it.
    const isWholeFile = byteRange !== null && response.status === 200;
    const start = /^bytes (\d+)-/.exec(headerOf(response.headers, "content-range") ?? "")?.[1];
    if (byteRange && !isWholeFile && start && Number(start) !== byteRange.offset) throw wrongLength();
    let left = isWholeFile ? byteRange.length : Number.POSITIVE_INFINITY;
    let skip = isWholeFile ? byteRange.offset : 0;
    // Skipped bytes use up room as well, so the limit is raised by them.
    let room = maxUnitBytes + skip;
    let length = 0;
    const take = async (piece: Uint8Array) => {
      // Sites answer so when a person isn't signed in any more.
      if (length === 0 && isPage(response, piece)) throw new SourceExpiredSignal();
      room -= piece.length;
      if (room < 0) throw tooLarge();
      // For offset 1000 and length 500 in a whole file that comes in pieces of 800 bytes, the
      // first piece gives nothing and leaves `skip` at 200. The second gives its bytes 200 to 699,
      // and `left` reaches 0.
      const bytes = piece.subarray(skip, Math.min(piece.length, skip + left));
      skip = Math.max(0, skip - piece.length);
      left -= bytes.length;
      length += bytes.length;
      const plain = cipher?.update(bytes) ?? bytes;
      if (plain.length > 0) await write(plain);
      if (left === 0) throw new EnoughSignal();
    };
    await requests.readBodyWithDeadline(response, take).catch((error: unknown) => {
      if (!(error instanceof EnoughSignal)) throw error;
    });
    // Both numbers count bytes before decryption, so padding makes no difference here.
    if (expected !== null && length !== expected) throw wrongLength();
    if (length === 0) throw new DownloadFailure("network", true, "分片是空的");
    if (cipher) await write(finalBytesOf(cipher));
  }

  #cipherFor({ keyUrl, iv }: HlsUnit): SegmentCipher | null {
    if (keyUrl === null) return null;
    const key = this.#keyCache.get(keyUrl);
    if (!key) throw unsupported("没有取到这一片的密钥");
    return makeSegmentCipher(key, iv!);
  }
}

/** All of a unit has come, and the server goes on with the rest of the file. */
class EnoughSignal extends Error {}

function isPage({ headers }: TransferResponse, start: Uint8Array): boolean {
  // Both signs are needed: a real segment that is merely labelled as HTML still passes.
  const isCalledPage = /^\s*text\/html/i.test(headerOf(headers, "content-type") ?? "");
  return isCalledPage && /^\s*<(!doctype|html)/i.test(decodeUtf8Lossy(start.subarray(0, 100)));
}

function finalBytesOf(cipher: SegmentCipher): Uint8Array {
  try {
    return cipher.final();
  } catch {
    throw new DownloadFailure("network", true, "分片解密失败（长度或填充不对）");
  }
}

function expired(message: string): DownloadFailure {
  return new DownloadFailure("sourceExpired", false, message);
}

function wrongLength(): DownloadFailure {
  return new DownloadFailure("network", true, "分片长度不对");
}

function tooLarge(): DownloadFailure {
  return unsupported("单个分片超过大小上限（不重试：一个无止境的响应重来也一样）");
}

function failWriting(error: unknown): never {
  throw failureFromFileError(error);
}
