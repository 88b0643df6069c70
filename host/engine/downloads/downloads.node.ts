import { randomUUID } from "node:crypto";
import { parseUri } from "../../../src/formats/uri.ts";
import { lastPathSegment } from "../../../src/formats/web-addresses.ts";
import type { BegunDownload, BegunDownloads } from "../../../src/platform/engine/begun-downloads.ts";
import { DownloadRequest } from "../../../src/platform/engine/engine-messages.ts";
import { type HttpHeaders, headerOf } from "../../../src/platform/http.ts";
import { contentLengthOf, validatorOf } from "../../../src/platform/http-ranges.ts";
import { contentTypeOf } from "../../content-types.ts";
import type { Browser } from "../chromium/browser.node.ts";
import type { CdpEvent } from "../chromium/cdp-connection.node.ts";
import { refererFor } from "../headers/referer.ts";
import { askUpstream } from "../media/upstream.node.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { PageTab } from "../page/page-tab.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { BegunFiles, type BegunFilesOptions } from "./begun-files.node.ts";
import { ChromiumDownload } from "./chromium-download.node.ts";
import { type BegunFile, DownloadFolder } from "./download-folder.node.ts";
import { downloadFileName, fileNameIn } from "./file-name.ts";
import { UnansweredDownloads } from "./unanswered-downloads.ts";

const HEAD_PATIENCE_MS = 5000;

export interface DownloadsOptions extends BegunFilesOptions {
  /** The folder of finished downloads. */
  readonly folder: string;
  /** The browser with this storage doesn't end before `download` has. */
  keepRunning(storage: string, download: Promise<unknown>): void;
  pageWith(frameId: string): TabPage | null;
}

interface Announced {
  readonly request: DownloadRequest;
  /** Whether the person wants it. */
  readonly answer: PromiseWithResolvers<boolean>;
  readonly file: BegunFile;
  /** Null when nothing has been loaded yet. */
  readonly chromium: ChromiumDownload | null;
}

/**
 * What pages and the app download. It goes through two steps:
 *
 * 1. It is announced: the app asks the person. Meanwhile Chromium already loads whatever a page downloads, since a second
 *    request may give something else: after a form was sent, or for an address that works once. `UnansweredDownloads`
 *    limits that.
 * 2. It has begun: the person wants it. The app's own downloads take it over from `BegunFiles`, which loads it to its end
 *    where they can't.
 *
 * What has begun belongs to the engine, and goes on when the app's page closes. All of it lies in the `DownloadFolder`.
 */
export class Downloads {
  readonly #options: DownloadsOptions;
  readonly #folder: DownloadFolder;
  readonly #announced = new Set<Announced>();
  readonly #unanswered = new UnansweredDownloads();
  readonly #begun: BegunFiles;

  constructor(options: DownloadsOptions) {
    this.#options = options;
    this.#folder = new DownloadFolder(options.folder);
    this.#begun = new BegunFiles(this.#folder, options);
  }

  /** Goes on with what the last run of the host has left. Before the first browser. */
  async resume(): Promise<void> {
    await this.#begun.restore();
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
    const referer = page.requests.hasAskedSilently(url) ? "" : refererFor(url, place.url);
    const file = newFile({ url, storage, page: place.url, headers: headersOf(userAgent, referer) });
    const headers = await this.#askHead(file);
    const contentDisposition = headerOf(headers, "content-disposition") ?? "";
    const mimeType = headerOf(headers, "content-type") ?? "";
    const request = new DownloadRequest({
      url,
      userAgent,
      contentDisposition,
      mimeType,
      contentLength: contentLengthOf(headers) || -1,
      fileName: downloadFileName(fileNameIn(contentDisposition) || lastPathSegment(parseUri(url)), mimeType),
    });
    const { id, engineEvents } = await page.tab;
    // Who asks for it doesn't have to wait in line.
    const announced = { request, answer: Promise.withResolvers<boolean>(), file, chromium: null };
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
    const file = {
      ...(announced?.file ?? newFile({ url, storage, headers: headersOf(userAgent, "") })),
      fileName: request.fileName || lastPathSegment(parseUri(url)),
      contentType: mimeType,
      wifiOnly,
    };
    const chromium = announced?.chromium ?? null;
    try {
      await this.#folder.remember(file);
    } catch (error) {
      // The person hears that it doesn't come, so nothing of it may stay.
      await this.#drop(chromium);
      throw error;
    }
    return this.#begun.load(file, request, chromium);
  }

  /** Drops a download, whether it waits for an answer or has begun. */
  async cancel(request: DownloadRequest): Promise<void> {
    const announced = this.#take(request, false);
    if (announced) await this.#drop(announced.chromium);
    else await this.#begun.cancel(request);
  }

  /** What the app's own downloads take over. */
  readonly begun: BegunDownloads = {
    keep: (request) => this.#keep(new DownloadRequest(request)),
    list: () => this.#begun.keepAll(),
    follow: (id) => this.#begun.follow(id),
    stop: (id) => this.#begun.stop(id),
    take: (id, file) => this.#begun.take(id, file),
    drop: (id) => this.#begun.drop(id),
  };

  /** Before the storage of incognito tabs is gone, with which their downloads end. */
  async endIncognito(): Promise<void> {
    await this.#begun.stopIncognito();
  }

  /** Drops what the app that has ended won't answer any more, and what its incognito tabs have begun. */
  async endRun(): Promise<void> {
    const announced = [...this.#announced].map(({ request }) => this.cancel(request));
    await Promise.all([this.#begun.dropIncognito(), ...announced]);
  }

  /** Leaves everything so that the next run can go on with it. */
  async stop(): Promise<void> {
    await Promise.all([this.endRun(), this.#begun.stopAll()]);
  }

  async #keep(request: DownloadRequest): Promise<BegunDownload | null> {
    const announced = this.#take(request, true);
    if (!announced) return null;
    const { file, chromium } = announced;
    // It has broken off, or too much of it came before the answer.
    if (!file.isRepeatable && chromium?.hasEnded && !(await chromium.ended)) {
      await this.#drop(chromium);
      return null;
    }
    const { fileName, mimeType: contentType } = request;
    try {
      return await this.#begun.keep({ ...file, fileName, contentType }, chromium);
    } catch (error) {
      await this.#begun.drop(file.id);
      throw error;
    }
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
    // Chromium unpacks what comes packed: the rest of it wouldn't fit, and the server tells another length.
    const isPacked = header("content-encoding") !== null;
    const validator = isPacked ? null : validatorOf(Object.entries(headers));
    const file = newFile({
      id: chromium.id,
      url,
      storage: page.target.storage,
      page: isWanted ? null : pageBehind(page),
      isRepeatable,
      headers: headersOf(userAgent, exchange ? (exchange.request.headers.Referer ?? "") : refererFor(url, place)),
      canWait: isRepeatable && validator !== null,
      validator,
      total: isPacked ? null : chromium.length || null,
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
    const announced = { request, answer: Promise.withResolvers<boolean>(), file, chromium };
    this.#announced.add(announced);
    if (isRepeatable) void this.#limit(chromium, file);
    return announced;
  }

  /** What the server says of a file without giving it. */
  async #askHead(file: BegunFile): Promise<HttpHeaders> {
    const { url, headers } = file;
    const cookiesFor = await this.#begun.cookiesFor(file);
    const request = { url, method: "HEAD", headers, cookiesFor, publicOnly: false, patienceMs: HEAD_PATIENCE_MS };
    try {
      const { response } = await askUpstream(this.#options.http, request, new AbortController().signal);
      response.close();
      return response.status < 400 ? response.headers : [];
    } catch {
      return [];
    }
  }

  /** What can be had later doesn't have to come before the app has agreed. */
  async #limit(chromium: ChromiumDownload, { validator }: BegunFile): Promise<void> {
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
}

function newFile(known: Partial<BegunFile> & Pick<BegunFile, "url" | "headers">): BegunFile {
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
    total: null,
    canWait: true,
    ...known,
  };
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
