/*
 * Turns catalogue entries into the reply objects of the feed, in one language. Lists of titles
 * from paging, search and related titles all take their final shape in one private method, which
 * also asks for the action that opens the title. Texts are stored as pairs and narrowed to one
 * language only while a reply is built, and media paths go through the address function given at
 * construction. Cursors are plain offsets written as text, so nothing is remembered between calls
 * and one instance can serve many requests.
 */
import {
  adultChannels,
  type CatalogueChannel,
  type CatalogueTitle,
  catalogue,
  channels,
  type FeedLanguage,
} from "./feed-catalogue.ts";

/** Sizes of the pictures, in pixels. */
const poster = { width: 480, height: 720 };
const banner = { width: 1280, height: 720 };

/** What the feed says, in one language. */
export class FeedReplies {
  readonly #language: FeedLanguage;
  /** Makes a full address of a path on the media server. */
  readonly #address: (path: string) => string;

  constructor(language: FeedLanguage, address: (path: string) => string) {
    this.#language = language;
    this.#address = address;
  }

  channels(listed = channels): readonly object[] {
    return listed.map(({ id, icon, title }) => ({ id, icon, title: this.#pick(title) }));
  }

  /** Null for an unknown channel or cursor. */
  page(channelId: string, cursor: string | null, limit: number): object | null {
    // Channels of both lists are found here, although channels() lists only the first kind unless
    // told otherwise.
    const channel = [...channels, ...adultChannels].find(({ id }) => id === channelId);
    // No cursor means offset 0. "x" becomes NaN and "1.5" is no integer, so both end in null.
    const start = Number(cursor ?? 0);
    if (!channel || !Number.isSafeInteger(start) || start < 0) return null;
    const titles = titlesOf(channel);
    // With 40 titles and a limit of 18 the cursors run null, "18", "36", and the third page has 4
    // items and no next cursor. An offset past the end gives an empty last page.
    const end = start + limit;
    return { items: this.titles(titles.slice(start, end)), next_cursor: end < titles.length ? String(end) : null };
  }

  titles(titles: readonly CatalogueTitle[]): readonly object[] {
    return titles.map((title) => this.#title(title));
  }

  search(text: string, limit: number): object {
    const wanted = text.trim().toLowerCase();
    // Names in both languages are compared, whatever the language of the reply. Every name
    // includes the empty string, so blank text would match everything without the check below.
    const found = catalogue.filter(
      ({ title, adult }) => !adult && title.some((name) => name.toLowerCase().includes(wanted)),
    );
    return { items: wanted === "" ? [] : this.titles(found.slice(0, limit)) };
  }

  /** The titles that have most in common with this one. */
  related(title: CatalogueTitle): object {
    // A shared genre counts 2 and the same kind 1, so two shared genres (4) beat one with the same
    // kind (3). Genres are pairs compared by identity, so titles must share the same genre object,
    // not an equal copy.
    const likeness = ({ kind, genres }: CatalogueTitle) =>
      genres.filter((genre) => title.genres.includes(genre)).length * 2 + (kind === title.kind ? 1 : 0);
    // The title itself is left out by identity, so callers must pass the catalogue's own object.
    // Boolean() makes a missing adult mark equal to false.
    const others = catalogue.filter((other) => other !== title && Boolean(other.adult) === Boolean(title.adult));
    // Sorting is stable, so equal scores keep the catalogue's order, and filter has already made a
    // new array, so the catalogue stays as it was.
    const alike = others.filter((other) => likeness(other) > 0).sort((a, b) => likeness(b) - likeness(a));
    return { items: this.titles(alike.slice(0, 12)) };
  }

  episodes(title: CatalogueTitle, cursor: string | null, limit: number): object {
    const total = title.episodes ?? 0;
    // Unlike page(), this forgives a bad cursor: "x" and "-3" both start at 0, and "2.9" at 2.
    const start = Math.max(Math.trunc(Number(cursor ?? 0)) || 0, 0);
    const end = Math.min(start + limit, total);
    const items = Array.from({ length: Math.max(end - start, 0) }, (_, i) => {
      // Numbers count from 1 while cursors count from 0: with 32 episodes, cursor "30" gives
      // numbers 31 and 32.
      const no = start + i + 1;
      const isNew = title.continues && no === total;
      return { id: `${title.id}-${no}`, no, ...(isNew && { badge: this.#pick(["新", "New"]) }) };
    });
    return { items, next_cursor: end < total ? String(end) : null };
  }

  preview({ scene }: CatalogueTitle): object {
    return { url: this.#address(`/media/feed/clips/${scene}.mp4`), width: 512, height: 288, duration: 12 };
  }

  action({ article, scene, streams }: CatalogueTitle): object {
    // An article takes precedence over anything playable. encodeURI also escapes a percent sign,
    // so article addresses must be stored unescaped.
    if (article) return { kind: "read", target: encodeURI(this.#pick(article)) };
    const path = streams ? `streams/${scene}/master.m3u8` : `clips/${scene}.mp4`;
    return { kind: "play", target: this.#address(`/media/feed/${path}`) };
  }

  #title(title: CatalogueTitle): object {
    const {
      id,
      kind,
      scene,
      genres,
      tags = [],
      star,
      year,
      region,
      score,
      minutes,
      badge,
      source,
      episodes,
      continues,
    } = title;
    // Exact seconds win over minutes; 95 minutes alone become 5700. With neither, the duration
    // stays undefined and drops out of the JSON.
    const seconds = title.seconds ?? (minutes === undefined ? undefined : minutes * 60);
    const pictures = `/media/feed/pictures/${scene}`;
    return {
      id,
      kind,
      title: this.#pick(title.title),
      summary: this.#pick(title.summary),
      image: { url: this.#address(`${pictures}-tall.webp`), ...poster },
      banner: [{ url: this.#address(`${pictures}-wide.webp`), ...banner }],
      duration: seconds,
      score,
      badge: badge && this.#pick(badge),
      tags: [...tags, ...(star ? [starring(star)] : [])].map((tag) => this.#pick(tag)),
      source: source && this.#pick(source),
      action: this.action(title),
      episodes: episodes === undefined ? undefined : { total: episodes, updated: continues === true },
      year,
      region: region && this.#pick(region),
      genres: genres.map((genre) => this.#pick(genre)),
      adult: title.adult,
    };
  }

  #pick(texts: readonly [zh: string, en: string]): string {
    return texts[this.#language === "zh" ? 0 : 1];
  }
}

/**
 * Keeps the order of the pair, Chinese first, because #pick chooses by position.
 */
function starring([chinese, english]: readonly [zh: string, en: string]): readonly [zh: string, en: string] {
  return [`${chinese} 主演`, `With ${english}`];
}

function titlesOf(channel: CatalogueChannel): readonly CatalogueTitle[] {
  return catalogue.filter((title) => channel.holds(title));
}
