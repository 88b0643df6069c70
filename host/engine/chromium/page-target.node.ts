import type { Browser } from "./browser.node.ts";
import type { CdpEvent, CdpSession } from "./cdp-connection.node.ts";
import { isHung, silence } from "./endless-scripts.node.ts";

const workerKinds = ["worker", "shared_worker", "service_worker"] as const;
export type WorkerKind = (typeof workerKinds)[number];

/**
 * How long a closed page may go on with its script. Then the script is ended, for the sake of other pages in the same
 * process.
 */
const CLOSE_MS = 500;

/**
 * A living page of Chromium, from before its first script until it has gone.
 *
 * Frames of other sites run in processes of their own, and each such process has a session of its own beside the
 * page's: whatever concerns every document is set up with `onSession`.
 */
export class PageTarget {
  readonly id: string;
  /** The engine has opened it; all others come from pages. */
  readonly isOwn: boolean;
  /** The page that has opened this one, whether or not this one may reach it. */
  readonly openerId: string | null;
  readonly incognito: boolean;
  /** Chromium's own name for the storage that the page uses. */
  readonly contextId: string;
  /** Talks with the page itself and all frames that share its process. */
  readonly session: CdpSession;
  readonly browser: Browser;
  /** Settles when Chromium has drawn the page for its last picture. Until then it doesn't let it stand still. */
  drawn: Promise<unknown> = Promise.resolve();
  readonly #sessions = new Set<CdpSession>();
  #running: Promise<unknown> = Promise.resolve();
  readonly #infoListeners: (() => void)[] = [];
  readonly #setUps = new Set<(session: CdpSession) => void>();
  readonly #workers = new Map<CdpSession, WorkerKind>();
  readonly #workerSetUps: ((worker: CdpSession, kind: WorkerKind) => void)[] = [];

  constructor(browser: Browser, attached: CdpEvent<"Target.attachedToTarget">, incognito: boolean) {
    this.browser = browser;
    this.id = attached.targetInfo.targetId;
    this.openerId = attached.targetInfo.openerId ?? null;
    this.isOwn = this.openerId === null && attached.targetInfo.url === "about:blank";
    this.incognito = incognito;
    this.contextId = attached.targetInfo.browserContextId!;
    this.session = browser.connection.session(attached.sessionId);
  }

  /** The storage that the page's sites use: see `Storages`. */
  get storage(): string {
    return this.incognito ? "incognito" : this.browser.storage;
  }

  /** The whole browser has ended, and the page with it. */
  get isBrowserGone(): boolean {
    return this.browser.connection.closed;
  }

  /** The page's own session first, then those of its frames. */
  get sessions(): ReadonlySet<CdpSession> {
    return this.#sessions;
  }

  /**
   * Runs for every session: at once for those that are there, before the first script for those that come.
   * It sends its commands without waiting for answers: the page stands still until then.
   */
  onSession(setUp: (session: CdpSession) => void): () => void {
    this.#setUps.add(setUp);
    for (const session of this.#sessions) setUp(session);
    return () => this.#setUps.delete(setUp);
  }

  /** Runs for every worker of the page: at once for those that are there, before the first script of new ones. */
  onWorker(setUp: (worker: CdpSession, kind: WorkerKind) => void): void {
    this.#workerSetUps.push(setUp);
    for (const [worker, kind] of this.#workers) setUp(worker, kind);
  }

  /** Runs when the page's address or title may have changed. */
  onInfoChanged(listener: () => void): void {
    this.#infoListeners.push(listener);
  }

  /** For the browser only. */
  infoChanged(): void {
    for (const listener of this.#infoListeners) listener();
  }

  /** Another session with the page, for work that mustn't meet that of others. */
  async openSession(): Promise<CdpSession> {
    const { sessionId } = await this.browser.session.send("Target.attachToTarget", {
      targetId: this.id,
      flatten: true,
    });
    return this.browser.connection.session(sessionId);
  }

  async closeSession(session: CdpSession): Promise<void> {
    if (session.ended) return;
    await this.browser.session.send("Target.detachFromTarget", { sessionId: session.id! }).catch(() => {});
  }

  /** Lets a site use something that Chromium refuses otherwise, for as long as the browser runs. */
  async allow(permission: string, origin: string, embeddedOrigin: string): Promise<void> {
    if (!this.incognito) this.browser.allowedOrigins.add(origin);
    await this.browser.session.send("Browser.setPermission", {
      permission: { name: permission },
      setting: "granted",
      origin,
      embeddedOrigin,
      browserContextId: this.contextId,
    });
  }

  /** Refuses something to all sites in the page's storage, before any of them can ask. */
  refuse(permission: string): void {
    this.browser.session.post("Browser.setPermission", {
      permission: { name: permission },
      setting: "denied",
      browserContextId: this.contextId,
    });
  }

  /** The number of Chromium's window that holds the page. */
  async window(): Promise<number> {
    return (await this.browser.session.send("Browser.getWindowForTarget", { targetId: this.id })).windowId;
  }

  async setWindowState(windowId: number, windowState: "normal" | "minimized"): Promise<void> {
    await this.browser.session.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  }

  /** Pauses what the page and its frames of other sites play, also without an element in the document. */
  pausePlayers(): void {
    for (const session of this.#sessions) pausePlayers(session).catch(() => {});
  }

  /** Closes the page unless it asks and its person stays. It isn't waited for longer than `patienceMs` otherwise. */
  async askToClose(patienceMs: number): Promise<void> {
    let asks = false;
    const stopListening = this.session.on("Page.javascriptDialogOpening", () => {
      asks = true;
    });
    // Refused while the next document takes over: nobody can have written anything there yet.
    const isClosing = await this.session.send("Page.close").then(
      () => true,
      () => false,
    );
    // The page may answer with a script that never ends.
    const isStuck = !isClosing || (await isHung(this.session, patienceMs));
    stopListening();
    if (isStuck && !asks) await this.close();
  }

  /** Ends the page without asking it. */
  async close(): Promise<void> {
    // A page that waits for a server answers nobody, and would seem to hang.
    this.session.send("Page.stopLoading").catch(() => {});
    // An endless script would outlive its page, and hold up those that Chromium puts into the same process.
    const freed = [...this.#sessions].map(async (session) => {
      if (await isHung(session, CLOSE_MS)) silence(session);
    });
    await Promise.all(freed);
    // The page may have closed itself by then.
    await this.browser.session.send("Target.closeTarget", { targetId: this.id }).catch(() => {});
  }

  /** Lets the page begin, once everything that concerns it listens. */
  begin(): void {
    this.#running = this.#add(this.session);
  }

  /** Settles when the page runs: what is loaded earlier isn't reported in full. */
  get running(): Promise<unknown> {
    return this.#running;
  }

  #attachRelated(session: CdpSession): void {
    session.post("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // All kinds of workers are named: Chromium would also pause the others, and nobody could let them run.
      filter: ["iframe", "worklet", ...workerKinds].map((type) => ({ type })),
    });
  }

  /**
   * Lets a worker begin, once everything that concerns it listens. It may have workers of its own. Others call this
   * only for shared workers, which Chromium doesn't report to the page.
   */
  addWorker(worker: CdpSession, kind: WorkerKind): void {
    this.#workers.set(worker, kind);
    worker.onEnd(() => this.#workers.delete(worker));
    worker.on("Target.attachedToTarget", ({ sessionId, targetInfo }) =>
      this.addWorker(this.browser.connection.session(sessionId), targetInfo.type as WorkerKind),
    );
    this.#attachRelated(worker);
    for (const setUp of this.#workerSetUps) setUp(worker, kind);
    void run(worker);
  }

  #add(session: CdpSession): Promise<unknown> {
    this.#sessions.add(session);
    session.onEnd(() => this.#sessions.delete(session));
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const attached = this.browser.connection.session(sessionId);
      if (targetInfo.type === "iframe") void this.#add(attached);
      // Worklets make sound, and can learn nothing of the device.
      else if (targetInfo.type === "worklet") void run(attached);
      else this.addWorker(attached, targetInfo.type as WorkerKind);
    });
    this.#attachRelated(session);
    // Pages find no passkeys. Some ask nevertheless, and Chromium would open a window that nobody sees.
    session.post("WebAuthn.enable");
    for (const setUp of this.#setUps) setUp(session);
    return run(session);
  }
}

async function pausePlayers(session: CdpSession): Promise<void> {
  const stopListening = session.on("Media.playerCreated", ({ player }) => {
    pause(session, player.domNodeId).catch(() => {});
  });
  // Chromium names all players to whoever begins to listen. It stays on, since others may be listening for long.
  session.post("Media.disable");
  await session.send("Media.enable").finally(stopListening);
}

async function pause(session: CdpSession, backendNodeId?: number): Promise<void> {
  if (backendNodeId === undefined) return;
  const { object } = await session.send("DOM.resolveNode", { backendNodeId });
  const functionDeclaration = "function () { this.pause() }";
  await session.send("Runtime.callFunctionOn", { objectId: object.objectId!, functionDeclaration });
  await session.send("Runtime.releaseObject", { objectId: object.objectId! });
}

function run(session: CdpSession): Promise<unknown> {
  // The target may have gone already.
  return session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
}
