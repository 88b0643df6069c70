import { sniffManifestKind } from "../downloads/hls/parse-playlist.ts";
import { unitIdentity } from "../downloads/hls/unit-identity.ts";
import type { MediaKind } from "../formats/media-kind.ts";
import type { ResourceReport, SniffBody } from "../platform/engine/engine-messages.ts";
import { keepNewest } from "../toolkit/keep-newest.ts";
import { isAdAddress, mediaKindOf, placeOf } from "./media-address.ts";
import { namesOf } from "./media-name.ts";
import type { PageAnswer, ShownMedium } from "./page-question.ts";
import { linesOf, qualitiesOf } from "./qualities.ts";
import { type Quality, SniffedItem, sniffClassOf } from "./sniffed-item.ts";
import { readStreamFacts, type StreamFacts } from "./stream-facts.ts";

/** A medium as a panel lists it. */
export interface FoundMedium {
  readonly item: SniffedItem;
  /** The player in the page that shows it; null while none is known. */
  readonly shown: ShownMedium | null;
}

/** A playlist whose text has to be asked for. */
export interface UnreadPlaylist {
  readonly id: string;
  readonly url: string;
  /** The playlist that names it, or itself. */
  readonly namedBy: string;
  readonly headers: ReadonlyMap<string, string>;
}

/** One address that may be a medium. */
interface Find {
  readonly id: string;
  /** The id of the address before redirects, which is the one that playlists name. */
  readonly askedId: string;
  readonly url: string;
  readonly askedUrl: string;
  /** See `placeOf`. */
  readonly place: string;
  readonly kind: MediaKind;
  readonly mimeType: string;
  readonly referer: string;
  readonly userAgent: string;
  /** The length of a file; null for playlists, whose own length says nothing about the film. */
  readonly size: number | null;
  /** Loaded by a script and not by a player: it may be a piece of a film. */
  readonly isByScript: boolean;
  readonly isProtected: boolean;
  readonly foundAt: number;
}

/** A page can load any number of media: the oldest ones make room. */
const MOST_FINDS = 100;
const MOST_REQUESTS = 500;
const MOST_PLAYLISTS = 100;
const MAX_URL_LENGTH = 4096;
/** No file is larger, whatever a server says. */
const MAX_SIZE = 2 ** 40;
/** Playlists of films are seldom longer. Each of these lengths counts as one to be read, since that holds up the app. */
const USUAL_LENGTH = 64 * 1024;
/** What is smaller is a sound, a decoration or a preview. */
const MIN_BYTES = { video: 300 * 1024, audio: 100 * 1024, live: 0 };
const MIN_SECONDS = 5;

/** Limits what a page can cause: it may happen `most` times at once, and then once every `pauseMs`. */
class Allowance {
  readonly #most: number;
  readonly #pauseMs: number;
  #left: number;
  #usedAt = 0;

  constructor(most: number, pauseMs: number) {
    this.#most = this.#left = most;
    this.#pauseMs = pauseMs;
  }

  /** `weight` is how often it counts. */
  use(now: number, weight = 1): boolean {
    this.#left = Math.min(this.#most, this.#left + (now - this.#usedAt) / this.#pauseMs);
    this.#usedAt = now;
    if (this.#left < weight) return false;
    this.#left -= weight;
    return true;
  }
}

/** The media of one document with all its frames, as its requests tell them. */
export class PageMedia {
  readonly #finds = new Map<string, Find>();
  readonly #facts = new Map<string, StreamFacts>();
  /** By the id of a request, the first report of it: the one before any redirect. */
  readonly #requests = new Map<string, ResourceReport>();
  /** The places, see `placeOf`, from which scripts load one file after the other. */
  readonly #series = new Map<string, true>();
  readonly #asked = new Set<string>();
  readonly #questions = new Allowance(20, 10_000);
  readonly #readings = new Allowance(MOST_PLAYLISTS, 500);
  /** Playlists that aren't shown before they are read. */
  readonly #unread = new Set<string>();

  knows(requestId: string): boolean {
    return this.#requests.has(requestId);
  }

  /** Takes the report of a request. True when there may be something new to show. */
  addReport(report: ResourceReport, now: number): boolean {
    const { url, method, failed, statusCode, requestId } = report;
    if (failed || method !== "GET" || !isReadable(url) || statusCode < 200 || statusCode >= 400) return false;
    const first = this.#requests.get(requestId ?? "") ?? report;
    if (requestId !== null) keepNewest(this.#requests, requestId, first, MOST_REQUESTS);
    const kind = statusCode < 300 ? mediaKindOf(report.mimeType ?? "", url) : null;
    return kind !== null && this.#add(kind, url, first, report, now);
  }

  /** Takes the body of a response, which may be a playlist whatever its type says. True when there may be news. */
  addBody({ requestId, url, text, truncated }: SniffBody, now: number): boolean {
    const request = this.#requests.get(requestId);
    if (!request || !isReadable(url)) return false;
    const id = unitIdentity(url);
    const known = this.#facts.get(id);
    // Live streams send theirs again every few seconds, until they end.
    if (known && !(known.live && text.includes("#EXT-X-ENDLIST"))) return false;
    if (sniffManifestKind(text) === null) {
      // What only calls itself a playlist is nothing that could be loaded.
      return known === undefined && this.#finds.get(id)?.kind === "hls" && this.#finds.delete(id);
    }
    const weight = Math.ceil(text.length / USUAL_LENGTH);
    const facts = this.#readings.use(now, weight) ? this.addPlaylist(id, url, text, truncated) : null;
    if (!facts) return false;
    keepNewest(this.#facts, unitIdentity(request.url), facts, 2 * MOST_PLAYLISTS);
    if (!this.#finds.has(id)) this.#add(facts.kind, url, request, request, now);
    return true;
  }

  /** Takes the text of a playlist. Null when it is none. */
  addPlaylist(id: string, url: string, text: string, isCut = false): StreamFacts | null {
    const facts = readStreamFacts(text, url, isCut);
    if (!facts) return null;
    keepNewest(this.#facts, id, facts, 2 * MOST_PLAYLISTS);
    // What scripts load beside a playlist are the pieces that it names.
    this.#drop((find) => find.kind === "file" && (find.isByScript || facts.places.has(find.place)));
    return facts;
  }

  /** Forgets what was found before this time: the page shows something else by now, without being a new document. */
  leaveBehind(before: number): void {
    this.#drop(({ foundAt }) => foundAt < before);
  }

  /** Playlists whose bodies the engine doesn't give. They aren't listed until `settle` was called for them. */
  takeUnread(now: number): UnreadPlaylist[] {
    const isVague = ({ kind, mimeType }: Find) => kind !== "file" && !/mpegurl|dash\+xml/i.test(mimeType);
    const unread = this.#takeNew(
      [...this.#finds.values()].filter(isVague).map((find) => unreadOf(find)),
      now,
    );
    for (const { id } of unread) this.#unread.add(id);
    return unread;
  }

  settle({ id }: UnreadPlaylist): void {
    this.#unread.delete(id);
  }

  /** Playlists that must be read to know how long the listed streams are, and whether they can be downloaded. */
  takeUnclear(now: number): UnreadPlaylist[] {
    const unclear = this.#listed().flatMap((find) => {
      const facts = this.#facts.get(find.id);
      if (find.kind === "file") return [];
      if (!facts?.master) return facts?.isWhole ? [] : unreadOf(find);
      const best = this.#partOf(facts) ? null : qualitiesOf(facts.master, null)[0]?.variant;
      return best ? unreadOf(find, best) : [];
    });
    return this.#takeNew(unclear, now);
  }

  /** What a person may want to have, the likeliest first. `answer` is what the page said of its players. */
  list(page: { url: string; title: string }, answer: PageAnswer | null): FoundMedium[] {
    const finds = this.#listed();
    const streams = finds.filter(({ kind }) => kind !== "file").length;
    // The newest first: a page that goes on for ever shows that one now.
    const found = finds.reverse().flatMap((find) => this.#describe(find, page, answer, streams === 1) ?? []);
    const taken = new Set<string>();
    return found
      .sort((a, b) => rankOf(b) - rankOf(a) || sizeOf(b) - sizeOf(a))
      .map(({ item, shown }) => {
        const names = namesOf({
          url: item.url,
          heading: (shown?.isPlaying && answer?.title) || shown?.heading || "",
          pageTitle: answer?.title || page.title,
        });
        const title = names.find((name) => !taken.has(name)) ?? names[0]!;
        taken.add(title);
        return { item: new SniffedItem({ ...item, title }), shown };
      });
  }

  #add(kind: MediaKind, url: string, first: ResourceReport, last: ResourceReport, now: number): boolean {
    if ([url, first.initiator ?? ""].some(isAdAddress)) return false;
    const isByScript = kind === "file" && !["Media", "Document"].includes(last.resourceType ?? "");
    const place = placeOf(url);
    const size = kind === "file" ? (last.totalLength ?? 0) : 0;
    // Some addresses differ only in what looks like a signature: as long as the files do, they are others.
    const id = unitIdentity(url) + (size > 0 ? ` ${size}` : "");
    if (kind === "file" && this.#isPiece(id, place, isByScript)) return false;
    const known = this.#finds.get(id);
    const find: Find = {
      id,
      url,
      place,
      kind,
      isByScript,
      askedId: unitIdentity(first.url),
      askedUrl: first.url,
      mimeType: last.mimeType ?? "",
      referer: headerOf(first, "referer"),
      userAgent: headerOf(first, "user-agent"),
      size: size > 0 && size < MAX_SIZE ? size : null,
      isProtected: last.protectedMedia || known?.isProtected === true,
      foundAt: now,
    };
    keepNewest(this.#finds, id, find, MOST_FINDS);
    return known?.isProtected !== find.isProtected;
  }

  /** Scripts load films piece by piece: beside a playlist, or many files from one folder. */
  #isPiece(id: string, place: string, isByScript: boolean): boolean {
    if (!isByScript) return [...this.#facts.values()].some(({ places }) => places.has(place));
    if (this.#facts.size > 0 || this.#series.has(place)) return true;
    const isBeside = (find: Find) => find.isByScript && find.place === place && find.id !== id;
    if ([...this.#finds.values()].filter(isBeside).length < 2) return false;
    keepNewest(this.#series, place, true, MOST_FINDS);
    this.#drop(isBeside);
    return true;
  }

  #drop(isUnwanted: (find: Find) => boolean): void {
    for (const find of this.#finds.values()) if (isUnwanted(find)) this.#finds.delete(find.id);
  }

  #takeNew(playlists: readonly UnreadPlaylist[], now: number): UnreadPlaylist[] {
    const fresh = playlists.filter(({ id }) => !this.#asked.has(id) && this.#questions.use(now));
    for (const { id } of fresh) this.#asked.add(id);
    return fresh;
  }

  /** All media but unread playlists, and those that belong to another medium. */
  #listed(): Find[] {
    const masters = [...this.#facts.values()].filter(({ parts }) => parts.size > 0);
    const isPart = ({ id, askedId }: Find) => masters.some(({ parts }) => parts.has(id) || parts.has(askedId));
    return [...this.#finds.values()].filter(
      (find) => !this.#unread.has(find.id) && !this.#facts.get(find.id)?.isSide && !isPart(find),
    );
  }

  /** A playlist of any quality of the stream: all qualities are equally long. Null while none has been read. */
  #partOf({ parts }: StreamFacts): StreamFacts | null {
    const known = [...parts].flatMap((id) => this.#facts.get(id) ?? []);
    return known.find(({ isSide, isWhole }) => isWhole && !isSide) ?? null;
  }

  #describe(find: Find, page: { url: string; title: string }, answer: PageAnswer | null, isOnly: boolean) {
    const { url, kind, size, mimeType, referer, userAgent } = find;
    const facts = this.#facts.get(find.id) ?? null;
    const stream = facts?.master ? this.#partOf(facts) : facts;
    const shown = answer?.players.find((player) => isShownBy(find, stream?.seconds ?? null, player, isOnly)) ?? null;
    const isEndless = shown?.seconds === Number.POSITIVE_INFINITY;
    const live = stream?.isWhole ? stream.live : isEndless;
    const seconds = stream?.seconds ?? (isEndless ? null : (shown?.seconds ?? null));
    if (!live && seconds !== null && seconds < MIN_SECONDS) return null;
    const refusal = find.isProtected ? "protected" : (stream?.refusal ?? (live ? "live" : null));
    const alone: Quality = {
      variant: null,
      bandwidth: null,
      size,
      refusal,
      isDefault: true,
      lines: linesOf(shown?.width ?? null, shown?.height ?? null) ?? linesNamedBy(url),
      isAudioOnly: facts?.hasPictures === false,
    };
    const offered = facts?.master ? qualitiesOf(facts.master, seconds) : [];
    const item = new SniffedItem({
      id: find.id,
      url,
      kind,
      mimeType,
      title: "",
      pageUrl: page.url,
      referer,
      userAgent,
      live,
      seconds,
      qualities: offered.length > 0 ? offered.map((one) => ({ ...one, refusal: refusal ?? one.refusal })) : [alone],
    });
    if (kind === "file" && seconds === null && size !== null && size < MIN_BYTES[sniffClassOf(item)]) return null;
    return { item, shown };
  }
}

function isReadable(url: string): boolean {
  return url.length <= MAX_URL_LENGTH && /^https?:/i.test(url);
}

function headerOf({ requestHeaders }: ResourceReport, name: string): string {
  for (const [key, value] of requestHeaders) if (key.toLowerCase() === name) return value.trim();
  return "";
}

function unreadOf({ id, url, referer, userAgent }: Find, part: string | null = null): UnreadPlaylist {
  const headers = new Map([
    ...(referer ? [["Referer", referer]] : []),
    ...(userAgent ? [["User-Agent", userAgent]] : []),
  ] as [string, string][]);
  return { id: part === null ? id : unitIdentity(part), url: part ?? url, namedBy: url, headers };
}

/** Players of scripts name no address: such a film is known by its length, or by being the only one. */
function isShownBy(find: Find, seconds: number | null, player: ShownMedium, isOnly: boolean): boolean {
  if (player.url === find.url || player.url === find.askedUrl) return true;
  if (find.kind === "file" || !player.url.startsWith("blob:")) return false;
  return seconds !== null && player.seconds !== null ? Math.abs(player.seconds - seconds) < 2 : isOnly;
}

/** "film-1080p.mp4" */
function linesNamedBy(url: string): number | null {
  const lines = /(?<!\d)(144|240|360|480|540|720|1080|1440|2160)p(?![a-z\d])/i.exec(url)?.[1];
  return lines === undefined ? null : Number(lines);
}

function rankOf({ item, shown }: FoundMedium): number {
  const isFilm = sniffClassOf(item) !== "audio";
  const canBeTaken = item.kind !== "dash" && item.qualities.some(({ refusal }) => refusal === null);
  return (shown?.isPlaying ? 8 : 0) + (isFilm ? 4 : 0) + (canBeTaken ? 2 : 0) + (item.kind === "file" ? 0 : 1);
}

function sizeOf({ item }: FoundMedium): number {
  return item.qualities[0]!.size ?? 0;
}
