/*
 * Gives components the current tab with its navigation state and load error, and falls back to
 * fixed empty values when there is no open tab to read from.
 */
import { NavigationState } from "../platform/engine/engine-messages.ts";
import type { BrowserTab, TabLoadError } from "../tabs/browser-tab.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { useSelected, useValue } from "../toolkit/use-value.ts";
import type { BrowserPageState } from "./browser-page-state.ts";

/**
 * Hooks can't be skipped, so they need something to subscribe to without a tab. Being shared
 * constants, these stay the same object between draws.
 */
const noState = new ValueNotifier(NavigationState.empty);
const noError = new ValueNotifier<TabLoadError | null>(null);

export interface CurrentPage {
  readonly tab: BrowserTab | null;
  readonly state: NavigationState;
  readonly showsNewTabPage: boolean;
}

/** The current tab and its state. The component is drawn again whenever any of that changes. */
export function useCurrentPage({ tabs }: BrowserPageState): CurrentPage {
  const tab = useSelected(tabs, () => tabs.current);
  // A closed tab may still be current for a moment; its own notifier is then no longer used.
  const state = useValue(tab && !tab.closed ? tab.state : noState);
  const showsNewTabPage = useSelected(tabs, () => tab !== null && tabs.isShowingNewTabPage(tab));
  return { tab, state, showsNewTabPage };
}

export function useLoadError(tab: BrowserTab | null): TabLoadError | null {
  return useValue(tab && !tab.closed ? tab.loadError : noError);
}
