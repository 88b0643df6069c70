import { fileInDir } from "../base/file-in-dir.ts";
import { readJsonFile } from "../data/json-file-store.ts";
import type { Files } from "../platform/files.ts";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import { systemClock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { DriveApi } from "./drive-api.ts";

/** Which films' positions only this device knows is written down: an app that is closed doesn't forget it. */
export async function keepUnsentPositions({ unsentPositions }: DriveApi, files: Files, directory: string) {
  const path = fileInDir(directory, "unsent-positions.json");
  const stored = await readJsonFile(files, path);
  const known = Array.isArray(stored) ? stored.filter((id) => typeof id === "string") : [];
  unsentPositions.value = new Set([...known, ...unsentPositions.value]);
  unsentPositions.subscribe(() => {
    logFailure(files.writeAtomic(path, JSON.stringify([...unsentPositions.value])), "unsent positions: ");
  });
}

const EVERY_MS = 30_000;

/**
 * Tells the drive how far a film is watched, so that other devices can go on there. Returns what ends it, which
 * settles when the drive knows the last position.
 */
export function followPosition(api: DriveApi, fileId: string): () => Promise<void> {
  const entryOf = () => WatchProgressStore.instance.history().find(({ showId }) => showId === fileId);
  let told = entryOf()?.updatedAt;
  const tell = async () => {
    const entry = entryOf();
    if (!entry || entry.updatedAt === told) return;
    told = entry.updatedAt;
    // It is known here all the same, and the next one follows soon.
    await api.savePosition(fileId, entry.position, entry.duration).catch(() => {});
  };
  const timer = systemClock.every(EVERY_MS, () => void tell());
  return () => {
    timer.cancel();
    return tell();
  };
}
