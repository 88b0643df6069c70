/*
 * Ties a `PagePromptCoordinator` to the life of the browser page. The effect joins the page's
 * services with its tabs and gives the coordinator a `PromptDialogs`, which passes each question
 * to the app's dialogs with the page's context. The same screen offers to delete incognito
 * downloads when the last incognito tab closes.
 */
import { useEffect } from "react";
import { offerIncognitoDownloadsDeletion } from "../downloads/incognito-downloads.ts";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import { showConfirmDialog, showMessageDialog } from "../kit/overlays/dialogs.tsx";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import { promptForText } from "../kit/overlays/prompts.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import { PagePromptCoordinator } from "./page-prompt-coordinator.ts";

/** Lets web pages ask their questions for as long as the browser page is there. */
export function usePagePrompts(page: BrowserPageState): void {
  useEffect(() => {
    const { tabs } = page;
    // `currentTab` is a function so that each request sees the tab in front at that moment, not
    // the one at mounting.
    const services = { ...page.services, currentTab: () => tabs.current, followTabs: tabs.subscribe };
    const screen = new PromptDialogs(page);
    const prompts = new PagePromptCoordinator(services, screen);
    const endOffers = tabs.onLastIncognitoClosed.install(() =>
      logFailure(offerIncognitoDownloadsDeletion(screen), "incognito downloads: "),
    );
    // Disposing clears the engine's handlers whoever set them, so it must come before the next
    // coordinator is made; React runs this cleanup first.
    return () => {
      endOffers();
      prompts.dispose();
    };
  }, [page]);
}

/** Asks with the app's own dialogs, over whatever is shown. */
class PromptDialogs implements PromptScreen {
  readonly #page: BrowserPageState;

  constructor(page: BrowserPageState) {
    this.#page = page;
  }

  get context() {
    return this.#page.context;
  }

  showMessage(message: string, title: string) {
    return showMessageDialog(this.context, message, title);
  }

  confirm(message: string, labels?: Parameters<PromptScreen["confirm"]>[1]) {
    return showConfirmDialog(this.context, message, labels);
  }

  /**
   * The bare name inside is the imported function, so this doesn't call itself.
   */
  promptForText(label: string, title: string, initialText: string) {
    return promptForText(this.context, label, title, { initialText, suggested: true });
  }

  choose<T>(options: readonly (readonly [value: T, label: string])[], current: T, title: string) {
    return showChoiceSheet(this.context, options, current, title);
  }

  showToast(text: string, tone: "normal" | "error") {
    showToast(this.context, text, { tone });
  }
}
