import { recordOf } from "../base/record.ts";
import { listOf, membersOf } from "../formats/json.ts";
import { parseHttpsUrl, readFeedInt, readFeedNumber, readFeedText } from "./feed-values.ts";

/** A picture on a server. Its address is always an https one. */
export class FeedImage extends recordOf<{
  readonly urlText: string;
  readonly width: number | null;
  readonly height: number | null;
}>() {
  static fromJson(json: unknown): FeedImage | null {
    const { url, width, height } = membersOf(json) ?? {};
    const address = parseHttpsUrl(url);
    return address && new FeedImage({ urlText: address.text, width: readFeedInt(width), height: readFeedInt(height) });
  }

  toJson(): unknown {
    return { url: this.urlText, width: this.width ?? undefined, height: this.height ?? undefined };
  }
}

/** Wide pictures in several sizes. They are chosen by size, so those without one are left out. */
export function parseFeedImageList(json: unknown): readonly FeedImage[] {
  return listOf(json, FeedImage.fromJson).filter(({ width, height }) => (width ?? 0) >= 1 && (height ?? 0) >= 1);
}

/** A short clip that shows what a title is like. */
export class FeedPreview extends recordOf<{
  readonly url: string;
  readonly width: number | null;
  readonly height: number | null;
  /** In whole seconds. */
  readonly duration: number | null;
}>() {
  static fromJson(json: unknown): FeedPreview | null {
    const { url, width, height, duration } = membersOf(json) ?? {};
    const address = parseHttpsUrl(url);
    if (!address) return null;
    return new FeedPreview({
      url: address.text,
      width: readFeedInt(width),
      height: readFeedInt(height),
      duration: positive(duration),
    });
  }

  toJson(): unknown {
    const { url, width, height, duration } = this;
    return { url, width: width ?? undefined, height: height ?? undefined, duration: duration ?? undefined };
  }
}

/** What opening a title does. The app acts on "play", "read" and "url", and only where the target is a web address. */
export class FeedAction extends recordOf<{ readonly kind: string; readonly target: string }>() {
  static fromJson(json: unknown): FeedAction | null {
    const fields = membersOf(json);
    const [kind, target] = [readFeedText(fields?.kind), readFeedText(fields?.target)];
    return kind && target ? new FeedAction({ kind, target }) : null;
  }

  toJson(): unknown {
    return { kind: this.kind, target: this.target };
  }
}

interface FeedItemFields {
  readonly id: string;
  /** "movie", "series", "short", "anime", "novel", "comic", "article", "video", or one that is still unknown. */
  readonly kind: string;
  readonly title: string;
  readonly subtitle: string | null;
  readonly summary: string | null;
  /** The poster. */
  readonly image: FeedImage | null;
  readonly banner: readonly FeedImage[];
  /** In whole seconds. */
  readonly duration: number | null;
  readonly score: number | null;
  readonly badge: string | null;
  readonly tags: readonly string[];
  readonly source: string | null;
  readonly action: FeedAction | null;
  /** Only a title that has a total has a list of episodes. */
  readonly episodesTotal: number | null;
  readonly episodesUpdated: boolean;
  readonly preview: FeedPreview | null;
  /** Nothing that the app reads; it is kept as it came. */
  readonly extra: unknown;
  readonly year: number | null;
  readonly region: string | null;
  readonly genres: readonly string[];
  readonly adult: boolean;
}

const nothingMore: Omit<FeedItemFields, "id" | "kind" | "title"> = {
  subtitle: null,
  summary: null,
  image: null,
  banner: [],
  duration: null,
  score: null,
  badge: null,
  tags: [],
  source: null,
  action: null,
  episodesTotal: null,
  episodesUpdated: false,
  preview: null,
  extra: null,
  year: null,
  region: null,
  genres: [],
  adult: false,
};

/** One title of the feed: a film, a series, something to read. Its JSON reads back to an equal record. */
export class FeedItem extends recordOf<FeedItemFields>() {
  constructor(fields: Partial<FeedItemFields> & Pick<FeedItemFields, "id" | "kind" | "title">) {
    super({ ...nothingMore, ...fields });
  }

  static fromJson(json: unknown): FeedItem | null {
    const fields = membersOf(json);
    const [kind, title] = [readFeedText(fields?.kind), readFeedText(fields?.title)];
    if (!fields || typeof fields.id !== "string" || fields.id === "" || !kind || !title) return null;
    const episodes = membersOf(fields.episodes);
    const year = readFeedInt(fields.year);
    return new FeedItem({
      id: fields.id,
      kind,
      title,
      subtitle: readFeedText(fields.subtitle),
      summary: readFeedText(fields.summary),
      image: FeedImage.fromJson(fields.image),
      banner: parseFeedImageList(fields.banner),
      duration: positive(fields.duration),
      score: readFeedNumber(fields.score),
      badge: readFeedText(fields.badge),
      tags: listOf(fields.tags, (tag) => (typeof tag === "string" ? tag || null : null)),
      source: readFeedText(fields.source),
      action: FeedAction.fromJson(fields.action),
      episodesTotal: readFeedInt(episodes?.total),
      episodesUpdated: episodes?.updated === true,
      preview: FeedPreview.fromJson(fields.preview),
      extra: fields.extra ?? null,
      year: year !== null && year > 1800 && year < 3000 ? year : null,
      region: readFeedText(fields.region),
      genres: listOf(fields.genres, readFeedText),
      adult: fields.adult === true,
    });
  }

  toJson(): unknown {
    const { episodesTotal: total, episodesUpdated: updated } = this;
    return {
      id: this.id,
      kind: this.kind,
      title: this.title,
      subtitle: this.subtitle ?? undefined,
      summary: this.summary ?? undefined,
      image: this.image?.toJson(),
      banner: this.banner.length > 0 ? this.banner.map((image) => image.toJson()) : undefined,
      duration: this.duration ?? undefined,
      score: this.score ?? undefined,
      badge: this.badge ?? undefined,
      tags: this.tags,
      source: this.source ?? undefined,
      action: this.action?.toJson(),
      episodes: total === null ? undefined : { total, updated },
      preview: this.preview?.toJson(),
      extra: this.extra ?? undefined,
      year: this.year ?? undefined,
      region: this.region ?? undefined,
      genres: this.genres.length > 0 ? this.genres : undefined,
      adult: this.adult || undefined,
    };
  }
}

function positive(value: unknown): number | null {
  const number = readFeedInt(value);
  return number !== null && number >= 1 ? number : null;
}
