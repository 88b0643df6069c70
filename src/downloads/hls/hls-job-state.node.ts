import { closeSync, openSync, statSync, writeSync } from "node:fs";
import { mkdir, readdir, rm, truncate } from "node:fs/promises";
import path from "node:path";
import { setImmediate } from "node:timers/promises";
import { NodeFiles } from "../../platform/files.node.ts";
import type { DownloadJob } from "../download-engine.ts";
import { mp4ExtensionOf } from "./container-kind.node.ts";
import type { HlsPlan } from "./hls-unit.node.ts";
import { writeLocalPlaylist } from "./local-playlist.node.ts";

const files = new NodeFiles();
const ownFiles =
  /^(seg_\d+(\.part)?|state\.json(\.tmp)?|done\.log|assembled\.(part|log)|play\.m3u8(\.tmp)?|remux\.part)$/;

/**
 * What a job has done, in the files of its folder: whenever it ends, the next attempt goes on from there.
 *
 * A unit is whole when its file has its name, and a line in "done.log" says so. Then the units are put together in
 * "assembled.part", with a line in "assembled.log" for each, and deleted. All that belongs to the plan in "state.json":
 * with another one, everything begins again.
 */
export class HlsJobState {
  readonly #job: DownloadJob;
  readonly #plan: HlsPlan;
  /** For each unit the last place where it is needed. */
  readonly #lastUses: readonly number[];
  #log: number | null = null;
  /** How many segments are loaded, without init sections. */
  doneSegments = 0;
  doneBytes = 0;
  /** The last place in the plan's order that is in the assembled file, -1 for none, and how long that file is then. */
  assembledPosition = -1;
  assembledBytes = 0;
  /** Whether the output file has everything. */
  isComplete = false;

  constructor(job: DownloadJob, plan: HlsPlan) {
    this.#job = job;
    this.#plan = plan;
    const lastUses = new Array<number>(plan.units.length).fill(-1);
    for (const [position, unit] of plan.order.entries()) lastUses[unit] = position;
    this.#lastUses = lastUses;
  }

  /** Learns what an earlier attempt has done. `onRestart` is called when that belongs to another plan. */
  async restoreJobState(onRestart: () => Promise<void>): Promise<void> {
    await mkdir(this.#job.jobDirectory, { recursive: true });
    const known = await files.readText(this.file("state.json"));
    if (known === null) return this.#resetJob();
    if (known !== this.#describe() || !(await this.#restoreAssembly())) {
      await onRestart();
      return this.#resetJob();
    }
    if (!this.isComplete) await this.#restoreUnits();
    this.#log = openSync(this.file("done.log"), "a");
  }

  file(name: string): string {
    return path.join(this.#job.jobDirectory, name);
  }

  unitFile(unit: number): string {
    return this.file(segmentFileName(unit));
  }

  isLastUse(position: number): boolean {
    return this.#lastUses[this.#plan.order[position]!] === position;
  }

  /** Called when a unit is whole and its file has its name. */
  markDone(unit: number, size: number): void {
    this.#count(unit, size);
    writeSync(this.#log!, `${unit} ${size}\n`);
  }

  async writeJobPlaylist(): Promise<void> {
    await files.writeAtomic(this.file("play.m3u8"), writeLocalPlaylist(this.#plan, segmentFileName));
  }

  async deleteJobPlaylist(): Promise<void> {
    await rm(this.file("play.m3u8"), { force: true }).catch(() => {});
  }

  /** Where in the output file a segment begins that doesn't continue the one before it. */
  async jointsOfOutput(): Promise<number[]> {
    const { units, order } = this.#plan;
    const log = await readProgressLog(this.file("assembled.log"));
    return order.flatMap((unit, position) => {
      const joint = units[unit]!.discontinuity ? log.get(position - 1) : undefined;
      return joint === undefined ? [] : [joint];
    });
  }

  close(): void {
    if (this.#log !== null) closeSync(this.#log);
    this.#log = null;
  }

  #count(unit: number, size: number): void {
    const known = this.#plan.units[unit]!;
    Object.assign(known, { done: true, size });
    if (!known.isInit) this.doneSegments++;
    this.doneBytes += size;
  }

  #describe(): string {
    const { units, order } = this.#plan;
    return `{"v":3,"units":[${units.map(({ fingerprint }) => fingerprint).join()}],"order":[${order.join()}]}`;
  }

  async #resetJob(): Promise<void> {
    const names = await readdir(this.#job.jobDirectory);
    const own = names.filter((name) => ownFiles.test(name));
    for (const name of own) await rm(this.file(name), { force: true }).catch(() => {});
    this.assembledPosition = -1;
    this.assembledBytes = 0;
    await files.writeAtomic(this.file("state.json"), this.#describe());
    this.#log = openSync(this.file("done.log"), "w");
  }

  /** False when the log speaks of an assembled file that isn't there. */
  async #restoreAssembly(): Promise<boolean> {
    const log = await readProgressLog(this.file("assembled.log"));
    if (log.size === 0) return true;
    const position = [...log.keys()].reduce((most, next) => Math.max(most, next));
    const bytes = log.get(position)!;
    const { units, order } = this.#plan;
    const assembled = sizeOf(this.file("assembled.part"));
    const output = sizeOf(this.#job.outputFile);
    if (position === order.length - 1 && assembled === null && output !== null) {
      // A transport stream may already have become an MP4, which has another length.
      const isRemuxed = () => !units.some(({ isInit }) => isInit) && mp4ExtensionOf(this.#job.outputFile) !== null;
      this.isComplete = output === bytes || isRemuxed();
    }
    if (!this.isComplete && (position >= order.length || assembled === null || assembled < bytes)) return false;
    this.assembledPosition = position;
    this.assembledBytes = bytes;
    // The playlist may name segments that are gone.
    await this.deleteJobPlaylist();
    return true;
  }

  async #restoreUnits(): Promise<void> {
    let looked = 0;
    for (const [unit, size] of await readProgressLog(this.file("done.log"))) {
      const lastUse = this.#lastUses[unit];
      if (lastUse === undefined) continue;
      if (lastUse <= this.assembledPosition || sizeOf(this.unitFile(unit)) === size) this.#count(unit, size);
      // There may be very many units, and other work waits for this thread.
      if (++looked % 1000 === 0) await setImmediate();
    }
  }
}

export function segmentFileName(unit: number): string {
  return `seg_${String(unit).padStart(5, "0")}`;
}

/** Numbers with a size each. Half a line at the end, which a kill has left, is cut off. */
async function readProgressLog(file: string): Promise<Map<number, number>> {
  const text = (await files.readText(file)) ?? "";
  const end = text.lastIndexOf("\n") + 1;
  if (end < text.length) await truncate(file, end);
  const entries = text.slice(0, end).matchAll(/^(\d+) (\d+)$/gm);
  return new Map(Array.from(entries, ([, number, size]) => [Number(number), Number(size)]));
}

/** Null when there is no such file. */
export function sizeOf(file: string): number | null {
  return statSync(file, { throwIfNoEntry: false })?.size ?? null;
}
