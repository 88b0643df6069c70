import { closeSync, openSync, readSync, rmSync, writeSync } from "node:fs";
import { open, rename } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import { DownloadFailure } from "../download-failure.ts";
import { type HlsJobState, sizeOf } from "./hls-job-state.node.ts";
import type { HlsPlan } from "./hls-unit.node.ts";

const BLOCK = 1024 * 1024;
/** After so much the thread's other work has its turn. */
const BYTES_AT_ONCE = 4 * BLOCK;
const UNITS_AT_ONCE = 100;

/**
 * How many more bytes putting the units together takes. Each unit is deleted after its last use, so that is the
 * largest one, and all that are used more than once.
 */
export function assemblySpaceNeeded({ units, order }: HlsPlan, state: HlsJobState): number {
  let largest = 0;
  let repeated = 0;
  for (let position = state.assembledPosition + 1; position < order.length; position++) {
    const { size } = units[order[position]!]!;
    largest = Math.max(largest, size);
    if (!state.isLastUse(position)) repeated += size;
  }
  return largest + repeated;
}

/** Puts the units one behind the other into the output file, from where the last attempt was. */
export async function assembleOutput(
  { units, order }: HlsPlan,
  state: HlsJobState,
  outputFile: string,
  checkStop: () => void,
): Promise<void> {
  const assembled = state.file("assembled.part");
  const output = await open(assembled, "a", 0o600);
  const log = openSync(state.file("assembled.log"), "a");
  const block = Buffer.allocUnsafeSlow(BLOCK);
  try {
    // More may have been written than the log knows of.
    await output.truncate(state.assembledBytes);
    let bytes = 0;
    for (let position = state.assembledPosition + 1; position < order.length; position++) {
      const number = order[position]!;
      const { size } = units[number]!;
      const file = state.unitFile(number);
      if (sizeOf(file) !== size) throw new DownloadFailure("fileMissing", false, "分片文件不见了");
      checkStop();
      for (const piece of piecesOf(file, block)) {
        writeAll(output.fd, piece);
        bytes += piece.length;
        if (bytes < BYTES_AT_ONCE) continue;
        bytes = 0;
        await setImmediate();
      }
      state.assembledBytes += size;
      state.assembledPosition = position;
      writeSync(log, `${position} ${state.assembledBytes}\n`);
      if (state.isLastUse(position)) rmSync(file, { force: true });
      if (position % UNITS_AT_ONCE === 0) await setImmediate();
    }
  } finally {
    closeSync(log);
    await output.close();
  }
  await rename(assembled, outputFile);
}

function* piecesOf(file: string, block: Buffer): Generator<Buffer> {
  const input = openSync(file, "r");
  try {
    for (let length = readSync(input, block); length > 0; length = readSync(input, block)) {
      yield block.subarray(0, length);
    }
  } finally {
    closeSync(input);
  }
}

function writeAll(file: number, bytes: Buffer): void {
  for (let done = 0; done < bytes.length; ) done += writeSync(file, bytes, done);
}
