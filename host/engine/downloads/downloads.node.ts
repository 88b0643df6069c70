import { randomUUID } from "node:crypto";
import { parseUri } from "../../../src/formats/uri.ts";
import { lastPathSegment } from "../../../src/formats/web-addresses.ts";
import type { BegunDownload, BegunDownloads } from "../../../src/platform/engine/begun-downloads.ts";
import { DownloadRequest } from "../../../src/platform/engine/engine-messages.ts";
import type { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { type HttpHeaders, headerOf } from "../../../src/platform/http.ts";
import { validatorOf } from "../../../src/platform/http-ranges.ts";
import { reportError } from "../../../src/toolkit/error-reporter.ts";
import { contentTypeOf } from "../../content-types.ts";
import type { Browser } from "../chromium/browser.node.ts";
import type { CdpEvent } from "../chromium/cdp-connection.node.ts";
import { cookieHeader } from "../headers/browser-cookies.ts";
import { refererFor } from "../headers/referer.ts";
import type { BrowserCookies } from "../media/gateway-calls.ts";
import { askUpstream, type CookiesFor } from "../media/upstream.node.ts";
import type { NetworkState } from "../network-state.node.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { PageTab } from "../page/page-tab.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { ChromiumDownload } from "./chromium-download.node.ts";
import { DownloadFolder } from "./download-folder.node.ts";
import { downloadFileName, fileNameIn } from "./file-name.ts";
import { KeptDownloads } from "./kept-downloads.node.ts";
import { loadRest } from "./load-rest.node.ts";
import { UnansweredDownloads } from "./unanswered-downloads.ts";
import type { UnfinishedDownload } from "./unfinished-download.ts";

const HEAD_PATIENCE_MS = 5000;

export interface DownloadsOptions {
  /** The folder of finished downloads. */
  readonly folder: string;
  readonly http: NodeHttpClient;
  readonly network: NetworkState;
  cookies(storage: string): Promise<BrowserCookies>;
  /** The browser with this storage doesn't end before `download` has. */
  keepRunning(storage: string, download: Promise<unknown>): void;
  pageWith(frameId: string): TabPage | null;
}

interface Announced {
  readonly request: DownloadRequest;
  /** Whether the person wants it. */
  readonly answer: PromiseWithResolvers<boolean>;
  readonly download: UnfinishedDownload;
  /** Null when nothing has been loaded yet. */
  readonly chromium: ChromiumDownload | null;
}

interface Running {
  readonly request: DownloadRequest | null;
  readonly abort: AbortController;
  readonly ended: Promise<void>;
}

/**
 * What pages and the app download.
 *
 * Chromium begins to load whatever a page downloads, since a second request may give something else: after a form was
 * sent, or for an address that works once. It loads into a hidden folder while the app is asked, and goes on when the
 * app agrees. All else is loaded by the host itself, which can wait for Wi-Fi and go on after a restart: what never
 * was a page's download, and what Chromium was left with half of it.
 *
 * A download that was begun belongs to the engine, and goes on when the app's page closes.
 */
export class Downloads {
  readonly #options: DownloadsOptions;
  readonly #folder: DownloadFolder;
  readonly #announced = new Set<Announced>();
  readonly #unanswered = new UnansweredDownloads();
  readonly #running = new Map<string, Running>();
  readonly #kept: KeptDownloads;

  constructor(options: DownloadsOptions) {
    this.#options = options;
    this.#folder = new DownloadFolder(options.folder);
    this.#kept = new KeptDownloads(this.#folder);
  }

  /** Goes on with what the last run of the host has left. Before the first browser. */
  async resume(): Promise<void> {
    for (const download of await this.#folder.restore()) {
      if (download.isKept) await this.#kept.add(download, null);
      else void this.#run(download, null, null);
    }
  }

  /** Takes the downloads of a browser, before its first page. */
  async receiveFrom(browser: Browser): Promise<void> {
    const arriving = new Map<string, ChromiumDownload>();
    browser.session.on("Browser.downloadWillBegin", (event) => {
      const page = this.#options.pageWith(event.frameId);
      const contextId = page?.target.incognito ? page.target.contextId : null;
      const chromium = new ChromiumDownload(browser, event.guid, contextId, this.#folder);
      arriving.set(event.guid, chromium);
      this.#unanswered.add(chromium, !isOnWeb(event.url));
      void chromium.ended.then(() => arriving.delete(event.guid));
      this.#options.keepRunning(browser.storage, chromium.ended);
      if (page) void this.#ask(chromium, event, page);
      else void this.#drop(chromium);
    });
    browser.session.on("Browser.downloadProgress", (event) => {
      arriving.get(event.guid)?.progress(event);
      this.#unanswered.check();
    });
    await browser.receiveDownloads(this.#folder.arriving);
  }

  /** Announces what a person wants to keep of a page: a picture, or what a link leads to. */
  async offer(url: string, page: TabPage, place: PageFrame): Promise<void> {
    page.surface.touchedAt = performance.now();
    // It comes as if the page had offered it.
    if (!isOnWeb(url)) return void (await page.surface.ask(place, "touch", "keepPicture"));
    const { storage } = page.target;
    const { userAgent } = page.requests;
    const download = newDownload({
      url,
      storage,
      page: place.url,
      headers: headersOf(userAgent, refererFor(url, place.url)),
    });
    const header = await this.#askHead(download);
    const contentDisposition = header("content-disposition") ?? "";
    const mimeType = header("content-type") ?? "";
    const request = new DownloadRequest({
      url,
      userAgent,
      contentDisposition,
      mimeType,
      contentLength: Number(header("content-length")) || -1,
      fileName: downloadFileName(fileNameIn(contentDisposition) || lastPathSegment(parseUri(url)), mimeType),
    });
    const { id, engineEvents } = await page.tab;
    // Who asks for it doesn't have to wait in line.
    const announced = { request, answer: Promise.withResolvers<boolean>(), download, chromium: null };
    this.#announced.add(announced);
    void engineEvents.onDownloadRequested(id, request);
  }

  /**
   * Begins or goes on with a download that was announced, or with any other one; `storage` says whose cookies the
   * latter has. False when there is nothing to be had.
   */
  async start(request: DownloadRequest, wifiOnly: boolean, storage: string): Promise<boolean> {
    const announced = this.#take(request, true);
    const { url, userAgent, mimeType } = request;
    if (!announced && !isOnWeb(url)) return false;
    const download = {
      ...(announced?.download ?? newDownload({ url, storage, headers: headersOf(userAgent, "") })),
      fileName: request.fileName || lastPathSegment(parseUri(url)),
      contentType: mimeType,
      wifiOnly,
    };
    if (download.storage !== "incognito") await this.#folder.remember(download);
    return this.#run(download, request, announced?.chromium ?? null);
  }

  /** Drops a download, whether it waits for an answer or has begun. */
  async cancel(request: DownloadRequest): Promise<void> {
    const announced = this.#take(request, false);
    if (announced) return this.#drop(announced.chromium);
    for (const [id, running] of this.#running) {
      if (!running.request?.equals(request)) continue;
      running.abort.abort();
      await running.ended;
      return this.#folder.drop(id);
    }
  }

  /** What the app's own downloads take over. */
  readonly begun: BegunDownloads = {
    keep: (request) => this.#keep(new DownloadRequest(request)),
    list: () => this.#keepAll(),
    follow: (id) => this.#kept.follow(id),
    stop: (id) => this.#kept.stop(id),
    take: (id, file) => this.#kept.take(id, file),
    drop: (id) => this.#kept.drop(id),
  };

  /** Before the storage of incognito tabs is gone, with which their downloads end. */
  async endIncognito(): Promise<void> {
    await this.#kept.stopIncognito();
  }

  /** Drops what the app won't answer any more. */
  async dropAnnounced(): Promise<void> {
    const announced = [...this.#announced].map(({ request }) => this.cancel(request));
    await Promise.all([this.#kept.dropIncognito(), ...announced]);
  }

  /** Leaves everything so that the next run can go on with it. */
  async stop(): Promise<void> {
    for (const { abort } of this.#running.values()) abort.abort();
    await Promise.all([this.dropAnnounced(), ...[...this.#running.values()].map(({ ended }) => ended)]);
    await this.#kept.stopAll();
  }

  async #keep(request: DownloadRequest): Promise<BegunDownload | null> {
    const announced = this.#take(request, true);
    if (!announced) return null;
    const { download, chromium } = announced;
    // It has broken off, or too much of it came before the answer.
    if (!download.isRepeatable && chromium?.hasEnded && !(await chromium.ended)) {
      await this.#drop(chromium);
      return null;
    }
    const { fileName, mimeType: contentType } = request;
    try {
      return await this.#kept.add({ ...download, fileName, contentType }, chromium);
    } catch (error) {
      // As on a full disk: the person hears that it doesn't come, so it mustn't turn up later.
      await this.#kept.drop(download.id);
      throw error;
    }
  }

  /** Whatever the engine still loads on its own goes on in the app's list. */
  async #keepAll(): Promise<BegunDownload[]> {
    for (const [id, { abort, ended }] of Array.from(this.#running)) {
      abort.abort();
      await ended;
      const download = await this.#folder.find(id);
      // Else it has come to its end right now, or belongs to an incognito tab.
      if (download) await this.#kept.add(download, null);
    }
    return this.#kept.all();
  }

  /** Asks the app in the page's turn, while Chromium loads on. */
  async #ask(chromium: ChromiumDownload, event: CdpEvent<"Browser.downloadWillBegin">, page: TabPage): Promise<void> {
    const describing = this.#describe(chromium, event, page);
    await page.questions.ask(async () => {
      const { request, answer } = await describing;
      const tab = await tabOf(page);
      await tab.untilShown();
      // Nobody would be asked.
      if (tab.closed) return false;
      this.#unanswered.asked(chromium);
      void tab.engineEvents.onDownloadRequested(tab.id, request);
      return answer.promise;
    });
    const isUnanswered = this.#announced.delete(await describing);
    if (isUnanswered) await this.#drop(chromium);
  }

  async #describe(
    chromium: ChromiumDownload,
    { frameId, url, suggestedFilename }: CdpEvent<"Browser.downloadWillBegin">,
    page: TabPage,
  ): Promise<Announced> {
    const last = page.requests.lastOf(frameId);
    // A link with the attribute "download" isn't asked for as a document.
    const exchange = last?.response?.url === url.replace(/#.*/, "") ? last : null;
    const { headers = {}, mimeType = null } = exchange?.response ?? {};
    const header = (name: string) => headerOf(Object.entries(headers), name);
    const isRepeatable = isOnWeb(url) && (exchange?.request.method ?? "GET") === "GET";
    // Only Chromium knows the version of all others, so their rest is left to it.
    if (exchange) chromium.setApart();
    const isWanted = exchange !== null && frameId === page.target.id && page.navigation.isWanted;
    const place = page.frames.get(frameId)?.url ?? last?.request.url ?? url;
    const { userAgent } = page.requests;
    await (isOnWeb(url) ? chromium.begun : chromium.ended);
    const download = newDownload({
      id: chromium.id,
      url,
      storage: page.target.storage,
      page: isWanted ? null : pageBehind(page),
      isRepeatable,
      headers: headersOf(userAgent, exchange ? (exchange.request.headers.Referer ?? "") : refererFor(url, place)),
      // Chromium unpacks what comes packed, and the rest of it wouldn't fit.
      validator: header("content-encoding") ? null : validatorOf(Object.entries(headers)),
      total: chromium.length || null,
    });
    const request = new DownloadRequest({
      // Whoever asks for the address itself would get something else, if anything; the host is for the person.
      url: isRepeatable ? url : `blob://${URL.parse(isOnWeb(url) ? url : place)?.host ?? ""}/${chromium.id}`,
      userAgent,
      contentDisposition: header("content-disposition") ?? "",
      mimeType:
        mimeType ??
        /^data:([^;,]+)/i.exec(url)?.[1] ??
        contentTypeOf(suggestedFilename) ??
        // It is no page at least, which sites answer with when somebody isn't signed in any more.
        "application/octet-stream",
      contentLength: chromium.length || -1,
      fileName: suggestedFilename,
    });
    const announced = { request, answer: Promise.withResolvers<boolean>(), download, chromium };
    this.#announced.add(announced);
    if (isRepeatable) void this.#limit(chromium, download);
    return announced;
  }

  /** What the server says of a file without giving it. */
  async #askHead(download: UnfinishedDownload): Promise<(name: string) => string | null> {
    const { url, headers } = download;
    const cookiesFor = await this.#cookies(download);
    const request = { url, method: "HEAD", headers, cookiesFor, publicOnly: false, patienceMs: HEAD_PATIENCE_MS };
    try {
      const { response } = await askUpstream(this.#options.http, request, new AbortController().signal);
      response.close();
      return (name) => (response.status < 400 ? headerOf(response.headers, name) : null);
    } catch {
      return () => null;
    }
  }

  /** What can be had later doesn't have to come before the app has agreed. */
  async #limit(chromium: ChromiumDownload, { validator }: UnfinishedDownload): Promise<void> {
    const isMetered = await this.#options.network.isMetered();
    this.#unanswered.describe(chromium, { isResumable: validator !== null, isMetered });
  }

  /** What the app has decided on. */
  #take(request: DownloadRequest, isWanted: boolean): Announced | null {
    const announced = [...this.#announced].find((other) => other.request.equals(request)) ?? null;
    if (!announced) return null;
    this.#announced.delete(announced);
    if (announced.chromium) this.#unanswered.delete(announced.chromium);
    announced.answer.resolve(isWanted);
    return announced;
  }

  async #drop(chromium: ChromiumDownload | null): Promise<void> {
    if (!chromium) return;
    await chromium.leave(false);
    await this.#folder.drop(chromium.id);
    this.#unanswered.delete(chromium);
  }

  /** Answers as soon as it is clear whether the file comes, or when that takes its time. */
  #run(
    download: UnfinishedDownload,
    request: DownloadRequest | null,
    chromium: ChromiumDownload | null,
  ): Promise<boolean> {
    const abort = new AbortController();
    const accepted = Promise.withResolvers<boolean>();
    const accept = () => accepted.resolve(true);
    const ended = this.#load(download, chromium, accept, abort.signal)
      .then(accepted.resolve, (error: unknown) => {
        accepted.resolve(false);
        if (!abort.signal.aborted) reportError(error, "download");
      })
      .finally(() => this.#running.delete(download.id));
    this.#running.set(download.id, { request, abort, ended });
    return accepted.promise;
  }

  async #load(
    download: UnfinishedDownload,
    chromium: ChromiumDownload | null,
    onAccepted: () => void,
    signal: AbortSignal,
  ): Promise<boolean> {
    const { id, storage, isRepeatable, wifiOnly } = download;
    const cookiesFor = await this.#cookies(download);
    if (chromium) {
      if (!chromium.hasEnded) onAccepted();
      signal.addEventListener("abort", () => void chromium.leave());
      await (wifiOnly && isRepeatable ? chromium.leave() : chromium.ended);
      signal.throwIfAborted();
    }
    if (await this.#folder.isWhole(download)) {
      await this.#folder.finish(download, "");
      return true;
    }
    let known = download;
    const isWhole =
      isRepeatable &&
      (await loadRest(
        download,
        {
          ...this.#options,
          file: this.#folder.path(id, ".part"),
          cookiesFor,
          onWait: onAccepted,
          onAnswer: async (news) => {
            known = news;
            if (storage !== "incognito") await this.#folder.remember(news);
            onAccepted();
          },
        },
        signal,
      ));
    if (isWhole) await this.#folder.finish(known, ".part");
    else await this.#folder.drop(id);
    return isWhole;
  }

  /** Those of incognito tabs are gone with the last tab, so they are taken now. */
  async #cookies({ storage, page, url: first }: UnfinishedDownload): Promise<CookiesFor> {
    const read = () => this.#options.cookies(storage);
    const taken = storage === "incognito" ? await read() : null;
    return async (url, via) => cookieHeader(taken ?? (await read()), url, null, [page ?? first, ...via]);
  }
}

function newDownload(known: Partial<UnfinishedDownload> & Pick<UnfinishedDownload, "url" | "headers">) {
  return {
    id: randomUUID(),
    fileName: "",
    contentType: "",
    isRepeatable: true,
    wifiOnly: false,
    storage: "",
    page: null,
    isKept: false,
    validator: null,
    ...known,
  } satisfies UnfinishedDownload;
}

function isOnWeb(url: string): boolean {
  return /^https?:/i.test(url);
}

function headersOf(userAgent: string, referer: string): HttpHeaders {
  return Object.entries({ "user-agent": userAgent, referer }).filter(([, value]) => value !== "");
}

/** The page that has begun a download, though it may have opened an empty window for that. */
function pageBehind({ frames, opener }: TabPage): string | null {
  const addresses = [frames, opener?.frames].map((documents) => documents?.top?.url ?? "");
  return addresses.find(isOnWeb) ?? null;
}

/** A window that was opened for a download closes itself: the download then belongs to the page that opened it. */
async function tabOf(page: TabPage): Promise<PageTab> {
  const { opener } = page;
  if (!opener) return page.tab;
  const gone = new Promise<void>((resolve) => page.target.session.onEnd(resolve));
  return Promise.race([page.tab, gone.then(() => tabOf(opener))]);
}
