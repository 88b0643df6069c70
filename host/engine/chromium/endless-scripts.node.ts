import type { Protocol } from "devtools-protocol";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { CdpSession } from "./cdp-connection.node.ts";

/** Whether a page's process doesn't answer within this time, because a script keeps it busy. */
export async function isHung(session: CdpSession, patienceMs: number): Promise<boolean> {
  const answer = Promise.allSettled([session.send("Runtime.evaluate", { expression: "0" })]);
  // Another page may hold up what goes to this one and back, and this one must not be ended for that. So the time begins
  // when it has been reached: it refuses this at once, also while a script runs.
  const refusal = session.send("Debugger.getScriptSource", { scriptId: "0" });
  if (!(await settlesWithin(refusal, patienceMs))) {
    // Only a script that waits for a dialog or a server refuses nothing. Else the refusal comes before Chromium's second
    // answer.
    for (let turn = 0; turn < 2; turn++) await session.send("Browser.getVersion").catch(() => {});
  }
  return !(await settlesWithin(answer, patienceMs));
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
