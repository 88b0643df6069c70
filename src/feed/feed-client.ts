import { listOf, membersOf, parseTypedJson } from "../formats/json.ts";
import { type QueryParameters, type Uri, withParts, withQuery } from "../formats/uri.ts";
import type { HttpClient, HttpHeaders, HttpRequest } from "../platform/http.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { FeedChannel } from "./feed-channel.ts";
import { FeedException } from "./feed-exception.ts";
import { FeedAction, type FeedItem, FeedPreview } from "./feed-item.ts";
import { type FeedEpisodePage, type FeedPage, parseEpisodePage, parseFeedPage } from "./feed-page.ts";

const TIMEOUT_MS = 10_000;
/** A page of titles takes some 20 KB. */
const LONGEST_REPLY = 4 * 1024 * 1024;
const PREFETCH_LIFETIME_MS = 60_000;
const EVENT_DELAY_MS = 2_000;
const PAGE_SIZE = "18";
const EPISODE_PAGE_SIZE = "30";
/** More than anybody looks through. The home page draws all of them, and would stand still for seconds with thousands. */
const MAX_CHANNELS = 500;

/** What the service is told about a title. */
export interface FeedEvent {
  readonly event: "shown" | "clicked";
  readonly channel: string;
  readonly id: string;
}

type JsonReply = Readonly<Record<string, unknown>>;

export interface FeedClientOptions {
  readonly http: Pick<HttpClient, "send">;
  readonly clock: Clock;
  readonly baseAddress: Uri;
  /** Sent with every request. */
  readonly platform: string | null;
}

/** Asks the content feed service. Except where said otherwise, a request that fails throws a `FeedException`. */
export class FeedClient {
  readonly #options: FeedClientOptions;
  /** Replies that were asked for before anybody needed them; each serves one request. */
  readonly #prefetched = new Map<string, { readonly at: number; readonly reply: Promise<JsonReply> }>();
  #events: FeedEvent[] = [];
  #eventTimer: Timer | null = null;

  constructor(options: FeedClientOptions) {
    this.#options = options;
  }

  /** The channels, one of them perhaps with its first page. */
  async channels(language: string): Promise<readonly FeedChannel[]> {
    return channelsOf(await this.getJson("channels", languageQuery(language)));
  }

  /** The channels for adults; none when they can't be loaded. */
  async adultChannels(language: string): Promise<readonly FeedChannel[]> {
    try {
      const channels = channelsOf(await this.getJson("adult-channels", languageQuery(language)));
      return channels.map((channel) => channel.copyWith({ adult: true }));
    } catch (error) {
      debugPrint(`feed adult channels: ${errorText(error)}`);
      return [];
    }
  }

  async channelPage(channelId: string, cursor: string | null, language: string): Promise<FeedPage> {
    return parseFeedPage(await this.getJson("items", pageQuery("channel", channelId, cursor, PAGE_SIZE, language)));
  }

  async episodesPage(item: FeedItem, cursor: string | null, language: string): Promise<FeedEpisodePage> {
    const query = pageQuery("id", item.id, cursor, EPISODE_PAGE_SIZE, language);
    return parseEpisodePage(await this.getJson("episodes", query));
  }

  /** Titles like this one. */
  async related(item: FeedItem, language: string): Promise<readonly FeedItem[]> {
    const { items } = parseFeedPage(await this.getJson("related", { id: item.id, ...languageQuery(language) }));
    return items.filter(({ id }) => id !== item.id);
  }

  /** A clip for a title that has come without one; null when there is none. */
  async preview(item: FeedItem, language: string): Promise<FeedPreview | null> {
    const reply = await this.getJson("preview", { id: item.id, ...languageQuery(language) });
    return FeedPreview.fromJson(reply.preview);
  }

  /** What to play or open now for a title, or for one of its episodes; null when the service can't say it of that. */
  async resolve(item: FeedItem, language: string, episodeId: string | null = null): Promise<FeedAction | null> {
    const query = { id: item.id, ...languageQuery(language) };
    const reply = await this.getJson("resolve", episodeId === null ? query : { ...query, episode: episodeId });
    return FeedAction.fromJson(reply.action) ?? (episodeId === null ? item.action : null);
  }

  /**
   * The decoded reply, a JSON object. Its integers are `bigint`s.
   *
   * A prefetched reply is used up by the first request for the same address.
   */
  async getJson(path: string, query: Readonly<Record<string, string>>): Promise<JsonReply> {
    const url = this.endpointUrl(path, query);
    const known = this.#prefetched.get(url);
    this.#prefetched.delete(url);
    if (known && this.#options.clock.now() - known.at < PREFETCH_LIFETIME_MS) {
      try {
        return await known.reply;
      } catch (error) {
        if (!(error instanceof FeedException)) throw error;
      }
    }
    return this.#get(url);
  }

  /** Asks now for what the first screen will want. Failures are left to whoever asks then. */
  prefetch(path: string, query: Readonly<Record<string, string>>): Promise<JsonReply> {
    const url = this.endpointUrl(path, query);
    const reply = this.#get(url);
    reply.catch(() => {});
    this.#prefetched.set(url, { at: this.#options.clock.now(), reply });
    return reply;
  }

  /** Asks ahead for everything with which the feed begins in this language. */
  async prefetchStart(language: string): Promise<void> {
    const query = languageQuery(language);
    this.prefetch("adult-channels", query).catch(() => {});
    const [first] = channelsOf(await this.prefetch("channels", query));
    if (first && !first.firstPage)
      await this.prefetch("items", pageQuery("channel", first.id, null, PAGE_SIZE, language));
  }

  endpointUrl(path: string, query: QueryParameters): string {
    const { baseAddress } = this.#options;
    const address = withParts(baseAddress, { path: `${baseAddress.path.replace(/\/$/, "")}/${path}` });
    const pairs = Symbol.iterator in query ? [...query] : Object.entries(query);
    return (pairs.length === 0 ? address : withQuery(address, pairs)).text;
  }

  requestHeaders(headers: Readonly<Record<string, string>>): HttpHeaders {
    const { platform } = this.#options;
    return Object.entries(platform === null ? headers : { ...headers, "X-Client-Platform": platform });
  }

  /** Tells the service of an event, in one request with all others of the next two seconds. */
  report(event: FeedEvent): void {
    this.#events.push(event);
    this.#eventTimer ??= this.#options.clock.after(EVENT_DELAY_MS, () => this.flushEvents());
  }

  flushEvents(): void {
    this.#eventTimer?.cancel();
    this.#eventTimer = null;
    const events = this.#events;
    this.#events = [];
    if (events.length === 0) return;
    const request = {
      method: "POST",
      url: this.endpointUrl("events", {}),
      headers: this.requestHeaders({ "Content-Type": "application/json" }),
      body: JSON.stringify({ events }),
    };
    logFailure(this.#send(request), "feed events: ");
  }

  async #get(url: string): Promise<JsonReply> {
    const headers = this.requestHeaders({ Accept: "application/json" });
    const { status, text } = await this.#send({ method: "GET", url, headers });
    try {
      const reply = membersOf(parseTypedJson(text));
      if (reply) return reply;
    } catch {
      // No JSON at all is as bad as no object.
    }
    throw new FeedException("bad body", status);
  }

  async #send(request: HttpRequest): Promise<{ status: number; text: string }> {
    try {
      const limits = { headTimeoutMs: TIMEOUT_MS, bodyTimeoutMs: TIMEOUT_MS };
      const response = await this.#options.http.send({ ...request, ...limits });
      if (response.status < 400) return { status: response.status, text: await response.text(LONGEST_REPLY) };
      response.close();
      throw new FeedException("http", response.status);
    } catch (error) {
      if (error instanceof FeedException) throw error;
      const code = error instanceof PlatformCallError ? error.code : errorText(error);
      throw new FeedException(code === "timeout" ? "timeout" : `network: ${code}`);
    }
  }
}

/** What goes with every request whose answer is in a language. */
export function languageQuery(language: string): Readonly<Record<string, string>> {
  return language === "" ? {} : { lang: language };
}

function pageQuery(name: string, id: string, cursor: string | null, limit: string, language: string) {
  return { [name]: id, ...(cursor ? { cursor } : {}), limit, ...languageQuery(language) };
}

function channelsOf(reply: JsonReply): readonly FeedChannel[] {
  if (!Array.isArray(reply.channels)) throw new FeedException("bad channels");
  const channels = listOf(reply.channels.slice(0, MAX_CHANNELS), FeedChannel.fromJson);
  const first = membersOf(reply.first_page);
  // The channels are worth having also without the page that came along.
  if (typeof first?.channel !== "string" || !Array.isArray(first.items)) return channels;
  const firstPage = parseFeedPage(first);
  return channels.map((channel) => (channel.id === first.channel ? channel.copyWith({ firstPage }) : channel));
}
