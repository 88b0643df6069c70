import { WatchProgressStore } from "../player/watch-progress-store.ts";
import { systemClock } from "../toolkit/clock.ts";
import type { DriveApi } from "./drive-api.ts";
import type { DriveFile } from "./drive-file.ts";
import type { VideoResumes } from "./videos/video-resumes.ts";

const EVERY_MS = 30_000;

/**
 * Tells the drive how far a film is watched, so that other devices can go on there. Returns what ends it, which
 * settles when the drive knows the last position.
 */
export function followPosition(api: DriveApi, file: DriveFile, resumes: VideoResumes): () => Promise<void> {
  const lastEntry = () => WatchProgressStore.instance.lastOf(file.id);
  const begun = lastEntry();
  const begunAt = begun?.updatedAt ?? 0;
  let told = begunAt;
  let hasEnded = false;
  const tell = async () => {
    const entry = lastEntry();
    if (!entry || entry.updatedAt === told) return;
    const isFurther = await resumes.isFurther(entry, begun);
    // Somebody may have cleared the history meanwhile.
    if (!lastEntry()) return;
    if (isFurther) {
      if (hasEnded) resumes.prepare(file, begunAt);
      return;
    }
    told = entry.updatedAt;
    // A lost position does no harm: this device knows it, and the next one follows soon.
    const save = (position: number) => api.savePosition(file.id, position, entry.duration).catch(() => {});
    await save(entry.position);
    // Cleared while that was on its way, which may have come last. Nobody continues a film at its end.
    if (!lastEntry()) await save(entry.duration);
  };
  const timer = systemClock.every(EVERY_MS, () => void tell());
  return () => {
    timer.cancel();
    hasEnded = true;
    return tell();
  };
}
