import type { PageNavigation } from "./page-navigation.node.ts";
import type { PageQuestions } from "./page-questions.ts";
import type { PageTab } from "./page-tab.ts";

/** Asks the person before a secure page sends a form without encryption. */
export function askForInsecureForms(navigation: PageNavigation, questions: PageQuestions, tab: Promise<PageTab>): void {
  navigation.maySend = async (url) => {
    const shownIn = await tab;
    const ask = async () => {
      await shownIn.untilShown();
      return (await shownIn.engineEvents.onInsecureForm(shownIn.id, url)) ?? false;
    };
    return (await questions.ask(ask)) ?? false;
  };
}
