import assert from "node:assert/strict";
import { test } from "node:test";
import { NimbrelDriveLocalizations } from "../../base/localizations.ts";
import { watchProgressKey } from "../../player/watch-progress.ts";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { DriveFile } from "../drive-file.ts";
import { episodeChipLabel, episodeLabel, partLabel } from "./series-labels.ts";
import { minutesLeft, VideoResumes } from "./video-resumes.ts";
import { groupVideosIntoSeries } from "./video-series.ts";

const [english, chinese] = [new NimbrelDriveLocalizations("en"), new NimbrelDriveLocalizations("zh")];

const labels: readonly [name: string, english: string, chinese: string, cell: string, badge: string | null][] = [
  ["Show S01E07.mp4", "Episode 7", "第 7 集", "7", null],
  ["Show S01E01-E03.mp4", "Episodes 1–3", "第 1–3 集", "1–3", null],
  ["Show S01E05 (上).mp4", "Episode 5 · Part 1", "第 5 集 · 上", "5", "Part 1"],
  ["Show S01 Trailer 2.mp4", "Trailer 2", "预告 2", "2", null],
];
for (const [name, ...expected] of labels) {
  test(`an episode is called by what its file's name says: ${name}`, () => {
    const { series } = groupVideosIntoSeries(
      (item) => item,
      () => null,
      [name, "Show S01E40.mp4"],
    );
    const episode = series[0]!.episodes.find(({ file }) => file === name)!;
    assert.deepEqual(
      [
        episodeLabel(english, episode),
        episodeLabel(chinese, episode),
        episodeChipLabel(english, episode),
        partLabel(english, episode),
      ],
      expected,
    );
  });
}

test("of two answers about what was begun the one to the later question counts", async () => {
  const answers: ((names: readonly string[]) => void)[] = [];
  const resumes = new VideoResumes({
    unsentPositions: new ValueNotifier(new Set()),
    async fetchResumeList() {
      const names = await new Promise<readonly string[]>((resolve) => answers.push(resolve));
      return names.map((name) => ({ file: new DriveFile({ name } as DriveFile), position: 0, duration: 0 }));
    },
  });
  const reads = [resumes.refresh(), resumes.refresh()];
  answers[1]!(["new"]);
  answers[0]!(["old"]);
  await Promise.all(reads);
  assert.deepEqual(
    resumes.entries?.map(({ file }) => file.name),
    ["new"],
  );
});

test("a film goes on where another device has stopped it, unless this one knows something newer", async () => {
  const film = new DriveFile({ id: "film", name: "Film" } as DriveFile);
  const unsentPositions = new ValueNotifier<ReadonlySet<string>>(new Set());
  const fetchResumeList = async () => [{ file: film, position: 600_000, duration: 6_000_000 }];
  const resumes = new VideoResumes({ unsentPositions, fetchResumeList });
  const source = { progressKey: watchProgressKey("film"), showId: "film" };
  const store = WatchProgressStore.instance;
  const placeAfter = (own: number | null) => {
    if (own !== null) store.record(source, 6_000_000, own);
    resumes.prepare(film);
    return store.resumePosition(source);
  };
  await resumes.refresh();
  assert.equal(placeAfter(null), 600_000);
  assert.equal(placeAfter(900_000), 900_000);
  // The list that follows was asked for later, and knows of it if the server does.
  while (Date.now() <= store.history()[0]!.updatedAt) await new Promise(setImmediate);
  unsentPositions.value = new Set(["film"]);
  await resumes.refresh();
  assert.equal(placeAfter(null), 900_000);
  unsentPositions.value = new Set();
  assert.equal(placeAfter(null), 600_000);
});

test("whoever has seconds left is told of a minute", () => {
  const left = (seconds: number) => minutesLeft({ position: 0, duration: seconds * 1000 });
  assert.deepEqual([30, 61 * 60 + 1, -5].map(left), [1, 62, 1]);
});
