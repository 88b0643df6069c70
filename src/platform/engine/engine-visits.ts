import type { Messenger } from "../messenger.ts";
import { remoteService } from "../remote-service.ts";

/** What the page engine itself remembers of visited pages: it colours the links to them. */
export interface EngineVisits {
  forget(): Promise<void>;
}

export const ENGINE_VISITS = "engineVisits";

export function openEngineVisits(messenger: Messenger): EngineVisits {
  return remoteService<EngineVisits>(messenger, ENGINE_VISITS);
}
