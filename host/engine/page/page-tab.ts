import type { EngineEventSender } from "../../../src/platform/engine/engine-channels.ts";
import type { EngineEvents, TabEvents } from "../../../src/platform/engine/engine-events.ts";
import type { NavigationState } from "../../../src/platform/engine/engine-messages.ts";

/** What a page asks of the tab that shows it. */
export interface PageTab<Page = unknown> {
  readonly id: bigint;
  readonly closed: boolean;
  /** Settles when the app shows the tab, or when it has been closed. */
  untilShown(): Promise<void>;
  /** Tells the app of this tab. */
  readonly events: EngineEventSender<TabEvents>;
  /** Tells and asks the app where it wants to hear the tab's id. */
  readonly engineEvents: EngineEventSender<EngineEvents>;
  showState(state: NavigationState): void;
  /** Tells that an address isn't loaded; the page that is there stays. */
  refuse(url: string, errorName: string): void;
  /** Chromium shows the page, whether or not the app does. */
  pageAppeared(): void;
  /** The page has opened another one, by a link to that address. */
  openPopUp(page: Page, link: string): void;
}
