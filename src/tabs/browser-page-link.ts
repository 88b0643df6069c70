import type { ReactNode } from "react";
import type { Glyph } from "../kit/glyphs.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserTab } from "./browser-tab.ts";
import type { TabManager } from "./tab-manager.ts";

/** What the browser page offers to the subsystems that take part in it. */
export interface BrowserPageLink {
  readonly tabs: TabManager;
  /** The context of the browser page, for opening sheets, dialogs and screens. It may have gone after an `await`. */
  readonly context: UiContext;
  /** What the person does besides looking at the web page, such as typing an address; null for nothing. */
  readonly task: unknown;
  /** The name of the page in reports. */
  readonly pageSource: "new_tab" | "web";
  /** Opens an address that didn't come from the address bar. With `reuse`, an open internal page changes to it. */
  openPageUrl(url: string, reuse?: boolean): Promise<void>;
  /** Opens a section of the app by its id; behind a slash it may name a part of the section. */
  openInternalRoute(target: string, details?: Partial<SectionRequest>): Promise<void>;
  /** Opens what was typed or chosen for a tab: a page of the app, an address or a search. */
  submitAddress(tab: BrowserTab | null, text: string, options?: { reportTask?: boolean }): Promise<void>;
  /** Asks the person to sign in unless they have; answers whether they are signed in then. */
  ensureSignedIn(): Promise<boolean>;
}

/**
 * A subsystem's part in the browser page: it runs when the page is first shown, before its tabs are restored, and
 * what it returns runs when the page goes.
 */
export type PageCompanion = (page: BrowserPageLink) => () => void;

/** Something that a subsystem shows in the address bar about the web page of a tab. */
export interface PageBarItem {
  /** In the address field before the address, or in the bar behind the field. */
  readonly place: "field" | "bar";
  /** It may show nothing. */
  readonly component: (at: { readonly page: BrowserPageLink; readonly tab: BrowserTab }) => ReactNode;
}

/** What an internal address asks of a section: "page:activity/welfare" names a part of it. */
export interface SectionRequest {
  readonly part: string;
  /** Text to begin with, a search for example. */
  readonly query: string;
  /** Whether opening the section counts as a member's task: false when the caller has recorded that already. */
  readonly report: boolean;
}

/**
 * A section of the app: the menu, the address bar and the new-tab page open it by its id.
 *
 * Whether the brand has it switched on is decided in `src/addresses/`, which also judges typed addresses.
 */
export interface AppSection {
  readonly id: string;
  readonly icon: Glyph;
  name(context: UiContext): string;
  /** Whether the menu offers it, in the order in which the app lists its sections. */
  isInMenu?(): boolean;
  /** Shows the section. May answer an address that the person has chosen there, which the current tab then opens. */
  open(page: BrowserPageLink, request: SectionRequest): Promise<string | undefined>;
}
