/** Reading a long playlist, beside other parsers, which leave its addresses as they are written. */
import hlsParser from "hls-parser";
// @ts-expect-error: it has no types.
import { Parser } from "m3u8-parser";
import { parsePlaylist } from "../src/downloads/hls/parse-playlist.ts";
import { type Measure, percentile } from "./measure.ts";

const SEGMENTS = 50_000;
const ROUNDS = 15;

/**
 * Builds one text for all parsers and times them on it in turns, so that a slow spell of the
 * machine meets each. What they return is dropped.
 */
export default async function bench(): Promise<Measure[]> {
  const segments = Array.from(
    { length: SEGMENTS },
    (_, index) => `#EXTINF:4.004,\n720p/segment-${index}.ts?token=a7f3`,
  );
  const text = ["#EXTM3U", "#EXT-X-VERSION:3", "#EXT-X-TARGETDURATION:5", ...segments, "#EXT-X-ENDLIST"].join("\n");
  const parsers = {
    // The second argument is the base for the segments' relative addresses, work that the peers
    // are spared.
    own: () => parsePlaylist(text, "https://cdn.example/film/index.m3u8"),
    // A parser keeps what it was fed, so each run needs a new one; `end` closes the input.
    m3u8Parser() {
      const parser = new Parser();
      parser.push(text);
      parser.end();
      return parser.manifest;
    },
    hlsParser: () => hlsParser.parse(text),
  };
  const times = { own: [] as number[], m3u8Parser: [] as number[], hlsParser: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    for (const [name, parse] of Object.entries(parsers)) {
      const start = performance.now();
      parse();
      times[name as keyof typeof times].push(performance.now() - start);
    }
  }
  // The peer's median over the own one: 60 ms beside 40 ms gives 1.5, and above 1 the own parser
  // is faster.
  const speedBeside = (peer: "m3u8Parser" | "hlsParser") => percentile(times[peer], 0.5) / percentile(times.own, 0.5);
  return [
    { what: "speed beside m3u8-parser", value: speedBeside("m3u8Parser"), unit: "×", goal: { atLeast: 1 } },
    { what: "speed beside hls-parser", value: speedBeside("hlsParser"), unit: "×", goal: { atLeast: 1 } },
  ];
}
