import { randomUUID } from "node:crypto";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import type { EngineIdentity } from "./engine-identity.node.ts";
import { noDisguise } from "./identity-document.ts";
import { wearDisguise } from "./wear-disguise.ts";

/** How the script in the page and the engine's agent beside it call each other; no page can guess it. */
const SIGNAL = `identity-${randomUUID()}`;

/** Shows the engine's identity to all documents and workers of a page, those that are open already included. */
export function applyIdentity(page: TabPage, identity: EngineIdentity): void {
  const scripts = new Map<CdpSession, Promise<string | null>>();
  const timezones = new Map<CdpSession, string>();

  page.frames.addAgent(
    "reads",
    passReads,
    (surface) => {
      const top = page.frames.get(page.target.id);
      if (top && !page.target.incognito) identity.addRead(surface, top.origin);
    },
    SIGNAL,
  );

  const costume = () => ({
    disguise: identity.current?.disguise ?? noDisguise,
    watched: identity.isWatched && !page.target.incognito,
  });
  const script = () => `(${wearDisguise})(${JSON.stringify(SIGNAL)}, ${JSON.stringify(costume())})`;
  const isNeeded = () => identity.current !== null || costume().watched;

  function applyTimezone(session: CdpSession): void {
    const timezoneId = identity.current?.timezone ?? "";
    if (timezoneId === (timezones.get(session) ?? "")) return;
    timezones.set(session, timezoneId);
    // Frames that share a process share the clock too, and only the first may set it.
    session.send("Emulation.setTimezoneOverride", { timezoneId }).catch(() => {});
  }

  async function applyScript(session: CdpSession): Promise<void> {
    const previous = scripts.get(session);
    if (!previous && !isNeeded()) return;
    // Also where nothing is hidden any more: documents that wear a disguise have to take it off.
    const adding = session
      .send("Page.addScriptToEvaluateOnNewDocument", { source: script(), runImmediately: true })
      .then(
        ({ identifier }) => identifier,
        () => null,
      );
    scripts.set(session, adding);
    const identifier = await previous;
    if (identifier) session.send("Page.removeScriptToEvaluateOnNewDocument", { identifier }).catch(() => {});
  }

  page.target.onSession((session) => {
    applyTimezone(session);
    void applyScript(session);
    session.onEnd(() => {
      scripts.delete(session);
      timezones.delete(session);
    });
  });

  const workers = new Set<CdpSession>();
  const dress = (worker: CdpSession) => worker.send("Runtime.evaluate", { expression: script() }).catch(() => {});
  page.target.onWorker((worker) => {
    if (!isNeeded()) return;
    workers.add(worker);
    worker.onEnd(() => workers.delete(worker));
    void dress(worker);
  });
  function update(): void {
    page.settings.setIdentity(identity.current, identity.languages);
    for (const session of page.target.sessions) {
      applyTimezone(session);
      void applyScript(session);
    }
    for (const worker of workers) void dress(worker);
  }
  update();
  page.target.session.onEnd(identity.onChange(update));
}

/** Runs beside the page. */
function passReads(tell: (text: string) => void, signal: string): void {
  addEventListener(`${signal}-read`, (event) => tell(String((event as CustomEvent).detail)));
}
