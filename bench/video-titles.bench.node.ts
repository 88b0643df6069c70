/** Understanding 5,000 names of films, as often as the drive has at most; and beside it sorting them once. */
import { parseVideoTitle } from "../src/drive/videos/video-title.ts";
import type { Measure } from "./measure.ts";

const NAMES = 5000;
const ROUNDS = 20;

const usual = [
  "Show.Name.S01E%.1080p.WEB-DL.x264-GRP.mkv",
  "[Group] Some Title - % [1080p][ABCDEF12].mkv",
  "某剧 第2季 第%集.mp4",
  "% Pilot.mkv",
  "IMG_%34.MOV",
  "Holiday in Rome %.mp4",
  "[SubGroup][某剧][%][1080P][简体].mp4",
  "a film without any number.mkv",
];
/** What patterns stumble over: almost a match, again and again. */
const hostile = ["1", "-", "[", "(1-2)", "2000-", "第 1 ", "1080p ", "s1e", "12 ", "第一", "x hd", "😀é"].map((piece) =>
  piece.repeat(300).slice(0, 300),
);

export default async function bench(): Promise<Measure[]> {
  const names = Array.from({ length: NAMES }, (_, index) =>
    usual[index % usual.length]!.replace("%", String(index % 40).padStart(2, "0")),
  );
  const hostileNames = Array.from({ length: NAMES }, (_, index) => hostile[index % hostile.length]!);
  const parseAll = (list: readonly string[]) => () => list.map((name) => parseVideoTitle(name, null));
  return [
    { what: "names as people have them", value: fastest(parseAll(names)), unit: "ms", goal: { atMost: 50 } },
    {
      what: "names of 300 hostile characters",
      value: fastest(parseAll(hostileNames)),
      unit: "ms",
      goal: { atMost: 150 },
    },
    { what: "sorting the names", value: fastest(() => names.toSorted(new Intl.Collator().compare)), unit: "ms" },
  ];
}

/** The best of many rounds: the others were slowed down by whatever else runs here. */
function fastest(work: () => unknown): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return Math.min(...times);
}
