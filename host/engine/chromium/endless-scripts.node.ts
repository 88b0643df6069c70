import type { Protocol } from "devtools-protocol";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { CdpSession } from "./cdp-connection.node.ts";

/** Chromium itself answers much sooner, unless it is busy. */
const CHROMIUM_MS = 200;

/** Whether a page's process doesn't answer within this time, because a script keeps it busy. */
export async function isHung(session: CdpSession, patienceMs: number): Promise<boolean> {
  const answer = session.send("Runtime.evaluate", { expression: "0" });
  if (await settlesWithin(answer, patienceMs)) return false;
  const askChromium = () => session.send("Browser.getVersion").catch(() => {});
  const version = askChromium();
  if (!(await settlesWithin(version, CHROMIUM_MS))) {
    // Answers come through Chromium, which another page may hold up. This one must not be ended for that: only now it has
    // been asked, and what it answers in time comes before Chromium's next answer.
    await version;
    if (await settlesWithin(answer, patienceMs)) return false;
    await askChromium();
  }
  return !(await settlesWithin(answer, CHROMIUM_MS));
}

/**
 * Ends the script that runs and lets no other of the page begin.
 *
 * The process itself stays: other tabs of the site may share it, with what a person has typed there.
 */
export function silence(session: CdpSession): void {
  session.send("Emulation.setScriptExecutionDisabled", { value: true }).catch(() => {});
  session.send("Runtime.terminateExecution").catch(() => {});
  // A script that waits for an answer ends only when it has one.
  session.send("Page.handleJavaScriptDialog", { accept: false }).catch(() => {});
}

/** Lets scripts run again in a page that was silenced, except those for which the page had set a timer. */
export async function endSilence(session: CdpSession, patienceMs: number): Promise<void> {
  await settlesWithin(dropTimers(session), patienceMs);
  session.post("Emulation.setScriptExecutionDisabled", { value: false });
}

async function dropTimers(session: CdpSession): Promise<void> {
  const framesOf = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): string[] => [
    frame.id,
    ...childFrames.flatMap(framesOf),
  ];
  const { frameTree } = await session.send("Page.getFrameTree");
  const dropped = framesOf(frameTree).map(async (frameId) => {
    // The page may have replaced the functions in its own world.
    const { executionContextId: contextId } = await session.send("Page.createIsolatedWorld", { frameId });
    const expression = "for (let id = setTimeout(() => {}); id > 0; id--) clearTimeout(id)";
    await session.send("Runtime.evaluate", { expression, contextId });
  });
  await Promise.allSettled(dropped);
}

/** Whether the work ends in time, be it with a failure. */
function settlesWithin(work: Promise<unknown>, patienceMs: number): Promise<boolean> {
  const settled = work.then(
    () => true,
    () => true,
  );
  return within(systemClock, patienceMs, settled, () => false);
}
