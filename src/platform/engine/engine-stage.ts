import type { Messenger } from "../messenger.ts";
import { remoteService } from "../remote-service.ts";

/** Where web pages are seen and heard, unless the app itself takes the stage. */
export interface EngineStage {
  /**
   * Hides all pages and pauses whatever they play, as happens on a phone when another app comes to the front. With
   * `false` they can be seen again; what was paused stays so.
   */
  cover(isCovered: boolean): Promise<void>;
  /**
   * Has the page of a tab stand still, unseen and silent, until `resume`. False when something of it would go on, such as
   * a call.
   */
  rest(tabId: bigint): Promise<boolean>;
  resume(tabId: bigint): Promise<void>;
}

export const ENGINE_STAGE = "engineStage";

export function openEngineStage(messenger: Messenger): EngineStage {
  return remoteService<EngineStage>(messenger, ENGINE_STAGE);
}
