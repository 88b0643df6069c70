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
   * Moves the ordinary tabs to a storage: they load their pages again there. It is "" until then. A made-up device that
   * has it for itself alone can seem to be in a region.
   */
  use(storage: string, region?: RegionSpec | null): Promise<void>;
  /** Whether it has ever been in use, and isn't removed. */
  has(storage: string): Promise<boolean>;
  /** Deletes what is stored there, once nobody uses it and its last download has ended. */
  remove(storage: string): Promise<void>;
}

export const ENGINE_STORAGES = "engineStorages";

export function openEngineStorages(messenger: Messenger): EngineStorages {
  return remoteService<EngineStorages>(messenger, ENGINE_STORAGES);
}
