/*
 * Answers the HTTP routes of the feed and sends its media files. A handler checks the query, picks
 * the reply builder for the language and lets it shape the answer; bad input and unknown titles
 * become a CloudError. The two reply builders and the title search are made once, when the subject
 * is set up, and shared by all requests. The colour table is read synchronously at that moment, so
 * a missing or malformed file fails there and not during a request.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { CloudError } from "./cloud-error.ts";
import type { CloudRequest } from "./cloud-request.node.ts";
import { adultChannels, type CatalogueTitle, catalogue, type FeedLanguage } from "./feed-catalogue.ts";
import { FeedReplies } from "./feed-replies.ts";
import { sendFile } from "./send-file.node.ts";
import type { CloudReply, Subject } from "./subject.node.ts";
import { parseColours, TitleSearch } from "./title-search.ts";

/**
 * Found relative to this module, so the working directory does not matter.
 */
const folder = path.join(import.meta.dirname, "feed");

const LONGEST_QUESTION = 500;

/**
 * Also the list of what may be sent: an extension without a row here gets not_found, so a new sort
 * of media file needs one. The match is case-sensitive.
 */
const contentTypes: Readonly<Record<string, string>> = {
  ".webp": "image/webp",
  ".mp4": "video/mp4",
  ".m3u8": "application/vnd.apple.mpegurl",
  ".mpegts": "video/mp2t",
};

/** The content feed: what there is to watch and to read, with its pictures and clips. */
export const feed: Subject = (cloud) => {
  const inLanguage = (language: FeedLanguage) => new FeedReplies(language, (file) => cloud.mediaAddress(file));
  const [inChinese, inEnglish] = [inLanguage("zh"), inLanguage("en")];
  const titles = new TitleSearch(catalogue, JSON.parse(readFileSync(path.join(folder, "colours.json"), "utf8")));
  // "zh-CN" and "zh" both give Chinese; a missing or different language gives English.
  const replies = ({ query }: CloudRequest) => (query.get("lang")?.startsWith("zh") ? inChinese : inEnglish);
  // The first page has the same size as the default of /feed/items, where its next_cursor can be
  // used to go on. If no channel had the id "picks", page() would return null and the spread would
  // add nothing.
  return {
    "GET /feed/channels": (request) => ({
      channels: replies(request).channels(),
      first_page: { channel: "picks", ...replies(request).page("picks", null, 18) },
    }),
    "GET /feed/adult-channels": (request) => ({ channels: replies(request).channels(adultChannels) }),
    "GET /feed/items": (request) => {
      const { query } = request;
      const page = replies(request).page(query.get("channel") ?? "", query.get("cursor"), limitOf(request, 18));
      if (!page) throw new CloudError("bad_request");
      return page;
    },
    "GET /feed/search": (request) => replies(request).search(request.query.get("q") ?? "", limitOf(request, 10)),
    "GET /feed/related": (request) => replies(request).related(titleOf(request)),
    "GET /feed/preview": (request) => ({ preview: replies(request).preview(titleOf(request)) }),
    "GET /feed/episodes": (request) =>
      replies(request).episodes(titleOf(request), request.query.get("cursor"), limitOf(request, 30)),
    "GET /feed/resolve": (request) => ({ action: replies(request).action(titleOf(request)) }),
    // Taken, but not stored.
    "POST /feed/events": async (request) => void (await request.json()),
    // For the AI search, a web page. "hidden" says how many more there are for those who have confirmed their age.
    "GET /media/search": (request) => {
      const { query } = request;
      const colours = query.get("colours");
      const picture = colours === null ? null : parseColours(colours);
      const question = query.get("q") ?? "";
      // Leaving colours out is fine, but colours that parse to nothing are refused. A question of
      // exactly 500 characters still passes.
      if ((colours !== null && !picture) || question.length > LONGEST_QUESTION) throw new CloudError("bad_request");
      // Adult titles are searched too and taken out afterwards, because the difference is the
      // hidden count: 6 found with 1 adult gives 5 items and hidden 1. Only adult=1 shows them,
      // and then hidden is 0.
      const found = titles.find(question, picture);
      const shown = found.filter(({ adult }) => !adult || query.get("adult") === "1");
      return { items: replies(request).titles(shown), hidden: found.length - shown.length };
    },
    "GET /media/feed/:folder/:file": (request) => sendFeedFile(request, request.params.folder!, request.params.file!),
    "GET /media/feed/streams/:name/:file": (request) =>
      sendFeedFile(request, "streams", request.params.name!, request.params.file!),
  };
};

/**
 * Returns the catalogue's own object, which related() needs to leave the title itself out. A
 * missing id matches nothing and ends in not_found as well.
 */
function titleOf({ query }: CloudRequest): CatalogueTitle {
  const title = catalogue.find(({ id }) => id === query.get("id"));
  if (!title) throw new CloudError("not_found");
  return title;
}

function limitOf({ query }: CloudRequest, usual: number): number {
  // Only a missing limit takes the usual value. An empty one becomes 0 and is refused.
  const limit = Number(query.get("limit") ?? usual);
  if (!Number.isInteger(limit) || limit < 1 || limit > 100) throw new CloudError("bad_request");
  return limit;
}

function sendFeedFile(request: CloudRequest, ...names: readonly string[]): Promise<CloudReply> {
  const type = contentTypes[path.extname(names.at(-1)!)];
  // Each name must be word characters and hyphens with at most one extension, so "..", a slash or
  // an empty name never reaches path.join. "cat-tall.webp" passes, "a.b.mp4" does not.
  if (!type || !names.every((name) => /^[\w-]+(\.\w+)?$/.test(name))) throw new CloudError("not_found");
  return sendFile(request, { path: path.join(folder, ...names), type, maxAgeSeconds: 86_400 });
}
