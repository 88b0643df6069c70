import { recordOf } from "../base/record.ts";
import type { FilmSize } from "../platform/media/media-calls.ts";
import type { PlayerError } from "./player-error.ts";

export type PlayerStatus = "idle" | "opening" | "buffering" | "playing" | "paused" | "ended" | "error";

interface PlayerSnapshotFields {
  readonly status: PlayerStatus;
  /** Milliseconds, as all times are. */
  readonly position: number;
  /** 0 while nobody knows it. */
  readonly duration: number;
  /** Up to where the film is loaded. */
  readonly buffered: number;
  readonly videoSize: FilmSize | null;
  readonly rate: number;
  readonly error: PlayerError | null;
}

/** Where a playback stands. */
export class PlayerSnapshot extends recordOf<PlayerSnapshotFields>() {
  static readonly initial = new PlayerSnapshot({
    status: "idle",
    position: 0,
    duration: 0,
    buffered: 0,
    videoSize: null,
    rate: 1,
    error: null,
  });

  copyWith(changes: Partial<PlayerSnapshotFields>): PlayerSnapshot {
    return new PlayerSnapshot({ ...this, ...changes });
  }

  /** Whether the film itself is to be seen, moving or not. */
  get showsMedia(): boolean {
    return this.status !== "idle" && this.status !== "opening" && this.status !== "error";
  }

  /** Whether it plays, or would if there were more of it. */
  get isActive(): boolean {
    return this.status === "playing" || this.status === "buffering";
  }
}
