/*
 * Builds the page's view of the machine from one host connection. The messenger, frames and
 * directories are passed on as they are, while files, HTTP, workers, secrets and assets go through
 * remote services that share that messenger. Only picture addresses are put together in the page
 * itself.
 */
import type { Files } from "./files.ts";
import type { HostConnection } from "./host-connection.ts";
import { type HttpRelay, RelayedHttpClient } from "./http-relay.ts";
import type { Platform } from "./platform.ts";
import { remoteService } from "./remote-service.ts";
import type { SecureStore } from "./secure-store.ts";
import { RelayedWorkers, type WorkerRelay } from "./worker-relay.ts";

/** The files that ship with the app. */
export interface Assets {
  read(name: string): Promise<Uint8Array | null>;
  list(): Promise<string[]>;
}

/** The machine as the app's page sees it: everything is done by the host. `base` is the page's own address. */
export function createPagePlatform(connection: HostConnection, base: string): Platform {
  const { messenger, frames, directories } = connection;
  const assets = remoteService<Assets>(messenger, "assets");
  return {
    messenger,
    frames,
    directories,
    files: remoteService<Files>(messenger, "files"),
    http: new RelayedHttpClient(remoteService<HttpRelay>(messenger, "http")),
    workers: new RelayedWorkers(messenger, remoteService<WorkerRelay>(messenger, "workers")),
    secureStore: remoteService<SecureStore>(messenger, "secureStore"),
    pictureAddress(path, version) {
      const query = new URLSearchParams({ path });
      // Only undefined is left out: a version of 0 or "" still becomes part of the address.
      if (version !== undefined) query.set("version", String(version));
      // `base` is joined as it stands, so it must end with a slash. The path is escaped: "/a
      // b.png" with version 3 gives "picture?path=%2Fa+b.png&version=3".
      return `${base}picture?${query}`;
    },
    readAsset: (name) => assets.read(name),
    listAssets: () => assets.list(),
  };
}
