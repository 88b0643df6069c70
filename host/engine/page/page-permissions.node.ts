import { randomUUID } from "node:crypto";
import type { WebPermission } from "../../../src/platform/engine/engine-messages.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { holdCalls } from "./hold-calls.injected.ts";
import type { PageFrame, PageFrames } from "./page-frames.node.ts";
import type { PageQuestions } from "./page-questions.ts";
import { pageScript } from "./page-script.ts";
import type { PageTab } from "./page-tab.ts";
import { passQuestions } from "./pass-questions.injected.ts";

/** The name of the events by which the page's and the agents' world of a document call each other. */
const SIGNAL = `permission-${randomUUID()}`;

/** The permissions that the app has a question for, by Chromium's names. No others are asked for or given. */
const permissions: ReadonlyMap<string, WebPermission> = new Map([
  ["camera", "camera"],
  ["microphone", "microphone"],
  ["camera microphone", "cameraAndMicrophone"],
]);

/**
 * Asks the app before a page uses the camera or the microphone. Nobody can tell pages where the device is, so they are
 * refused that without a question.
 *
 * Chromium refuses at once whatever wasn't allowed before. So a page's call is held until the app has answered, and
 * then made as it was: it succeeds or fails as in any browser.
 */
export function askForPermissions(
  target: PageTarget,
  frames: PageFrames,
  questions: PageQuestions,
  tab: Promise<PageTab>,
): void {
  target.refuse("geolocation");
  target.onSession((session) => {
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: pageScript(SIGNAL, holdCalls) });
  });

  const ask = async (names: string, frame: PageFrame): Promise<void> => {
    const permission = permissions.get(names);
    if (!permission) return;
    const shownIn = await tab;
    // The page itself decides which of its frames may ask, and answers for them.
    let origin = "";
    const isGranted = await questions.ask(async () => {
      await shownIn.untilShown();
      // The frame may have gone meanwhile.
      if (frames.get(frame.id) !== frame) return false;
      origin = frames.top?.origin ?? frame.origin;
      return (await shownIn.engineEvents.onPermissionRequest(shownIn.id, origin, permission)) ?? false;
    });
    if (!isGranted) return;
    for (const name of names.split(" ")) {
      for (const embeddedOrigin of new Set([origin, frame.origin])) await target.allow(name, origin, embeddedOrigin);
    }
  };
  const answer = async (text: string, frame: PageFrame) => {
    const [, id, names] = /^(\d+) (.*)$/.exec(text) ?? [];
    if (!id || !names) return;
    await ask(names, frame).catch(() => {});
    await frames.ask(frame, `permissions.answer("${id}")`);
  };
  frames.addAgent("permissions", passQuestions, answer, SIGNAL);
}
