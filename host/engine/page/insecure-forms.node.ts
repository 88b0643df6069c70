import { holdInsecureForms } from "./hold-insecure-forms.injected.ts";
import type { PageFrame, PageFrames } from "./page-frames.node.ts";
import type { PageQuestions } from "./page-questions.ts";
import type { PageTab } from "./page-tab.ts";

/**
 * Asks the person before a secure page sends a form without encryption. Until then the form stays as it is.
 *
 * Chromium would ask on a page of its own, in the place of the form.
 */
export function askForInsecureForms(frames: PageFrames, questions: PageQuestions, tab: Promise<PageTab>): void {
  let isAsking = false;
  const ask = async (url: string, frame: PageFrame): Promise<void> => {
    const shownIn = await tab;
    const isWanted = await questions.ask(async () => {
      await shownIn.untilShown();
      // The page may have gone meanwhile.
      if (frames.get(frame.id) !== frame) return false;
      return (await shownIn.engineEvents.onInsecureForm(shownIn.id, frame.origin, url)) ?? false;
    });
    if (isWanted) await frames.ask(frame, `insecureForms.send(${JSON.stringify(url)})`);
  };
  frames.addAgent("insecureForms", holdInsecureForms, async (url, frame) => {
    // A second press on the button, before the question is there, would send the form twice.
    if (isAsking) return;
    isAsking = true;
    await ask(url, frame).catch(() => {});
    isAsking = false;
  });
}
