/*
 * Checks how the playlists of a stream become a plan of units and their order, and which streams
 * are refused. The playlists are plain strings served by a fake fetch, so a test controls both the
 * text and the address that a redirect would lead to. The plan is then compared by its addresses,
 * fingerprints, start values or order. Refusals run through the same path from a table and must
 * all fail in the same way, apart from the message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { DownloadJob } from "../download-engine.ts";
import { resolveHlsManifest } from "./hls-plan.node.ts";
import type { HlsPlan } from "./hls-unit.node.ts";

const site = "https://site.example/film/";

/** Plans a stream whose playlists are given by their addresses; `moved` says where some of them are found. */
function plan(
  playlists: Readonly<Record<string, string>>,
  options: { hints?: DownloadJob["hints"]; moved?: Readonly<Record<string, string>>; url?: string } = {},
): Promise<HlsPlan> {
  const { hints = {}, moved = {}, url = `${site}index.m3u8` } = options;
  const job = { id: "1-1", url, kind: "hls", hints, outputFile: "", jobDirectory: "" };
  // Looks for the full address first, then for the part after `site`. An address that isn't listed
  // fails the test, so this also proves which playlists are asked for.
  return resolveHlsManifest(job, async (asked) => {
    const text = playlists[asked] ?? playlists[asked.replace(site, "")];
    assert.ok(text !== undefined, `nobody has ${asked}`);
    return { text: `#EXTM3U\n${text}`, url: moved[asked] ?? asked };
  });
}

/**
 * Has no end mark, so that a test can use it as a live stream or put further parts behind it.
 */
const segments = "#EXTINF:4,\n1.ts?token=a\n#EXTINF:4,\n2.ts\n";
const end = "#EXT-X-ENDLIST";
const film = segments + end;
const urlsOf = ({ units }: HlsPlan) => units.map(({ url }) => url);

test("the quality with the most bits is taken, or the one that was chosen, under its newest address", async () => {
  // The better quality stands second, so taking the first one would fail.
  const master = `#EXT-X-STREAM-INF:BANDWIDTH=1\nlow/a.m3u8?sign=2\n#EXT-X-STREAM-INF:BANDWIDTH=2\nhigh/a.m3u8`;
  const playlists = { "index.m3u8": master, "low/a.m3u8?sign=2": film, "high/a.m3u8": film };
  assert.equal(urlsOf(await plan(playlists))[0], `${site}high/1.ts?token=a`);
  // The hint carries the old signature, but only `sign=2` can be fetched. The variant is found by
  // host and path, and its listed address is used.
  const hints = { variant: `${site}low/a.m3u8?sign=1` };
  assert.equal(urlsOf(await plan(playlists, { hints }))[0], `${site}low/1.ts?token=a`);
});

test("a film is known again under fresh signatures and from another machine, not in another quality", async () => {
  const fingerprints = async (text: string, moved = {}) =>
    (await plan({ "index.m3u8": text + end }, { moved })).units.map(({ fingerprint }) => fingerprint);
  const text = '#EXT-X-KEY:METHOD=AES-128,URI="key?X-Amz-Date=1&id=7"\n#EXTINF:1,\na.ts?q=2&TOKEN=1\n';
  const first = await fingerprints(text);
  // The dates and tokens change, and the token also changes its case and its place in the query.
  // None of this may alter a fingerprint.
  assert.deepEqual(await fingerprints(text.replace("Date=1", "Date=2").replace("q=2&TOKEN=1", "token=2&q=2")), first);
  // After a redirect the units are loaded from the new machine, but their fingerprints come from
  // the names under the address that was asked for.
  const moved = { [`${site}index.m3u8`]: "https://edge-7.example/x/index.m3u8" };
  assert.deepEqual(await fingerprints(text, moved), first);
  assert.equal(urlsOf(await plan({ "index.m3u8": film }, { moved }))[1], "https://edge-7.example/x/2.ts");
  // `q` is no signature, so another value means other content.
  assert.notDeepEqual(await fingerprints(text.replace("q=2", "q=3")), first);
  assert.doesNotMatch(first.join(), /id=7|q=2/, "a parameter may be a secret");
});

test("what opens a part is loaded once and comes again where the part does", async () => {
  const part = (name: string) => `#EXT-X-MAP:URI="${name}"\n${segments}`;
  const { units, order } = await plan({ "index.m3u8": part("a") + part("b") + part("a") + end });
  // Units 0 and 3 are the openings "a" and "b". The second segment of a part adds no opening
  // because it has the same one as its predecessor; the third part finds "a" by its fingerprint
  // and puts 0 into the order again.
  assert.deepEqual(order, [0, 1, 2, 3, 4, 5, 0, 6, 7]);
  assert.deepEqual(
    units.filter(({ isInit }) => isInit).map(({ url }) => url),
    [`${site}a`, `${site}b`],
  );
});

test("a segment without a start value is encrypted with its number", async () => {
  // The numbers are 2^64 - 2 and 2^64 - 1, which a double can't hold exactly; they have to stay
  // bigints up to here.
  const { units } = await plan({
    "index.m3u8": `#EXT-X-MEDIA-SEQUENCE:18446744073709551614\n#EXT-X-KEY:METHOD=AES-128,URI="k"\n${film}`,
  });
  // The number fills the last 8 of the 16 bytes, highest byte first.
  assert.deepEqual(
    units.map(({ iv }) => iv!.toHex()),
    ["0000000000000000fffffffffffffffe", "0000000000000000ffffffffffffffff"],
  );
});

/**
 * The sound counts as separate because its group is the variant's and it has an address of its
 * own.
 */
const sound = '#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",URI="a.m3u8"\n#EXT-X-STREAM-INF:AUDIO="a"\nb.m3u8';
/**
 * Exactly as many segments as are allowed. One more is too long a list; an opening instead passes
 * that check but makes 100,001 units.
 */
const many = "#EXTINF:1,\na.ts\n".repeat(100_000);
/**
 * Without an address of its own, a playlist is served as index.m3u8, so the list of lists simply
 * names itself. In the last case each segment repeats a folder of 200,000 characters, which passes
 * the limit of 128 Mi characters by the 671st segment at the latest.
 */
const refusals: [what: string, playlist: string, message: RegExp, url?: string][] = [
  ["a live stream", `#EXT-X-PLAYLIST-TYPE:VOD\n${segments}`, /直播流/],
  ["a stream without segments", end, /没有分片/],
  ["a stream that is too long", `${many}#EXTINF:1,\na.ts\n${end}`, /分片数超过上限/],
  ["a stream with too many parts", `#EXT-X-MAP:URI="i"\n${many}${end}`, /下载单元数超过上限/],
  ["a protected stream", `#EXT-X-KEY:METHOD=SAMPLE-AES,URI="k"\n${film}`, /受保护/],
  ["separate sound", sound, /音视频分开/],
  ["a list of lists", "#EXT-X-STREAM-INF:BANDWIDTH=1\nindex.m3u8", /还是主清单/],
  ["a list of nothing", "#EXT-X-STREAM-INF:BANDWIDTH=1", /没有档位/],
  ["a key without an address", `#EXT-X-KEY:METHOD=AES-128\n${film}`, /缺密钥地址/],
  ["a key that isn't on the web", `#EXT-X-KEY:METHOD=AES-128,URI="file:///etc/passwd"\n${film}`, /不是 http/],
  ["a segment on this machine", `#EXTINF:1,\nhttp://0x7f.1:631/\n${end}`, /本机或局域网/],
  ["a key in the local network", `#EXT-X-KEY:METHOD=AES-128,URI="http://[fd00::1]/k"\n${film}`, /本机或局域网/],
  ["a quality in the local network", "#EXT-X-STREAM-INF:BANDWIDTH=1\nhttp://router.local/a.m3u8", /本机或局域网/],
  ["a long stream in endless folders", many + end, /地址太长/, site + "a/".repeat(100_000)],
];
for (const [what, playlist, message, url = `${site}index.m3u8`] of refusals) {
  test(`${what} is refused`, async () => {
    // The object is compared property by property, and a regular expression in it is matched
    // against the text. None of these refusals may be retried.
    await assert.rejects(plan({ [url]: playlist }, { url }), { kind: "unsupported", retryable: false, message });
  });
}

test("a playlist of the local network may name what lies there", async () => {
  const url = "http://192.168.1.2/a.m3u8";
  const playlist = `#EXTINF:1,\nhttp://192.168.1.3/a.ts\n${end}`;
  assert.deepEqual(urlsOf(await plan({ [url]: playlist }, { url })), ["http://192.168.1.3/a.ts"]);
});
