import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { CdpConnection, CdpEvent, CdpSession } from "./cdp-connection.node.ts";
import { type ChromiumOptions, ChromiumProcess } from "./chromium-process.node.ts";
import { HeldRequests } from "./held-requests.node.ts";
import { PageTarget } from "./page-target.node.ts";

/** What Chromium reports to the browser's own session, and not to that of a page. */
const targetFilter = ["page", "shared_worker"].map((type) => ({ type }));

const OPENING_TRIES = 3;

/** How often Chromium is asked whether it is busy, and how long it may take to answer when it isn't. */
const PULSE_MS = 1000;
const BUSY_MS = 100;
/** The address of the page that is never closed, see `#dropAnchor`. No web page can know it. */
const ANCHOR = `about:blank#${randomUUID()}`;

export interface BrowserListener {
  /** Sees each page before its first script, those that pages open themselves included. */
  page(target: PageTarget): void;
  /** Answers the page that a worker belongs to, which several pages may share; null when it has none. */
  ownerOf(worker: CdpEvent<"Target.attachedToTarget">["targetInfo"]): PageTarget | null;
}

/** Chromium as the place where pages are opened. */
export class Browser {
  /** The name of the storage that its ordinary pages use. */
  readonly storage: string;
  /** Whether it was started in another time zone than this machine's. */
  readonly isElsewhere: boolean;
  /** The sites that may use the camera or the microphone, those of incognito pages aside. */
  readonly allowedOrigins = new Set<string>();
  readonly heldRequests: HeldRequests;
  readonly #process: ChromiumProcess;
  readonly #pages = new Map<string, PageTarget>();
  readonly #listener: BrowserListener;
  /** The storage that all incognito pages share, while there is one. */
  #incognito: Promise<string> | null = null;
  #incognitoId: string | null = null;
  #downloads: string | null = null;
  #hasAnchor = false;
  readonly #busyListeners = new Set<() => void>();

  private constructor(storage: string, isElsewhere: boolean, process: ChromiumProcess, listener: BrowserListener) {
    this.storage = storage;
    this.isElsewhere = isElsewhere;
    this.#process = process;
    this.#listener = listener;
    this.heldRequests = new HeldRequests(this.session);
  }

  static async start(storage: string, options: ChromiumOptions, listener: BrowserListener): Promise<Browser> {
    const browser = new Browser(storage, Boolean(options.region?.tz), await ChromiumProcess.start(options), listener);
    browser.session.on("Target.attachedToTarget", (attached) => browser.#attached(attached));
    browser.session.on("Target.targetInfoChanged", ({ targetInfo }) => {
      browser.#pages.get(targetInfo.targetId)?.infoChanged();
    });
    browser.session.post("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
    await browser.session.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: targetFilter,
    });
    void browser.#feelPulse();
    return browser;
  }

  /** Runs whenever Chromium has been slow to answer, as when a page keeps it busy. */
  onBusy(listener: () => void): () => void {
    this.#busyListeners.add(listener);
    return () => this.#busyListeners.delete(listener);
  }

  async #feelPulse(): Promise<void> {
    while (!this.connection.closed) {
      await sleep(PULSE_MS, null, { ref: false });
      const askedAt = performance.now();
      await this.session.send("Browser.getVersion").catch(() => {});
      if (performance.now() - askedAt > BUSY_MS) for (const listener of this.#busyListeners) listener();
    }
  }

  get connection(): CdpConnection {
    return this.#process.connection;
  }

  /** Talks with the browser itself. */
  get session(): CdpSession {
    return this.connection.browser;
  }

  get version(): string {
    return this.#process.version;
  }

  get ended(): Promise<void> {
    return this.#process.ended;
  }

  /** Opens an empty page in the background. */
  async openPage(incognito: boolean): Promise<PageTarget> {
    if (incognito) return this.#openPage(await this.#openIncognito());
    const page = await this.#openPage();
    void this.#dropAnchor();
    return page;
  }

  /** Opens an empty page with a storage of its own, which ends with it. All that it asks for goes to that proxy. */
  async openLonePage(proxyServer: string): Promise<PageTarget> {
    const context = await this.session.send("Target.createBrowserContext", {
      disposeOnDetach: true,
      proxyServer,
      proxyBypassList: "<-loopback>",
    });
    const end = () => void this.session.send("Target.disposeBrowserContext", context).catch(() => {});
    try {
      const page = await this.#openPage(context.browserContextId);
      page.session.onEnd(end);
      return page;
    } catch (error) {
      end();
      throw error;
    }
  }

  async #openPage(browserContextId?: string): Promise<PageTarget> {
    for (let tries = 1; ; tries++) {
      const { targetId } = await this.session.send("Target.createTarget", {
        url: "about:blank",
        background: true,
        ...(browserContextId && { browserContextId }),
      });
      const target = this.#pages.get(targetId)!;
      await target.running;
      if (!target.session.isCrashed) return target;
      // Where memory is short, the system ends processes that have just begun.
      await target.close();
      if (tries === OPENING_TRIES) throw new Error("new pages crash");
    }
  }

  /**
   * Keeps one empty page open for good. Without it Chromium would, after the last ordinary page was closed, bring back
   * the pages of the last seconds together with the next one, where nobody sees or closes them. It comes after the
   * first real page, since Chromium puts the first one in front of all others.
   */
  async #dropAnchor(): Promise<void> {
    if (this.#hasAnchor) return;
    this.#hasAnchor = true;
    try {
      await this.session.send("Target.createTarget", { url: ANCHOR, background: true });
    } catch {
      // The next ordinary page tries again.
      this.#hasAnchor = false;
    }
  }

  /**
   * Has Chromium put what pages download into a folder, under the id that "Browser.downloadWillBegin" tells. Until then
   * it refuses all downloads.
   */
  async receiveDownloads(folder: string): Promise<void> {
    this.#downloads = folder;
    await this.#receiveDownloads(null);
  }

  /** All cookies of the ordinary pages, or of the incognito ones. */
  async cookies(incognito: boolean): Promise<Protocol.Network.Cookie[]> {
    if (incognito && !this.#incognito) return [];
    const storage = incognito ? { browserContextId: await this.#incognito! } : {};
    return (await this.session.send("Storage.getCookies", storage)).cookies;
  }

  /** Runs what needs an ordinary page but shows nothing. */
  async withPage<T>(work: (session: CdpSession) => Promise<T>): Promise<T> {
    const page = await this.openPage(false);
    try {
      return await work(page.session);
    } finally {
      await page.close();
    }
  }

  /** Closes all incognito pages and forgets everything that they stored. */
  async endIncognito(): Promise<void> {
    const context = this.#incognito;
    this.#incognito = null;
    if (context) await this.session.send("Target.disposeBrowserContext", { browserContextId: await context });
  }

  stop(): Promise<void> {
    return this.#process.stop();
  }

  #attached(attached: CdpEvent<"Target.attachedToTarget">): void {
    const { targetId, browserContextId, type, url } = attached.targetInfo;
    if (type === "shared_worker") {
      const worker = this.connection.session(attached.sessionId);
      const owner = this.#listener.ownerOf(attached.targetInfo);
      if (owner) owner.addWorker(worker, type);
      else worker.send("Runtime.runIfWaitingForDebugger").catch(() => {});
      return;
    }
    // This is only a further session with a page that is known.
    if (this.#pages.has(targetId)) return;
    if (url === ANCHOR) {
      // A crashed page needs next to no memory. It has to begin first: if it crashed before, other pages would have to
      // wait.
      const anchor = this.connection.session(attached.sessionId);
      anchor
        .send("Runtime.runIfWaitingForDebugger")
        .then(() => anchor.post("Page.crash"))
        .catch(() => {});
      return;
    }
    const target = new PageTarget(this, attached, browserContextId === this.#incognitoId);
    this.#pages.set(targetId, target);
    target.session.onEnd(() => this.#pages.delete(targetId));
    this.#listener.page(target);
    target.begin();
  }

  #openIncognito(): Promise<string> {
    this.#incognito ??= this.session
      .send("Target.createBrowserContext", { disposeOnDetach: true })
      .then(async ({ browserContextId }) => {
        this.#incognitoId = browserContextId;
        await this.#receiveDownloads(browserContextId);
        return browserContextId;
      });
    return this.#incognito;
  }

  async #receiveDownloads(browserContextId: string | null): Promise<void> {
    if (this.#downloads === null) return;
    await this.session.send("Browser.setDownloadBehavior", {
      behavior: "allowAndName",
      downloadPath: this.#downloads,
      eventsEnabled: true,
      ...(browserContextId && { browserContextId }),
    });
  }
}
