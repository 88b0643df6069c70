/*
 * Checks the playlist reader from three sides: small handwritten texts for single rules, one huge
 * playlist for the cost of resolving addresses, and the fixtures of `m3u8-parser` for agreement
 * with another reader. Most handwritten media playlists go through `parseMedia`, which adds the
 * header and the shared `base`. The tests share no changing state, so their order doesn't matter.
 * The last one needs the fixtures of the installed package on the disk.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { domainToASCII } from "node:url";
// @ts-expect-error: it has no types.
import { Parser } from "m3u8-parser";
import {
  allSegmentsClear,
  isMasterPlaylist,
  type MasterPlaylist,
  type MediaPlaylist,
  rankVariants,
} from "./hls-playlist.ts";
import { parsePlaylist, sniffManifestKind } from "./parse-playlist.ts";
import { resolvePlaylistUri } from "./playlist-uri.ts";

/**
 * The query belongs to the playlist alone: a relative reference replaces it, so `token=a` is in
 * none of the addresses expected below.
 */
const base = "https://cdn.example/films/1/index.m3u8?token=a";

/**
 * The cast is unchecked. It holds as long as no line starts with `#EXT-X-STREAM-INF`, which would
 * make the result a master playlist.
 */
function parseMedia(...lines: string[]): MediaPlaylist {
  return parsePlaylist(["#EXTM3U", ...lines].join("\n"), base) as MediaPlaylist;
}

/**
 * A byte order mark and blank lines may come before the header, and an XML comment that mentions
 * `<MPD>` doesn't count as the root. The last text has its header just behind the 4000 characters
 * that are looked at.
 */
const kinds: [text: string, kind: string | null][] = [
  ["\uFEFF \r\n\n#EXTM3U\n", "hls"],
  ['<?xml version="1.0"?>\n<!-- <MPD> -->\n<MPD xmlns="">', "dash"],
  ["<mpdx>", null],
  ["<!-- no end", null],
  ["#extm3u", null],
  [`${" ".repeat(4000)}#EXTM3U`, null],
];
for (const [text, kind] of kinds) {
  test(`${JSON.stringify(text.slice(0, 30))} is ${kind ?? "no playlist"}`, () => {
    assert.equal(sniffManifestKind(text), kind);
  });
}

test("segments know their key, their init section and their place in a file", () => {
  // The sequence number is 2^53 + 1, which a plain number can't hold. Of the three keys the middle
  // one has to win: it replaces the protected one before it, and the protected one after it
  // doesn't displace it.
  const playlist = parseMedia(
    "#EXT-X-MEDIA-SEQUENCE:9007199254740993",
    '#EXT-X-MAP:URI="init.mp4",BYTERANGE="700@20"',
    '#EXT-X-KEY:METHOD=SAMPLE-AES,URI="skd://drm",KEYFORMAT="com.apple.streamingkeydelivery"',
    '#EXT-X-KEY:METHOD=AES-128,URI="key?a=1,2",IV=0x1,KEYFORMAT="identity"',
    '#EXT-X-KEY:METHOD=SAMPLE-AES,URI="data:,x",KEYFORMAT="urn:uuid:1"',
    "#EXTINF:4.5,a title, 9",
    "#EXT-X-BYTERANGE:1000@0",
    "all.mp4",
    "#EXTINF:no number",
    "ftp://elsewhere/lost.mp4",
    "comment without a duration",
    "#EXT-X-KEY:METHOD=NONE",
    "#EXT-X-DISCONTINUITY",
    "#EXTINF:2",
    "#EXT-X-BYTERANGE:500",
    "all.mp4",
  );
  // Two segments remain of four text lines: the `ftp:` address is dropped, and the line without
  // `#EXTINF` never was a segment.
  const [first, second, ...more] = playlist.segments;
  assert.deepEqual(more, []);
  assert.deepEqual([first!.duration, first!.mediaSequence, first!.discontinuity], [4.5, 9007199254740993n, false]);
  // The comma within the quotes stays part of the address, and `0x1` fills up to fifteen zero
  // bytes and a one.
  assert.deepEqual(
    [first!.key!.uri, first!.key!.iv],
    ["https://cdn.example/films/1/key?a=1,2", new Uint8Array(16).fill(1, 15)],
  );
  // The tag names the length first, the printed form the offset: "700@20" becomes 20+700.
  assert.equal(String(first!.initSection!.byteRange), "ByteRange(20+700)");
  // The dropped `ftp:` segment still uses up a number, so ...993 is followed by ...995.
  assert.deepEqual([second!.mediaSequence, second!.key, second!.discontinuity], [9007199254740995n, null, true]);
  // A range without an offset goes on where the last one ended: 0 + 1000.
  assert.equal(String(second!.byteRange), "ByteRange(1000+500)");
  // A protected key was seen, yet each segment has a clear key or none, so both flags are true at
  // once.
  assert.deepEqual([playlist.live, playlist.protectedKeySeen, allSegmentsClear(playlist)], [true, true, true]);
});

test("a stream is protected when one of its segments is", () => {
  const clear = ["#EXTINF:1,", "a.ts"];
  const keys: [key: string, isClear: boolean][] = [
    ['METHOD=AES-128,URI="k"', true],
    ['METHOD=AES-128,URI="k",KEYFORMAT="com.widevine"', false],
    ["METHOD=SAMPLE-AES-CTR", false],
    ["", true],
  ];
  // The key stands between two segments and applies to the second only, so one protected segment
  // decides for the whole stream. The empty key tag has no method and counts as `NONE`.
  for (const [key, isClear] of keys) {
    assert.equal(allSegmentsClear(parseMedia(...clear, `#EXT-X-KEY:${key}`, ...clear)), isClear, key);
  }
  // Without segments there is nothing that could be called clear.
  assert.equal(allSegmentsClear(parseMedia()), false);
});

test("hosts are written as name servers know them, and only web addresses count", () => {
  // Spaces and broken escapes in a path stay as they are, while a space in the host makes the
  // address unusable. The label of 64 letters is one over the limit, and port 70000 is above
  // 65535.
  const cases: [reference: string, resolved: string | null][] = [
    [" ../2/a b.ts?x=%zz ", "https://cdn.example/films/2/a b.ts?x=%zz"],
    ["//BÜCHER.example:8080/a", "https://xn--bcher-kva.example:8080/a"],
    [`//${"ü".repeat(64)}.example/a`, null],
    ["http://a.example./x", "http://a.example./x"],
    ["http://[2001:db8::1]/x", "http://[2001:db8::1]/x"],
    ["http://a%20b/x", "http://a%20b/x"],
    ["ftp://a/x", null],
    ["http://a:70000/x", null],
    ["http://a..b/x", null],
    ["http://a b/x", null],
    ["http:///x", null],
    ["http://a*b/x", null],
  ];
  for (const [reference, resolved] of cases) assert.equal(resolvePlaylistUri(reference, base), resolved, reference);
  // The expected hosts come from Node's own conversion, which checks the Punycode encoder against
  // a second implementation.
  for (const host of ["президент.рф", "例え.テスト", "3年b組金八先生.jp", "ハロー-another-way.example"]) {
    assert.equal(resolvePlaylistUri(`http://${host}/`, base), `http://${domainToASCII(host)}/`);
  }
});

test("a playlist in endless folders is read before anybody notices", () => {
  // The folder has some 200,000 characters. Going through it again for each of the 50,000
  // references would mean about 10^10 steps.
  const lines = Array.from({ length: 50_000 }, (_, index) => `#EXTINF:1,\n../${index}.ts`);
  const folder = `https://cdn.example/${"a/".repeat(100_000)}`;
  const { segments } = parsePlaylist(["#EXTM3U", ...lines].join("\n"), `${folder}b/index.m3u8`) as MediaPlaylist;
  assert.equal(segments.length, 50_000);
  // `ok` with a comparison, since `equal` would print a difference of two such long texts when it
  // fails.
  assert.ok(segments.at(-1)!.uri === `${folder}49999.ts`);
});

test("variants are ranked by height, sound that plays everywhere, and bandwidth", () => {
  // The remark and the tag with `BANDWIDTH=3` both lie between a variant and its address and are
  // skipped, so `dolby.m3u8` keeps the attributes of the first tag. The tag at the end has no
  // address and yields nothing.
  const playlist = parsePlaylist(
    `#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",URI="sound.m3u8"
#EXT-X-STREAM-INF:BANDWIDTH=9000000,RESOLUTION=1280x720
720.m3u8
#EXT-X-STREAM-INF:AVERAGE-BANDWIDTH=8000000.9,BANDWIDTH=1,RESOLUTION=1920x1080,CODECS="avc1.640028,EC-3",AUDIO="a"
# a remark
#EXT-X-STREAM-INF:BANDWIDTH=3
dolby.m3u8
#EXT-X-STREAM-INF:BANDWIDTH=5000000,RESOLUTION=1920x1080,CODECS="avc1.640028,mp4a.40.2"
aac.m3u8
#EXT-X-STREAM-INF:BANDWIDTH=-5
sound.m3u8
#EXT-X-STREAM-INF:BANDWIDTH=5`,
    "https://a.example/m.m3u8",
  ) as MasterPlaylist;
  // Height goes first, so 720p comes third in spite of the highest bandwidth. At 1080p the AAC
  // variant beats EC-3 with more bandwidth. 8000000.9 is cut to 8000000, and -5 counts as unknown.
  assert.deepEqual(rankVariants(playlist.variants).map(String), [
    "Variant(https://a.example/aac.m3u8, 1920x1080, bw=5000000)",
    "Variant(https://a.example/dolby.m3u8, 1920x1080, bw=8000000)",
    "Variant(https://a.example/720.m3u8, 1280x720, bw=9000000)",
    "Variant(https://a.example/sound.m3u8, nullxnull, bw=null)",
  ]);
  assert.deepEqual(playlist.renditions, [{ type: "AUDIO", groupId: "a", uri: "https://a.example/sound.m3u8" }]);
  assert.equal(playlist.variants[1]!.audioGroup, "a");
});

/**
 * Just the fields that are compared below. The types are asserted, not checked, as the parser
 * comes without any.
 */
interface OtherManifest {
  playlists: { uri: string; attributes: { RESOLUTION?: { height: number }; CODECS?: string } }[];
  segments: {
    uri: string;
    byterange?: { offset: number; length: number };
    key?: { uri: string };
    map?: { uri: string };
    discontinuity?: boolean;
  }[];
  endList?: boolean;
}

/** Files that are no playlists here, or whose segments lack the duration that makes them segments. */
const unlike =
  /^(empty|manifestNoExtM3u|master|start|streamInfInvalid|extinf|.*[mM]issing.*(Duration|Extinf)|multipleTarget.*|llhls-byte.*)\./;

test("the playlists of another parser's tests mean the same here", () => {
  const folder = path.join(import.meta.dirname, "../../../node_modules/m3u8-parser/test/fixtures/integration");
  const files = globSync("*.m3u8", { cwd: folder }).filter((file) => !unlike.test(file));
  // A folder that is missing or nearly empty would otherwise let the loop pass without comparing
  // anything.
  assert.ok(files.length > 40);
  for (const file of files) {
    const text = readFileSync(path.join(folder, file), "utf8");
    const parser = new Parser();
    parser.push(text);
    parser.end();
    const { playlists, segments, endList } = parser.manifest as OtherManifest;
    const playlist = parsePlaylist(text, base);
    if (isMasterPlaylist(playlist)) {
      // The other parser leaves addresses as they are written, so they go through our resolver
      // first. Differences in resolving therefore don't show here.
      const expected = playlists.map(({ uri, attributes }) => [
        resolvePlaylistUri(uri, base),
        attributes.RESOLUTION?.height ?? null,
        attributes.CODECS ?? null,
      ]);
      assert.deepEqual(
        playlist.variants.map(({ uri, height, codecs }) => [uri, height, codecs]),
        expected,
        file,
      );
      continue;
    }
    // Ranges are compared as text; `String(null)` on our side gives the same "null".
    const expected = segments.map(({ uri, byterange, key, map, discontinuity }) => [
      resolvePlaylistUri(uri, base),
      byterange ? `ByteRange(${byterange.offset}+${byterange.length})` : "null",
      key ? resolvePlaylistUri(key.uri, base) : null,
      map ? resolvePlaylistUri(map.uri, base) : null,
      discontinuity ?? false,
    ]);
    const found = playlist.segments.map(({ uri, byteRange, key, initSection, discontinuity }) => [
      uri,
      String(byteRange),
      key?.uri ?? null,
      initSection?.uri ?? null,
      discontinuity,
    ]);
    assert.deepEqual(found, expected, file);
    // The other manifest may leave the field out, which means false.
    assert.equal(playlist.endList, endList ?? false, file);
  }
});
