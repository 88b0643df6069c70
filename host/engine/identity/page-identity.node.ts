import { randomUUID } from "node:crypto";
import { toldScreen } from "../../../src/platform/engine/told-screen.injected.ts";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import { isHung } from "../chromium/endless-scripts.node.ts";
import { pageScript } from "../page/page-script.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { disguiseScreen } from "./disguise-screen.injected.ts";
import { disguiseSound } from "./disguise-sound.injected.ts";
import { disguiseText } from "./disguise-text.injected.ts";
import type { EngineIdentity } from "./engine-identity.node.ts";
import { passReads } from "./pass-reads.injected.ts";
import { renewForProcess, setForProcess } from "./process-settings.node.ts";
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

/** A page that is busy for longer doesn't hold up the next one. */
const CONFIRM_MS = 500;

/** What a page is shown of the engine's identity. */
export interface PageIdentity {
  /** The origin of the document that is there. */
  readonly origin: string;
  /** Whether it sees the real device. */
  readonly isAllowed: boolean;
}

/** Shows the engine's identity to all documents and workers of a page, those that are open already included. */
export function applyIdentity(page: TabPage, identity: EngineIdentity, opener: PageIdentity | null): PageIdentity {
  const { target } = page;
  const { incognito } = target;
  /** The script that disguises the documents to come, in each session of the page. */
  const scripts = new Map<CdpSession, Promise<{ identifier: string } | null>>();
  /** Each worker's function that changes its disguise, by the id that Chromium has for it. */
  const workers = new Map<CdpSession, Promise<string | null>>();
  let endChange = () => {};
  /**
   * The origin of the document that is there, and the address that is being loaded: its requests must tell the same
   * device that the next document will read.
   */
  const firstOrigin = opener?.origin ?? "";
  let origin = firstOrigin;
  let destination = origin;
  let look = identity.look(incognito);
  /** A page that waits for its first address has run no scripts of its own. */
  let isUntouched = page.opener === null;

  const addRead = (surface: string) => identity.addRead(surface, origin, incognito);
  page.frames.addAgent("reads", passReads, addRead, SIGNAL, LATE_SIGNAL);

  function applyToProcess(session: CdpSession): void {
    const { timezone, languages } = look.at(destination);
    // Several pages may share a process. Where others are shown another zone, the person's own has to be named, too.
    const isNamed = target.browser.isElsewhere || look.identity?.timezone;
    const ownZone = isNamed ? Intl.DateTimeFormat().resolvedOptions().timeZone : "";
    setForProcess(session, { timezoneId: timezone ?? ownZone, locale: languages[0] ?? "" });
  }

  /** Has Chromium itself tell pages and servers what belongs to this address. */
  function showAt(address: string): void {
    destination = address;
    page.settings.setDevice(look.at(address));
    for (const session of target.sessions) applyToProcess(session);
  }

  const expect = (url: string) => {
    // The page stays where it is when the address is none.
    if (siteOf(url) !== "" && URL.canParse(url)) showAt(url);
  };
  page.navigation.beforeLoad = async (url) => {
    expect(url);
    // The next document may begin in another process, and Chromium takes along only what this one has confirmed. While
    // another load waits for its server, no process answers.
    if (!page.navigation.isWaiting) await isHung(target.session, CONFIRM_MS);
  };
  /** A page that leaves is still there, and may stay: it must not learn the real device by beginning to go. */
  const expectFromPage = (url: string) => {
    if (!look.isAllowed(url)) expect(url);
  };
  target.session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
    if (frameId !== target.id || /sameDocument$/i.test(navigationType)) return;
    isUntouched = false;
    expectFromPage(url);
  });
  // A server may redirect the page to another site.
  target.session.on("Network.requestWillBeSent", ({ frameId, type, request, redirectResponse }) => {
    if (redirectResponse && type === "Document" && frameId === target.id) expectFromPage(request.url);
  });
  target.session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== target.id) return;
    // An empty document belongs to the one that has opened it.
    const isEmpty = siteOf(frame.securityOrigin) === "" && frame.url === "about:blank";
    if (!isEmpty) origin = frame.securityOrigin;
    else if (opener) origin = firstOrigin;
    if (frame.url !== "about:blank") isUntouched = false;
    showAt(origin);
    renewForProcess(target.session);
  });
  // The load may have been stopped, or have become a download: then the page is where it was.
  target.session.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId === target.id) showAt(origin);
  });

  function disguise(session: CdpSession, isNew: boolean): void {
    const old = scripts.get(session);
    if (!old && !look.identity && !look.script.watched) return;
    const add = (signal: string, runImmediately: boolean) => {
      const source = scriptOf(signal, look.script, null);
      return session.send("Page.addScriptToEvaluateOnNewDocument", { source, runImmediately }).catch(() => null);
    };
    const remove = async (adding: Promise<{ identifier: string } | null>) => {
      const script = await adding;
      if (script) session.send("Page.removeScriptToEvaluateOnNewDocument", script).catch(() => {});
    };
    scripts.set(session, add(SIGNAL, isNew && !old));
    if (old) void remove(old);
    else if (!isNew) void remove(add(LATE_SIGNAL, true));
  }

  target.onSession((session) => {
    applyToProcess(session);
    disguise(session, true);
    session.onEnd(() => scripts.delete(session));
  });
  target.onWorker((worker) => {
    const { userAgent } = page.settings;
    worker.send("Emulation.setUserAgentOverride", userAgent).catch(() => {});
    worker.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === REPORT) addRead(payload);
    });
    worker.send("Runtime.addBinding", { name: REPORT }).catch(() => {});
    const facts = { origin, platform: userAgent.platform!, report: REPORT };
    const change = worker
      .send("Runtime.evaluate", { expression: scriptOf(SIGNAL, look.script, facts) })
      .then(({ result }) => result.objectId ?? null)
      .catch(() => null);
    // Not by the script: that doesn't run in a shared worker that another tab has disguised before.
    worker.send("Runtime.evaluate", { expression: `delete globalThis["${REPORT}"]` }).catch(() => {});
    workers.set(worker, change);
    worker.onEnd(() => workers.delete(worker));
  });

  function update(): void {
    // A page that is left would learn that the next identity is the same person.
    if (page.isLeft) return;
    look = identity.look(incognito);
    showAt(destination);
    for (const session of target.sessions) disguise(session, isUntouched);
    const value = JSON.stringify(look.script);
    if (scripts.size > 0) {
      endChange();
      endChange = page.frames.runEverywhere(`reads.change(${JSON.stringify(value)})`);
    }
    for (const [worker, change] of workers) {
      worker.send("Emulation.setUserAgentOverride", page.settings.userAgent).catch(() => {});
      void change.then((objectId) => {
        if (!objectId) return;
        const functionDeclaration = "function (news) { this(news); }";
        worker
          .send("Runtime.callFunctionOn", { objectId, functionDeclaration, arguments: [{ value }] })
          .catch(() => {});
      });
    }
  }
  update();
  target.session.onEnd(identity.onChange(update));

  return {
    get origin() {
      return origin;
    },
    get isAllowed() {
      return look.isAllowed(origin);
    },
  };
}

const parts = { siteOf, openStandIns, toldScreen, disguiseText, disguiseSound, disguiseScreen };

function scriptOf(signal: string, settings: DisguiseSettings, worker: WorkerFacts | null): string {
  return pageScript(signal, wearDisguise, settings, worker, signal === SIGNAL && !worker ? SHARE : null, parts);
}
