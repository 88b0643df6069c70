import { setTimeout as sleep } from "node:timers/promises";
import { endSilence, isHung, silence } from "../chromium/endless-scripts.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";

/** A page whose script has run this long without a pause counts as hung. */
export const HUNG_MS = 1500;
/** After an endless script was ended, messages from workers and servers may begin the next one within this time. */
const PAUSE_MS = 100;
const AGAIN_MS = 400;
const CRASH_MS = 2000;

/**
 * Ends scripts that never end by themselves: a page that runs one can't even make room for the next one.
 *
 * Chromium passes nothing on to a page that is about to leave, so this has to be done before.
 */
export class HungPage {
  readonly #target: PageTarget;
  #isEnding = false;

  constructor(target: PageTarget) {
    this.#target = target;
  }

  /** Whether the page's process is being ended on purpose: then nothing was lost, and the crash isn't reported. */
  get isEnding(): boolean {
    return this.#isEnding;
  }

  async free(): Promise<void> {
    const { session } = this.#target;
    if (!(await isHung(session, HUNG_MS))) return;
    silence(session);
    await endSilence(session, AGAIN_MS);
    await sleep(PAUSE_MS);
    if (await isHung(session, AGAIN_MS)) await this.#endProcess();
  }

  /**
   * Sends the page elsewhere. It may ask its person first, but not answer with scripts that never end: each try would only
   * begin them anew.
   */
  async send(go: () => Promise<void>): Promise<void> {
    const { session, id: mainFrame } = this.#target;
    const answered = Promise.withResolvers<void>();
    let hasAnswered = false;
    const answer = () => {
      hasAnswered = true;
      answered.resolve();
    };
    const releases = [
      session.on("Page.javascriptDialogOpening", answer),
      session.on("Network.requestWillBeSent", ({ frameId, type }) => {
        if (frameId === mainFrame && type === "Document") answer();
      }),
      // Not every document is asked for, and some steps lead to another place in the same one.
      session.on("Page.frameNavigated", ({ frame }) => frame.id === mainFrame && answer()),
      session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
        if (frameId === mainFrame && /sameDocument/i.test(navigationType)) answer();
      }),
    ];
    const watch = async () => {
      if ((await isHung(session, HUNG_MS)) && !hasAnswered) {
        silence(session);
        await Promise.race([answered.promise, sleep(CRASH_MS)]);
        session.post("Emulation.setScriptExecutionDisabled", { value: false });
      }
      for (const release of releases) release();
    };
    try {
      await go();
    } finally {
      void watch();
    }
  }

  async #endProcess(): Promise<void> {
    const { session } = this.#target;
    this.#isEnding = true;
    const crashed = Promise.withResolvers<void>();
    const stopListening = session.on("Inspector.targetCrashed", () => crashed.resolve());
    // This is never answered.
    session.send("Page.crash").catch(() => {});
    await Promise.race([crashed.promise, sleep(CRASH_MS)]);
    stopListening();
    this.#isEnding = false;
  }
}
