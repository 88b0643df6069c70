import { randomUUID } from "node:crypto";
import { toldScreen } from "../../../src/platform/engine/told-screen.injected.ts";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import { addScript, pageScript } from "../page/page-script.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { disguiseScreen } from "./disguise-screen.injected.ts";
import { disguiseSound } from "./disguise-sound.injected.ts";
import { disguiseText } from "./disguise-text.injected.ts";
import type { EngineIdentity } from "./engine-identity.node.ts";
import { noDisguise } from "./identity-document.ts";
import type { PageIdentity } from "./page-identity.node.ts";
import { passReads } from "./pass-reads.injected.ts";
import { siteOf } from "./site-of.injected.ts";
import { openStandIns } from "./stand-ins.injected.ts";
import { type DisguiseSettings, type WorkerFacts, wearDisguise } from "./wear-disguise.injected.ts";

/**
 * The name of the events by which the script in the page and the engine's agent beside it call each other. A page that
 * knew it could see through the disguise.
 */
const SIGNAL = `identity-${randomUUID()}`;
/** The same for documents in which the page's own scripts have run before: they may have learned this name. */
const LATE_SIGNAL = `identity-${randomUUID()}`;
/** See `openStandIns`. */
const SHARE = `identity-${randomUUID()}`;
/** The global function by which workers report reads; it is gone before their own scripts begin. */
const REPORT = `identity-${randomUUID()}`;

/**
 * Has scripts disguise all documents and workers of a page, and report what these read. Documents know by themselves
 * which site their tab shows; workers are told.
 *
 * The returned function brings what is `shown` now to those that are open already.
 */
export function disguisePage(page: TabPage, identity: EngineIdentity, shown: PageIdentity): () => void {
  const { target, frames, settings } = page;
  /** Ends the script that disguises the documents to come, in each session of the page. */
  const scripts = new Map<CdpSession, () => void>();
  /** Each worker's function that changes its disguise, by the id that Chromium has for it. */
  const workers = new Map<CdpSession, Promise<string | null>>();
  let endChange = () => {};

  const addRead = (surface: string) => identity.addRead(surface, shown.origin, target.incognito);
  frames.addAgent("reads", passReads, addRead, SIGNAL, LATE_SIGNAL);

  function disguise(session: CdpSession, isNew: boolean): void {
    const endOld = scripts.get(session);
    const { script } = shown.look;
    if (!endOld && script.disguise === noDisguise && !script.watched) return;
    const add = (signal: string, runImmediately: boolean) =>
      addScript(session, { source: scriptOf(signal, script, null), runImmediately });
    scripts.set(session, add(SIGNAL, isNew && !endOld));
    if (endOld) endOld();
    else if (!isNew) add(LATE_SIGNAL, true)();
  }

  target.onSession((session) => {
    disguise(session, true);
    session.onEnd(() => scripts.delete(session));
  });
  target.onWorker((worker) => {
    const { userAgent } = settings;
    worker.send("Emulation.setUserAgentOverride", userAgent).catch(() => {});
    worker.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === REPORT) addRead(payload);
    });
    worker.send("Runtime.addBinding", { name: REPORT }).catch(() => {});
    const facts = { origin: shown.origin, platform: userAgent.platform!, report: REPORT };
    const change = worker
      .send("Runtime.evaluate", { expression: scriptOf(SIGNAL, shown.look.script, facts) })
      .then(({ result }) => result.objectId ?? null)
      .catch(() => null);
    // Not by the script: that doesn't run in a shared worker that another tab has disguised before.
    worker.send("Runtime.evaluate", { expression: `delete globalThis["${REPORT}"]` }).catch(() => {});
    workers.set(worker, change);
    worker.onEnd(() => workers.delete(worker));
  });

  return () => {
    for (const session of target.sessions) disguise(session, shown.isUntouched);
    const value = JSON.stringify(shown.look.script);
    if (scripts.size > 0) {
      endChange();
      endChange = frames.runEverywhere(`reads.change(${JSON.stringify(value)})`);
    }
    const call = { functionDeclaration: "function (news) { this(news); }", arguments: [{ value }] };
    for (const [worker, change] of workers) {
      worker.send("Emulation.setUserAgentOverride", settings.userAgent).catch(() => {});
      change
        .then((id) => (id ? worker.send("Runtime.callFunctionOn", { objectId: id, ...call }) : null))
        .catch(() => {});
    }
  };
}

const parts = { siteOf, openStandIns, toldScreen, disguiseText, disguiseSound, disguiseScreen };

function scriptOf(signal: string, settings: DisguiseSettings, worker: WorkerFacts | null): string {
  return pageScript(signal, wearDisguise, settings, worker, signal === SIGNAL && !worker ? SHARE : null, parts);
}
