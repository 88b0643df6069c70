/*
 * Plays made-up engine reports and response bodies into a `PageMedia` and checks what it lists.
 * `report` makes one request, `pageWith` feeds a series of them in order, and `namesIn` reduces
 * the list to short addresses. Two tables give one test per row; the tests after them cover
 * players, questions about playlists, and limits. The time passed in is 0 throughout, so
 * allowances never refill and only their starting amounts count.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ResourceReport, SniffBody } from "../platform/engine/engine-messages.ts";
import { PageMedia } from "./page-media.ts";
import type { PageAnswer, ShownMedium } from "./page-question.ts";

const site = "https://films.example/";
const MB = 1024 * 1024;
const page = { url: `${site}watch`, title: "A night - Films" };
/**
 * Gives each report an id of its own. A repeated id means a redirect to `PageMedia`, which keeps
 * the first report under it; the redirect case sets "r" twice for that reason.
 */
let requests = 0;

/** What the engine says of one request: by default of a film that the page's player loads. */
function report(name: string, fields: Partial<ResourceReport> = {}): ResourceReport {
  // The defaults make a 5 MB video loaded by a player, well above the 300 KB under which a video
  // of unknown length is dropped. `fields` is spread last, so a case overrides just what it is
  // about.
  return new ResourceReport({
    url: new URL(name, site).href,
    method: "GET",
    statusCode: 200,
    mimeType: "video/mp4",
    contentLength: 0,
    requestHeaders: new Map([["referer", page.url]]),
    isMainFrame: false,
    failed: false,
    protectedMedia: false,
    resourceType: "Media",
    requestId: `${++requests}`,
    initiator: null,
    frameId: null,
    documentId: "1",
    isTopFrame: true,
    fromServiceWorker: false,
    totalLength: 5 * MB,
    navigationId: null,
    ...fields,
  });
}

interface Load extends Partial<ResourceReport> {
  /** The body that follows. */
  readonly text?: string;
  readonly truncated?: boolean;
}

/** A page that has loaded these, in their order. */
function pageWith(loads: readonly (readonly [name: string, load?: Load])[]): PageMedia {
  const media = new PageMedia();
  for (const [name, { text, truncated = false, ...fields } = {}] of loads) {
    // A load with a text but no type of its own is sent as a playlist. A case that names a type
    // keeps it, as the one with a playlist sent as text/html does.
    const isList = text !== undefined && fields.mimeType === undefined;
    const sent = report(name, { ...(isList && { mimeType: "application/vnd.apple.mpegurl" }), ...fields });
    // The report has to go before the body: `addBody` refuses a body whose request it doesn't
    // know.
    media.addReport(sent, 0);
    const { requestId, url, statusCode, mimeType } = sent;
    const body = { requestId: requestId!, url, statusCode, mimeType, text: text ?? "", truncated };
    if (text !== undefined) media.addBody(new SniffBody(body), 0);
  }
  return media;
}

/**
 * A name with a colon is taken as a whole address, which lets tests pass "blob:" ones. By default
 * the player fills the page and is paused.
 */
const player = (name: string, fields: Partial<ShownMedium> = {}): ShownMedium => ({
  url: name.includes(":") ? name : site + name,
  seconds: 60,
  isPlaying: false,
  width: 1280,
  height: 720,
  box: { x: 0, y: 0, width: 1, height: 1 },
  heading: "",
  ...fields,
});
const answerOf = (...players: ShownMedium[]): PageAnswer => ({ title: "", players });

const namesIn = (media: PageMedia, answer: PageAnswer | null = null) =>
  media.list(page, answer).map(({ item }) => item.url.replace(site, ""));

/**
 * Twenty pieces of 6 seconds make 120 seconds. Without an end mark the playlist counts as live, so
 * cases add `#EXT-X-ENDLIST` when they mean a finished film.
 */
const segments = (ending: string, count = 20) =>
  `#EXTM3U\n${Array.from({ length: count }, (_, index) => `#EXTINF:6,\ns${index}.${ending}\n`).join("")}`;
const film = `${segments("ts")}#EXT-X-ENDLIST`;
/**
 * Two qualities with pictures and one with sound only. Their addresses match the playlists that
 * other loads send, apart from the token, which must not keep them apart.
 */
const master = [
  "#EXTM3U",
  "#EXT-X-STREAM-INF:BANDWIDTH=8000000,RESOLUTION=1920x800\nhigh.m3u8?token=1",
  "#EXT-X-STREAM-INF:BANDWIDTH=800000,RESOLUTION=640x360\nlow.m3u8",
  '#EXT-X-STREAM-INF:BANDWIDTH=64000,CODECS="mp4a.40.2"\nsound.m3u8',
].join("\n");
/**
 * A type that tells nothing, so that the address has to decide.
 */
const bytes = { mimeType: "application/octet-stream" };
/**
 * Neither "Media" nor "Document", so a file loaded this way may be taken for a piece of a film.
 */
const byScript = { resourceType: "Fetch" };
const ad = "https://ad.doubleclick.net/film.mp4";

/**
 * The order of `found` counts too. Among media of equal rank and size the newest comes first,
 * which is why "b.MP4?x=1" stands before "a".
 */
const cases: [what: string, loads: Parameters<typeof pageWith>[0], found: string[]][] = [
  [
    "files by their type or, without a telling one, by their address",
    [["a"], ["b.MP4?x=1", bytes]],
    ["b.MP4?x=1", "a"],
  ],
  [
    "nothing in pictures, pages and scripts",
    [
      ["a.mp4", { mimeType: "text/html" }],
      ["b", { mimeType: "image/png" }],
    ],
    [],
  ],
  [
    "no failures, forms and local data",
    [
      ["a.mp4", { statusCode: 404 }],
      ["b.mp4", { failed: true }],
      ["c.mp4", { method: "POST" }],
      ["data:video/mp4;base64,AAAA"],
    ],
    [],
  ],
  ["a file once, under its newest signature", [["a.mp4?token=1"], ["a.mp4?token=2"]], ["a.mp4?token=2"]],
  [
    "a file where redirects have led",
    [
      ["go", { requestId: "r", statusCode: 302, mimeType: "" }],
      ["a.mp4", { requestId: "r" }],
    ],
    ["a.mp4"],
  ],
  [
    "no sounds of buttons and no previews",
    [
      ["click.mp3", { mimeType: "audio/mpeg", totalLength: 20_000 }],
      ["hover.mp4", { totalLength: 200_000 }],
    ],
    [],
  ],
  ["no advertising, from any place", [[ad], ["ads/a.mp4"], ["a.mp4", { initiator: "https://ads.example.com" }]], []],
  [
    "a stream instead of its qualities and pieces",
    [
      ["s0.ts", { mimeType: "video/mp2t" }],
      ["film.m3u8", { text: master }],
      ["high.m3u8?token=2", { text: film }],
      ["s1.mp4", byScript],
    ],
    ["film.m3u8"],
  ],
  [
    "no pieces that a player loads like films",
    [["s0.mp4"], ["film.m3u8", { text: `${segments("mp4")}#EXT-X-ENDLIST` }], ["s1.mp4"]],
    ["film.m3u8"],
  ],
  [
    "no pieces without a playlist",
    [
      ["p/1.mp4", byScript],
      ["p/2.mp4", byScript],
      ["p/3.mp4", byScript],
    ],
    [],
  ],
  ["a playlist behind a type that hides it", [["list?id=3", { mimeType: "text/html", text: film }]], ["list?id=3"]],
  ["no playlist that only calls itself one", [["radio.m3u8", { text: "http://radio.example/" }]], []],
  [
    "no subtitles and previews",
    [
      ["subtitles.m3u8", { text: segments("vtt") }],
      ["seek.m3u8", { text: `${segments("jpg")}#EXT-X-IMAGES-ONLY` }],
    ],
    [],
  ],
  ["no clip that is too short", [["clip.m3u8", { text: `#EXTM3U\n#EXTINF:4,\na.ts\n#EXT-X-ENDLIST` }]], []],
  [
    "files that only signatures tell apart",
    [["get?key=1"], ["get?key=2", { totalLength: 4 * MB }]],
    ["get?key=1", "get?key=2"],
  ],
  ["streams whose pieces pass for pictures", [["a.m3u8", { text: `${segments("jpg")}#EXT-X-ENDLIST` }]], ["a.m3u8"]],
  [
    "DASH streams",
    [
      ["a.mpd", { mimeType: "application/dash+xml", text: "<MPD type='static'>" }],
      ["v.mp4", byScript],
    ],
    ["a.mpd"],
  ],
];
for (const [what, loads, found] of cases) {
  test(`a page shows ${what}`, () => assert.deepEqual(namesIn(pageWith(loads)), found));
}

test("a stream has its qualities, with sizes by its length, as soon as one playlist tells it", () => {
  const [found] = pageWith([
    ["film.m3u8", { text: master }],
    ["low.m3u8", { text: film }],
  ]).list(page, null);
  // Only the low quality was read, yet its 120 seconds hold for all: 8000000 bits per second × 120
  // / 8 gives 120000000 bytes, 800000 gives 12000000 and 64000 gives 960000. The picture of
  // 1920x800 counts as 1080 lines.
  assert.deepEqual(
    found!.item.qualities.map(({ lines, size, isAudioOnly }) => [lines, size, isAudioOnly]),
    [
      [1080, 120_000_000, false],
      [360, 12_000_000, false],
      [null, 960_000, true],
    ],
  );
});

/**
 * Each row gives the refusal expected of the first quality. Order matters in two of them: an ended
 * playlist replaces the live one sent before it, and protection stays on a file although its last
 * report no longer mentions it.
 */
const refusals: [what: string, loads: Parameters<typeof pageWith>[0], refusal: string | null][] = [
  ["a film can be downloaded", [["a.m3u8", { text: film }]], null],
  ["a live stream can't", [["a.m3u8", { text: segments("ts") }]], "live"],
  [
    "one in several qualities neither",
    [
      ["a.m3u8", { text: master }],
      ["low.m3u8", { text: segments("ts") }],
    ],
    "live",
  ],
  [
    "one that has ended since can",
    [
      ["a.m3u8", { text: segments("ts") }],
      ["a.m3u8", { text: film }],
    ],
    null,
  ],
  [
    "a long one isn't live because the engine has cut its text",
    [["a.m3u8", { text: segments("ts"), truncated: true }]],
    null,
  ],
  ["a protected file can't", [["a.mp4"], ["a.mp4", { protectedMedia: true }], ["a.mp4"]], "protected"],
  [
    "a protected stream can't",
    [["a.m3u8", { text: film.replace("#EXTINF", '#EXT-X-KEY:METHOD=SAMPLE-AES,URI="k"\n#EXTINF') }]],
    "protected",
  ],
];
for (const [what, loads, refusal] of refusals) {
  test(what, () => {
    const { kind, qualities } = pageWith(loads).list(page, null)[0]!.item;
    // A file keeps the 5 MB of its report. The streams here have no size, since a playlist's own
    // length says nothing about the film.
    assert.deepEqual([qualities[0]!.refusal, qualities[0]!.size], [refusal, kind === "file" ? 5 * MB : null]);
  });
}

test("players tell what plays, how long it is and what it is called", () => {
  const media = pageWith([
    ["a.mp4", { totalLength: 9 * MB }],
    ["b.mp4"],
    ["short.mp4"],
    ["radio", { mimeType: "audio/mpeg" }],
  ]);
  // The heading has stray white space that must go, 3 seconds is below the minimum of 5, and an
  // endless length marks the radio as live.
  const answer = answerOf(
    player("b.mp4", { isPlaying: true, heading: " The\n film " }),
    player("short.mp4", { seconds: 3 }),
    player("radio", { seconds: Number.POSITIVE_INFINITY, width: 0, height: 0 }),
  );
  // The playing film ranks first, then the other film, then the sound. "short.mp4" is missing. The
  // radio is named by its address because "a.mp4" has already taken the page's title.
  assert.deepEqual(
    media.list(page, answer).map(({ item }) => [item.title, item.seconds, item.live, item.qualities[0]!.lines]),
    [
      ["The film", 60, false, 720],
      ["A night - Films", null, false, null],
      ["radio", null, true, null],
    ],
  );
});

test("a film that a script puts together is known by its length", () => {
  const long = `${segments("ts", 40)}#EXT-X-ENDLIST`;
  const media = pageWith([
    ["a.m3u8", { text: long }],
    ["b.m3u8", { text: film }],
  ]);
  // A blob address names no playlist, so length decides: 120.5 is within 2 seconds of the 120 of
  // "b.m3u8" and far from the 240 of "a.m3u8".
  const [first] = media.list(page, answerOf(player(`blob:${site}1`, { seconds: 120.5, isPlaying: true })));
  assert.equal(first!.item.url, `${site}b.m3u8`);
});

test("only the playlists are asked for that the engine hasn't given, and each once", () => {
  const media = pageWith([
    ["a.m3u8", bytes],
    ["b.m3u8", { text: master }],
    ["c.m3u8", { text: film, truncated: true }],
  ]);
  const urlsOf = (playlists: readonly { url: string }[]) => playlists.map(({ url }) => url.replace(site, ""));
  const unread = media.takeUnread(0);
  // The names are read after `takeUnread`, which hides "a.m3u8" until it is settled. Its type is
  // vague and no body came, so it alone is asked for.
  assert.deepEqual([urlsOf(unread), namesIn(media)], [["a.m3u8"], ["c.m3u8", "b.m3u8"]]);
  media.addPlaylist(unread[0]!.id, unread[0]!.url, film);
  media.settle(unread[0]!);
  assert.ok(namesIn(media).includes("a.m3u8"));
  // The master needs one of its qualities read, and the best is chosen; "c.m3u8" was cut, so it is
  // asked for itself. "a.m3u8" is complete by now.
  assert.deepEqual(urlsOf(media.takeUnclear(0)), ["high.m3u8?token=1", "c.m3u8"]);
  assert.deepEqual([...media.takeUnread(0), ...media.takeUnclear(0)], []);
});

test("a manifest that begins again and again holds up nobody", () => {
  // A million characters of openings without an end: a reader that searched on from each of them
  // would take time that grows with the square of the length.
  const facts = new PageMedia().addPlaylist("a", `${site}a.mpd`, "<MPD ".repeat(200_000));
  assert.deepEqual([facts?.kind, facts?.seconds], ["dash", null]);
});

test("a page that names thousands of media, sizes and titles stays small and readable", () => {
  const media = new PageMedia();
  for (let index = 0; index < 5000; index++) {
    // Addresses over 4096 characters are refused, so the last one taken is number 4061. Sizes are
    // 0 or at least 2 ** 40, and both count as unknown.
    media.addReport(report(`${index}/a.mp4?q=${"x".repeat(index)}`, { totalLength: index * 2 ** 40 }), 0);
  }
  // Starts with a mark that reverses the direction of text and a null character; neither may reach
  // the title.
  const title = `\u202e\u0000Free\n\n${"long ".repeat(99_999)}`;
  const found = media.list({ ...page, title }, null);
  // The limit on finds: older ones have made room for the newest 100.
  assert.equal(found.length, 100);
  for (const { item } of found) {
    assert.ok(item.url.length < 4200 && item.title.length <= 120);
    assert.equal(item.qualities[0]!.size, null);
  }
  assert.match(found[0]!.item.title, /^Free long long .*…$/);
});
