import type { BackgroundWorkers } from "../platform/background-workers.ts";
import type { PlayerReserve } from "../platform/media/media-calls.ts";
import type { Messenger } from "../platform/messenger.ts";
import { remoteService } from "../platform/remote-service.ts";
import { PLAYER_CHANNELS, RelayedWorkers, type WorkerRelay } from "../platform/worker-relay.ts";
import { EngineHost } from "../tabs/engine-host.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";

let library: { readonly processes: BackgroundWorkers; readonly reserve: PlayerReserve } | null = null;

/** What runs the players of the media library, connected once for this run of the app. */
export function ensurePlaybackLibraryReady(): BackgroundWorkers {
  return connect().processes;
}

/** Starts a player ahead, when somebody has asked for a film: it is ready by the time that the address is known. */
export function preparePlayer(): void {
  connect()
    .reserve.prepare()
    .catch(() => {});
}

function connect() {
  if (library) return library;
  const { messenger } = EngineHost.instance;
  const reserve = remoteService<PlayerReserve>(messenger, "playerReserve");
  library = { processes: playbackProcesses(messenger), reserve };
  // Nobody opens a film in an app that is out of sight.
  appLifecycle.onPause(() => reserve.end().catch(() => {}));
  return library;
}

export function playbackProcesses(messenger: Messenger): BackgroundWorkers {
  return new RelayedWorkers(messenger, remoteService<WorkerRelay>(messenger, "players"), PLAYER_CHANNELS);
}
