import { membersOf } from "../formats/json.ts";
import { FeedItem } from "./feed-item.ts";
import { readFeedText } from "./feed-values.ts";

/** How a page wants a title to be opened. */
export type HostFeedMode = "play" | "detail";

const MAX_ID = 256;
const MAX_REGION = 24;
const MAX_GENRE = 12;
const MAX_GENRES = 6;

/**
 * What a page may say of a title. It doesn't decide what opening it does. "adult" only ever keeps a title out of lists:
 * without it, those that are for adults would turn up in the watch history.
 */
const allowedKeys = [
  "title",
  "kind",
  "subtitle",
  "summary",
  "image",
  "banner",
  "duration",
  "score",
  "badge",
  "tags",
  "episodes",
  "year",
  "region",
  "genres",
  "adult",
];

/** Reads a web page's request to open a title of the feed; null when it must be refused. */
export function parseOpenContentRequest(json: unknown): { item: FeedItem; mode: HostFeedMode } | null {
  const request = membersOf(json);
  const id = readFeedText(request?.id);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused.
  if (!request || !id || id.length > MAX_ID || /[\s\x00-\x1f]/.test(id)) return null;
  const { mode = "detail" } = request;
  if (mode !== "play" && mode !== "detail") return null;

  const given = membersOf(request.item) ?? {};
  const fields = Object.fromEntries(
    allowedKeys.filter((key) => Object.hasOwn(given, key)).map((key) => [key, given[key]]),
  );
  if ((readFeedText(fields.region)?.length ?? 0) > MAX_REGION) delete fields.region;
  if (Array.isArray(fields.genres)) fields.genres = fields.genres.filter(isShortGenre).slice(0, MAX_GENRES);
  const item = FeedItem.fromJson({
    ...fields,
    id,
    title: readFeedText(fields.title) ?? id,
    kind: readFeedText(fields.kind) ?? "video",
  });
  return item && { item, mode };
}

function isShortGenre(genre: unknown): boolean {
  const text = readFeedText(genre);
  return text !== null && text.length <= MAX_GENRE;
}
