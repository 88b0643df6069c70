import type { BackgroundWorkers } from "../platform/background-workers.ts";
import type { Messenger } from "../platform/messenger.ts";
import { remoteService } from "../platform/remote-service.ts";
import { PLAYER_CHANNELS, RelayedWorkers, type WorkerRelay } from "../platform/worker-relay.ts";

let processes: BackgroundWorkers | null = null;

/** Connects the media library, once for this run of the app. */
export function ensurePlaybackLibraryReady(messenger: Messenger): void {
  processes ??= new RelayedWorkers(messenger, remoteService<WorkerRelay>(messenger, "players"), PLAYER_CHANNELS);
}

/** Runs the players of the media library. */
export function playbackProcesses(): BackgroundWorkers {
  if (!processes) throw new Error("the media library isn't connected");
  return processes;
}
