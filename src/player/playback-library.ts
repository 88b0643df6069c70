import type { BackgroundWorkers } from "../platform/background-workers.ts";
import type { Messenger } from "../platform/messenger.ts";
import { remoteService } from "../platform/remote-service.ts";
import { PLAYER_CHANNELS, RelayedWorkers, type WorkerRelay } from "../platform/worker-relay.ts";
import { EngineHost } from "../tabs/engine-host.ts";

let processes: BackgroundWorkers | null = null;

/** What runs the players of the media library, connected once for this run of the app. */
export function ensurePlaybackLibraryReady(): BackgroundWorkers {
  processes ??= playbackProcesses(EngineHost.instance.messenger);
  return processes;
}

export function playbackProcesses(messenger: Messenger): BackgroundWorkers {
  return new RelayedWorkers(messenger, remoteService<WorkerRelay>(messenger, "players"), PLAYER_CHANNELS);
}
