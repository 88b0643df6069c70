import { randomUUID } from "node:crypto";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import { pageScript } from "../page/page-script.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import type { EngineIdentity } from "./engine-identity.node.ts";
import { noDisguise } from "./identity-document.ts";
import { wearDisguise } from "./wear-disguise.ts";

/** How the script in the page and the engine's agent beside it call each other: who knows it could see through. */
const SIGNAL = `identity-${randomUUID()}`;
/** The same for documents in which the page's own scripts have run before, and may have learned it. */
const LATE_SIGNAL = `identity-${randomUUID()}`;

/** Shows the engine's identity to all documents and workers of a page, those that are open already included. */
export function applyIdentity(page: TabPage, identity: EngineIdentity): void {
  const dressed = new Set<CdpSession>();
  const timezones = new Map<CdpSession, string>();
  /** Each worker's function that changes its costume, by the id that Chromium has for it. */
  const workers = new Map<CdpSession, Promise<string | null>>();
  let endCostume = () => {};

  page.frames.addAgent(
    "reads",
    passReads,
    (surface) => {
      const { top } = page.frames;
      if (top && !page.target.incognito) identity.addRead(surface, top.origin);
    },
    SIGNAL,
    LATE_SIGNAL,
  );

  const costume = () => ({
    disguise: identity.current?.disguise ?? noDisguise,
    watched: identity.isWatched && !page.target.incognito,
  });
  const isNeeded = () => identity.current !== null || costume().watched;

  function applyTimezone(session: CdpSession): void {
    const timezoneId = identity.current?.timezone ?? "";
    if (timezoneId === (timezones.get(session) ?? "")) return;
    timezones.set(session, timezoneId);
    // Frames that share a process share the clock too, and only the first may set it.
    session.send("Emulation.setTimezoneOverride", { timezoneId }).catch(() => {});
  }

  /** Once for each session: later changes come through the agents. */
  async function dress(session: CdpSession, isNew: boolean): Promise<void> {
    if (dressed.has(session) || !isNeeded()) return;
    dressed.add(session);
    const add = (signal: string, runImmediately: boolean) => {
      const source = pageScript(signal, wearDisguise, costume());
      return session.send("Page.addScriptToEvaluateOnNewDocument", { source, runImmediately }).catch(() => null);
    };
    void add(SIGNAL, isNew);
    const late = isNew ? null : await add(LATE_SIGNAL, true);
    if (late) session.send("Page.removeScriptToEvaluateOnNewDocument", late).catch(() => {});
  }

  page.target.onSession((session) => {
    applyTimezone(session);
    void dress(session, true);
    session.onEnd(() => {
      dressed.delete(session);
      timezones.delete(session);
    });
  });
  page.target.onWorker((worker) => {
    if (!isNeeded()) return;
    const wearing = worker
      .send("Runtime.evaluate", { expression: pageScript(SIGNAL, wearDisguise, costume()) })
      .then(({ result }) => result.objectId ?? null)
      .catch(() => null);
    workers.set(worker, wearing);
    worker.onEnd(() => workers.delete(worker));
  });

  function update(): void {
    page.settings.setIdentity(identity.current, identity.languages);
    for (const session of page.target.sessions) {
      applyTimezone(session);
      void dress(session, false);
    }
    if (dressed.size === 0) return;
    const value = JSON.stringify(costume());
    endCostume();
    endCostume = page.frames.runEverywhere(`reads.change(${JSON.stringify(value)})`);
    for (const [worker, wearing] of workers) {
      void wearing.then((objectId) => {
        if (!objectId) return;
        const functionDeclaration = "function (news) { this(news); }";
        worker
          .send("Runtime.callFunctionOn", { objectId, functionDeclaration, arguments: [{ value }] })
          .catch(() => {});
      });
    }
  }
  update();
  page.target.session.onEnd(identity.onChange(update));
}

/** Runs beside the page. */
function passReads(tell: (text: string) => void, ...signals: string[]) {
  for (const signal of signals) addEventListener(signal, (event) => tell(String((event as CustomEvent).detail)));
  return {
    change(detail: string) {
      for (const signal of signals) dispatchEvent(new CustomEvent(`${signal}-back`, { detail }));
    },
  };
}
