import type { Messenger } from "../messenger.ts";
import { remoteService } from "../remote-service.ts";
import type { RegionSpec } from "./regions.ts";

/**
 * Where the page engine keeps what sites store: cookies, sign-ins, caches.
 *
 * "" is the ordinary storage, "incognito" that of incognito tabs; any other name has 32 hexadecimal digits or more, and
 * its storage is there from its first use until it is removed.
 */
export interface EngineStorages {
  /**
   * Moves the ordinary tabs to a storage, where they load their pages again. They start in "". With a `region`, sites
   * see a device there: only for a storage that belongs to a single made-up device.
   */
  use(storage: string, region?: RegionSpec | null): Promise<void>;
  /** Whether a person has written something in an ordinary tab that would be lost if the tabs moved. */
  hasDrafts(): Promise<boolean>;
  /** Whether a storage has been in use and hasn't been removed since. */
  has(storage: string): Promise<boolean>;
  /** Deletes a storage with all that it holds, once no tab uses it and its last download has ended. */
  remove(storage: string): Promise<void>;
}

export const ENGINE_STORAGES = "engineStorages";

export function openEngineStorages(messenger: Messenger): EngineStorages {
  return remoteService<EngineStorages>(messenger, ENGINE_STORAGES);
}
