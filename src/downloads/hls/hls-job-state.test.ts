/*
 * Checks what a job keeps on disk between attempts and how its units are put together into one
 * film. Each test plays several attempts on the same directory: it restores a state with a fresh
 * plan, writes unit files by hand, perhaps assembles them, and closes the state before the next
 * attempt restores. Damage is done to the files in between, as a kill or a user might do it. The
 * count of restarts tells whether an attempt took up the earlier work or began anew.
 */
import assert from "node:assert/strict";
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { assembleOutput, assemblySpaceNeeded } from "./assemble-output.node.ts";
import { HlsJobState } from "./hls-job-state.node.ts";
import type { HlsPlan } from "./hls-unit.node.ts";

/** Two parts, each opened by the same unit 0. */
const order = [0, 1, 2, 0, 3];
/**
 * The film is "init,one,second,init,3,", 23 bytes long.
 */
const contents = ["init,", "one,", "second,", "3,"];
const film = order.map((unit) => contents[unit]).join("");

/**
 * Restoring sets `done` on the units of the plan it gets, so each attempt needs a new plan;
 * otherwise marks left in memory would hide what the disk says. `name` goes into every
 * fingerprint, which makes another name another film.
 */
function makePlan(name = "film"): HlsPlan {
  const units = contents.map((_, unit) => ({
    url: "",
    fingerprint: `"${name} ${unit}"`,
    byteRange: null,
    keyUrl: null,
    iv: null,
    isInit: unit === 0,
    duration: 4,
    discontinuity: unit === 3,
    done: false,
    size: 0,
  }));
  return { units, order };
}

class TestJob {
  readonly directory: string;
  readonly job;
  restarts = 0;

  constructor(t: TestContext) {
    this.directory = mkdtempSync(path.join(tmpdir(), "nimbrel-job-"));
    t.after(() => rmSync(this.directory, { recursive: true }));
    const places = { outputFile: path.join(this.directory, "out"), jobDirectory: path.join(this.directory, "work") };
    this.job = { id: "1-1", url: "", kind: "hls", hints: {}, ...places };
  }

  file(name: string): string {
    return path.join(this.job.jobDirectory, name);
  }

  /** What an attempt begins with. */
  async restore(plan: HlsPlan): Promise<HlsJobState> {
    const state = new HlsJobState(this.job, plan);
    await state.restoreJobState(async () => void this.restarts++);
    return state;
  }

  /**
   * Stands in for a download: the file is there before its unit is marked.
   */
  load(state: HlsJobState, unit: number): void {
    writeFileSync(state.unitFile(unit), contents[unit]!);
    state.markDone(unit, contents[unit]!.length);
  }
}

for (let steps = 0; steps <= order.length; steps++) {
  test(`a film that was put together up to place ${steps} is finished by the next attempt`, async (t) => {
    const test = new TestJob(t);
    const plan = makePlan();
    const first = await test.restore(plan);
    for (const unit of plan.units.keys()) test.load(first, unit);
    let left = steps;
    // Lets `steps` calls pass and throws at the next one: with 2, the third call throws.
    const stop = () => {
      if (left-- === 0) throw new Error("stopped");
    };
    await assembleOutput(plan, first, test.job.outputFile, stop).catch(() => {});
    first.close();
    // It was killed while it wrote the next one.
    if (steps < order.length) appendFileSync(test.file("assembled.part"), "half a un");
    // A record without its line end. Neither torn tail may reach the finished film.
    if (steps < order.length) appendFileSync(test.file("assembled.log"), "4 1");
    const next = makePlan();
    const second = await test.restore(next);
    // The opening unit isn't counted as a segment, so four loaded units give 3.
    assert.deepEqual([second.doneSegments, second.isComplete], steps < order.length ? [3, false] : [0, true]);
    if (!second.isComplete) await assembleOutput(next, second, test.job.outputFile, () => {});
    second.close();
    assert.equal(readFileSync(test.job.outputFile, "utf8"), film);
    // Unit 3 is the only discontinuity and begins after 5 + 4 + 7 + 5 = 21 bytes.
    assert.deepEqual(await second.jointsOfOutput(), [film.indexOf("3,")]);
    assert.equal(test.restarts, 0);
  });
}

test("only whole segments of the same film count", async (t) => {
  const test = new TestJob(t);
  const first = await test.restore(makePlan());
  for (const unit of [0, 1, 2]) test.load(first, unit);
  first.close();
  // Two bytes where four were marked as done, so unit 1 must be loaded again.
  writeFileSync(test.file("seg_00001"), "on");
  // A unit that the plan doesn't have, a line that is no record, and a record cut off before its
  // size.
  appendFileSync(test.file("done.log"), "9 9\nnonsense\n3 ");
  const plan = makePlan();
  const second = await test.restore(plan);
  assert.deepEqual(
    plan.units.map(({ done }) => done),
    [true, false, true, false],
  );
  // The log still ends in the torn "3 ", and the new record must be readable after it. Units 2 and
  // 3 then make the 2 segments expected below.
  test.load(second, 3);
  second.close();
  const again = await test.restore(makePlan());
  assert.deepEqual([again.doneSegments, test.restarts], [2, 0]);
  again.close();

  // A file that isn't the job's own must outlast the restart, while the old segment files go.
  writeFileSync(test.file("a note"), "mine");
  const other = await test.restore(makePlan("another film"));
  assert.deepEqual([other.doneSegments, other.doneBytes, test.restarts], [0, 0, 1]);
  assert.deepEqual(readdirSync(test.job.jobDirectory).sort(), ["a note", "done.log", "state.json"]);
  other.close();
});

test("an assembled film that has gone is loaded again", async (t) => {
  const test = new TestJob(t);
  const plan = makePlan();
  const first = await test.restore(plan);
  // The need peaks at place 2: 7 bytes are copied while the 5 of unit 0 exist twice, which makes
  // 12.
  for (const unit of plan.units.keys()) test.load(first, unit);
  // Unit 0 comes again, so that its place can't be given back yet.
  assert.equal(assemblySpaceNeeded(plan, first), "second,".length + "init,".length);
  await assembleOutput(plan, first, test.job.outputFile, () => {});
  first.close();
  // With the output moved away nothing is left to take up, so the next attempt restarts once with
  // no segment done.
  renameSync(test.job.outputFile, `${test.job.outputFile}.elsewhere`);
  const second = await test.restore(makePlan());
  assert.deepEqual([second.doneSegments, second.isComplete, test.restarts], [0, false, 1]);
  second.close();
});
