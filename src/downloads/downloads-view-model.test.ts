import assert from "node:assert/strict";
import { test } from "node:test";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import type { DownloadManager } from "./download-manager.ts";
import { pictureOf } from "./download-picture.ts";
import { DownloadTask, type DownloadTaskState, type DownloadTaskView } from "./download-task.ts";
import { DownloadsViewModel, titleOf } from "./downloads-view-model.ts";
import { ProgressMeter } from "./progress-meter.ts";
import type { TransferPace } from "./transfer-pace.ts";

class FakeManager extends ChangeNotifier {
  taskViews: readonly DownloadTaskView[] = [];

  /**
   * The model's constructor calls this and hands the promise to `logFailure`, so it has to exist
   * even where no files are checked.
   */
  async verifyCompletedFiles(): Promise<void> {}

  show(...views: readonly DownloadTaskView[]): void {
    // Set before `notify`, because the model reads `taskViews` again while it is being notified.
    this.taskViews = views;
    this.notify();
  }
}

/**
 * A completed task finishes at its serial, so a higher serial is a later end. `changes` are
 * applied last and can override that: "gone.zip" failed, yet gets `finishedAt: 2` and so counts as
 * done.
 */
function viewOf(serial: number, name: string, state: DownloadTaskState, changes: Partial<DownloadTask> = {}) {
  const task = new DownloadTask({ id: `1-${serial}`, serial, url: "https://a.example/", filePath: `/state/${name}` });
  const finishedAt = state === "completed" ? serial : null;
  return Object.assign(task, { state, finishedAt, ...changes }).view();
}

function openModel(options: { incognito?: boolean } = {}) {
  const manager = new FakeManager();
  const clock = new FakeClock();
  return { manager, clock, model: new DownloadsViewModel(manager as unknown as DownloadManager, options, clock) };
}

test("what isn't finished stands apart from what is, the newest first, and others' secrets stay out of sight", () => {
  const { manager, model } = openModel();
  manager.show(
    viewOf(1, "Old.zip", "completed"),
    viewOf(2, "gone.zip", "failed", { error: "fileMissing", finishedAt: 2 }),
    viewOf(3, "film.m3u8", "paused"),
    viewOf(4, "new.zip", "running"),
    { ...viewOf(5, "secret.zip", "completed"), incognito: true },
  );
  const shown = () => [model.active.map(titleOf), model.done.map(titleOf)];
  assert.deepEqual(shown(), [
    ["new.zip", "film"],
    ["gone.zip", "Old.zip"],
  ]);
  // Both ids stay in the selection when the search hides "new.zip"; `selected` leaves it out
  // because it looks only through the visible tasks.
  model.beginSelection("1-1");
  model.toggle("1-4");
  model.searchText = " old ";
  assert.deepEqual(shown(), [[], ["Old.zip"]]);
  assert.deepEqual(model.selected.map(titleOf), ["Old.zip"], "nothing happens to what can't be seen");
});

test("speed and remaining time are an average, and change once a second at most", async () => {
  const { manager, clock, model } = openModel();
  const paces: (TransferPace | null)[] = [];
  for (let quarter = 0; quarter <= 16; quarter++) {
    // In turns it stands still and comes with 2 MB a second.
    const received = Math.ceil(quarter / 2) * 500_000;
    manager.show(viewOf(1, "a.zip", "running", { received, total: 10_000_000, speed: quarter % 2 === 0 ? 0 : 2e6 }));
    const pace = model.paceOf("1-1");
    // Compared by identity: a new pace object counts as a change even with equal numbers. Five are
    // allowed, one at the start and one for each of the four seconds.
    if (pace !== paces.at(-1)) paces.push(pace);
    await clock.advance(250);
  }
  assert.ok(paces.length <= 5, `${paces.length} changes in 4 s`);
  const { speed, secondsLeft } = paces.at(-1)!;
  // By the last step 8 × 500,000 bytes have come in 16 × 250 ms, which is 1 MB a second, though
  // the reported speed was either 0 or 2 MB.
  assert.ok(Math.abs(speed - 1e6) < 1e5, `${speed} bytes a second`);
  assert.equal(secondsLeft, 7);
});

test("a transfer that stands still soon has no speed any more", async () => {
  const { manager, clock, model } = openModel();
  const meter = new ProgressMeter(clock, (progress) => manager.show(viewOf(1, "a.zip", "running", progress)));
  for (let received = 0; received <= 2e6; received += 250_000) {
    meter.report(received, 1e7);
    await clock.advance(250);
  }
  assert.notEqual(model.paceOf("1-1")?.speed, 0);
  // No report comes in these seven seconds, so only the passing of time can bring the speed down
  // to 0.
  await clock.advance(7000);
  assert.deepEqual(model.paceOf("1-1"), { speed: 0, secondsLeft: null });
  meter.stop();
});

test("a list draws downloaded pictures, but no drawing, which may hold pictures of any size", async () => {
  const read = (address: string) =>
    pictureOf(viewOf(1, "a.png", "completed"), { pictureAddress: () => address })!.read(new AbortController().signal);
  assert.equal((await read("data:image/png,bytes")).size, 5);
  await assert.rejects(read("data:image/svg+xml,<svg/>"), /drawing/);
});
