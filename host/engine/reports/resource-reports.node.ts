import type { Protocol } from "devtools-protocol";
import { ResourceReport, SniffBody, SniffFrame } from "../../../src/platform/engine/engine-messages.ts";
import { contentLengthOf, contentRangeOf } from "../../../src/platform/http-ranges.ts";
import { keepNewest } from "../../../src/toolkit/keep-newest.ts";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import { shortHeaders } from "../headers/short-headers.ts";
import { noBodies } from "../page/page-requests.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import type { EngineTab } from "../tabs/engine-tab.node.ts";
import { ProtectedMedia } from "./protected-media.node.ts";
import { ReportQueue } from "./report-queue.ts";

/**
 * The bits of the mask by which the app chooses its reports: on frames and requests that may give a medium, and on
 * texts that may be playlists.
 */
export const REPORTS = 1;
export const BODIES = 2;

const MAX_BODY_LENGTH = 1024 * 1024;
/** Chromium keeps so much of what a page loads, for bodies that are asked for a moment later. */
const KEPT_BYTES = 32 * 1024 * 1024;
const mediaTypes = /^(audio|video)\/|mpegurl|dash\+xml|octet-stream/i;
/** Most of what pages load: none of it is a medium, or leads to one. */
const otherTypes = /^(image|font)\/|css|javascript|json|wasm/i;
/** Servers that don't know playlists send them as one of these. */
const plainTypes = /^text\/(plain|html|xml)|\/xml/i;

/** What a report needs of a request. The rest can hold whole films: pages put them into addresses and headers. */
interface SentRequest
  extends Pick<Protocol.Network.RequestWillBeSentEvent, "requestId" | "loaderId" | "frameId" | "type"> {
  readonly url: string;
  readonly method: string;
  readonly headers: Protocol.Network.Headers;
  readonly initiator: string | null;
}

/** What a report needs of the answer. */
interface Answer extends Pick<Protocol.Network.Response, "url" | "status" | "mimeType"> {
  readonly fromServiceWorker: boolean;
  readonly length: number;
  readonly totalLength: number | null;
}

interface Request {
  readonly sent: SentRequest;
  response: Answer | null;
}

/**
 * How many requests are awaited, the newest ones: of some Chromium never tells the end, or tells their headers only after
 * it.
 */
const MOST_REQUESTS = 1000;
/** How many media of a page are remembered: only when one is played does Chromium tell that it is protected. */
const MOST_MEDIA = 500;
/** The app takes no medium with a longer address. */
const LONGEST_ADDRESS = 4096;
const LONGEST_NAME = 255;

/** Tells the app which media a tab's page may have loaded, while it wants to know. */
export class ResourceReports {
  readonly #tab: EngineTab;
  readonly #queue = new ReportQueue();
  readonly #protection = new WeakMap<CdpSession, ProtectedMedia>();
  #mask = 0;

  constructor(tab: EngineTab) {
    this.#tab = tab;
  }

  setMask(mask: number): void {
    const wasOn = this.#mask !== 0;
    this.#mask = mask;
    const sessions = this.#tab.page?.target.sessions ?? [];
    if (mask === 0) this.#queue.clear();
    if (wasOn !== (mask !== 0)) for (const session of sessions) this.#switch(session);
  }

  /** The tab has another page. */
  showIn(page: TabPage): void {
    page.target.onSession((session) => {
      this.#listen(page, session);
      if (this.#mask !== 0) this.#switch(session);
    });
  }

  #switch(session: CdpSession): void {
    this.#protection.get(session)?.watch(this.#mask !== 0);
    // Requests are reported all the time, since other parts of the engine need them. Only their bodies are kept on
    // demand.
    session.post("Network.enable", {
      ...noBodies,
      maxTotalBufferSize: this.#mask === 0 ? 0 : KEPT_BYTES,
      maxResourceBufferSize: this.#mask === 0 ? 0 : MAX_BODY_LENGTH * 4,
    });
  }

  #listen(page: TabPage, session: CdpSession): void {
    const { id, run } = this.#tab;
    const requests = new Map<string, Request>();
    const headers = new Map<string, Protocol.Network.Headers>();
    const media: { request: Request; headers: Protocol.Network.Headers | undefined }[] = [];
    const protectedDocuments = new Set<string>();
    const report = (request: Request, failed: boolean) => {
      if (request.response && isOther(request.sent, request.response)) return;
      const extra = headers.get(request.sent.requestId);
      if (mediaTypes.test(request.response?.mimeType ?? "")) media.push({ request: { ...request }, headers: extra });
      if (media.length > MOST_MEDIA) media.shift();
      this.#report(page, request, extra, failed, protectedDocuments.has(request.sent.loaderId));
    };
    this.#protection.set(
      session,
      new ProtectedMedia(session, (url) => {
        for (const { request, headers } of media) {
          if (url === null) protectedDocuments.add(request.sent.loaderId);
          if (url === null || url === request.sent.url) this.#report(page, request, headers, false, true);
        }
      }),
    );

    session.on("Network.requestWillBeSent", (sent) => {
      if (this.#mask === 0) return;
      const previous = requests.get(sent.requestId);
      // Each step of a redirect is a request of its own.
      if (previous && sent.redirectResponse) report({ ...previous, response: answerOf(sent.redirectResponse) }, false);
      const request = sentRequestOf(sent);
      if (request) keepNewest(requests, sent.requestId, { sent: request, response: null }, MOST_REQUESTS);
      else requests.delete(sent.requestId);
    });
    session.on("Network.requestWillBeSentExtraInfo", (info) => {
      if (this.#mask !== 0) keepNewest(headers, info.requestId, shortHeaders(info.headers), MOST_REQUESTS);
    });
    session.on("Network.responseReceived", ({ requestId, response }) => {
      const request = requests.get(requestId);
      if (!request) return;
      request.response = answerOf(response);
      report(request, false);
    });
    session.on("Network.loadingFinished", ({ requestId }) => {
      const request = requests.get(requestId);
      requests.delete(requestId);
      headers.delete(requestId);
      if (request) void this.#reportBody(session, request);
    });
    session.on("Network.loadingFailed", ({ requestId }) => {
      const request = requests.get(requestId);
      requests.delete(requestId);
      // A request that was answered has been reported; that its reader stopped midway is nothing new.
      if (request && !request.response) report(request, true);
      headers.delete(requestId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (this.#mask === 0) return;
      const record = new SniffFrame({
        frameId: frame.id,
        parentFrameId: frame.parentId ?? null,
        documentId: frame.loaderId,
        url: frame.url,
        isTopFrame: frame.id === page.target.id,
        event: "navigated",
        navigationId: null,
      });
      this.#queue.add(() => run.events.onSniffFrame(id, record), frame.url.length);
    });
  }

  #report(
    page: TabPage,
    { sent, response }: Request,
    extra: Protocol.Network.Headers | undefined,
    failed: boolean,
    isProtected: boolean,
  ): void {
    if ((this.#mask & REPORTS) === 0) return;
    const isTopFrame = sent.frameId === page.target.id;
    const { id, run } = this.#tab;
    const record = new ResourceReport({
      url: sent.url,
      method: sent.method,
      statusCode: response?.status ?? 0,
      mimeType: response?.mimeType ?? null,
      contentLength: response?.length ?? 0,
      requestHeaders: new Map(Object.entries(extra ?? sent.headers)),
      isMainFrame: isTopFrame && sent.type === "Document",
      failed,
      protectedMedia: isProtected && mediaTypes.test(response?.mimeType ?? ""),
      resourceType: sent.type ?? null,
      requestId: sent.requestId,
      initiator: sent.initiator,
      frameId: sent.frameId ?? null,
      documentId: sent.loaderId,
      isTopFrame,
      fromServiceWorker: response?.fromServiceWorker ?? false,
      totalLength: response?.totalLength ?? null,
      navigationId: null,
    });
    this.#queue.add(() => run.events.onResourceReport(id, record));
  }

  async #reportBody(session: CdpSession, { sent, response }: Request): Promise<void> {
    if ((this.#mask & BODIES) === 0 || !response || !mayBePlaylist(sent, response)) return;
    const { requestId } = sent;
    // Chromium may have dropped the body by now.
    const answer = await session.send("Network.getResponseBody", { requestId }).catch(() => null);
    if (!answer) return;
    const text = answer.base64Encoded ? Buffer.from(answer.body, "base64").toString() : answer.body;
    const { id, run } = this.#tab;
    const record = new SniffBody({
      requestId,
      url: response.url,
      statusCode: response.status,
      mimeType: response.mimeType,
      text: text.slice(0, MAX_BODY_LENGTH),
      truncated: text.length > MAX_BODY_LENGTH,
    });
    this.#queue.add(() => run.events.onSniffBody(id, record), text.length);
  }
}

/** Null for what the app can't have from a server. */
function sentRequestOf(event: Protocol.Network.RequestWillBeSentEvent): SentRequest | null {
  const { requestId, loaderId, frameId, type, documentURL, request } = event;
  const { url, method, headers } = request;
  if (url.length > LONGEST_ADDRESS || method.length > LONGEST_NAME || !/^https?:/i.test(url)) return null;
  const initiator = originOf(documentURL);
  return { requestId, loaderId, frameId, type, url, method, headers: shortHeaders(headers), initiator };
}

function answerOf({ url, status, mimeType, headers, fromServiceWorker }: Protocol.Network.Response): Answer {
  const said = Object.entries(headers);
  const length = contentLengthOf(said) ?? 0;
  return {
    url,
    status,
    mimeType: mimeType.length > LONGEST_NAME ? "" : mimeType,
    fromServiceWorker: fromServiceWorker ?? false,
    length,
    totalLength: contentRangeOf(said).total ?? (status === 200 && length > 0 ? length : null),
  };
}

/** Whether an answer is neither a medium nor leads to one. */
function isOther({ type }: SentRequest, { url, mimeType }: Answer) {
  return type !== "Document" && otherTypes.test(mimeType) && !isNamedPlaylist(url);
}

/** Whether an answer may be a playlist. Only those are passed on: pages load many megabytes of other texts. */
function mayBePlaylist({ type }: SentRequest, { url, mimeType }: Answer) {
  if (/mpegurl|dash\+xml/i.test(mimeType) || isNamedPlaylist(url)) return true;
  return plainTypes.test(mimeType) && (type === "XHR" || type === "Fetch");
}

function isNamedPlaylist(url: string): boolean {
  return /\.(m3u8|mpd)$/i.test(url.replace(/[?#].*$/s, ""));
}

function originOf(url: string): string | null {
  const { protocol = "", host = "" } = URL.parse(url) ?? {};
  return host ? `${protocol}//${host}` : null;
}
