import type { Protocol } from "devtools-protocol";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { isThisMachine } from "../headers/this-machine.ts";
import type { PageFrames } from "./page-frames.node.ts";
import type { PageNavigation } from "./page-navigation.node.ts";
import type { PageQuestions } from "./page-questions.ts";
import type { PageTab } from "./page-tab.ts";

/** Asks the person before a secure page sends a form without encryption. Until then the page stays as it is. */
export function askForInsecureForms(
  target: PageTarget,
  frames: PageFrames,
  navigation: PageNavigation,
  questions: PageQuestions,
  tab: Promise<PageTab>,
): void {
  const { heldRequests } = target.browser;
  /** The last address that has in it what was entered in a form. */
  let filledIn = "";
  target.onSession((session) => {
    session.on("Page.frameRequestedNavigation", ({ frameId, reason, url }) => {
      if (reason === "formSubmissionGet" && url.startsWith("http:")) filledIn = url.replace(/#.*/s, "");
      // A server can have Chromium send a form on to another address.
      else if (reason !== "formSubmissionPost" && frameId === target.id) heldRequests.end(frameId);
    });
  });

  const isInsecure = ({ method, url, headers }: Protocol.Network.Request): boolean => {
    if (method === "GET" && url !== filledIn) return false;
    // Chromium names the page's origin only to some addresses, and a new window has none yet.
    const origins = [headers.Origin, frames.top?.origin];
    return !origins.some((origin) => origin?.startsWith("http:")) && !isThisMachine(new URL(url).hostname);
  };

  const ask = async (url: string): Promise<boolean> => {
    const shownIn = await tab;
    const answer = await questions.ask(async () => {
      await shownIn.untilShown();
      return (await shownIn.engineEvents.onInsecureForm(shownIn.id, url)) ?? false;
    });
    return answer ?? false;
  };

  const gone = new Promise<boolean>((resolve) => target.session.onEnd(() => resolve(false)));
  let asked = { url: "", answer: gone };
  const judge = async (request: Protocol.Network.Request) => {
    if (!isInsecure(request)) return true;
    const { url } = request;
    // A second press on the button sends the form again before the question is there.
    const question = url === asked.url ? asked : { url, answer: Promise.race([ask(url), gone]) };
    asked = question;
    const isAllowed = await question.answer;
    if (asked === question) asked = { url: "", answer: gone };
    // The window was opened for the form alone.
    if (!isAllowed && !target.isOwn && navigation.isEmpty) void target.close();
    return isAllowed;
  };
  target.session.onEnd(heldRequests.judge(target.id, judge));
}
