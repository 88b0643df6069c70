/*
 * Counts how many of several simultaneous questions get through. The steps share one
 * `PageQuestions` and a touch time set by hand, so their order matters: a no holds until a later
 * touch or `startAnew`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PageQuestions } from "./page-questions.ts";

/** Asks `count` times at once and answers what comes through with `isWanted`; tells how many of them did. */
async function ask(questions: PageQuestions, count: number, isWanted: boolean): Promise<number> {
  let asked = 0;
  let open = 0;
  const question = async () => {
    assert.equal(++open, 1, "one at a time");
    asked++;
    // Without this wait `open` would fall back at once, and an overlap could never show.
    await new Promise(setImmediate);
    open--;
    return isWanted;
  };
  await Promise.all(Array.from({ length: count }, () => questions.ask(question)));
  return asked;
}

test("a page asks for one thing, for some more after a touch, and for nothing after a no", async () => {
  let touchedAt = Number.NEGATIVE_INFINITY;
  const questions = new PageQuestions(() => touchedAt);
  assert.equal(await ask(questions, 50, true), 1);
  touchedAt = performance.now();
  // One is open, ten wait in line, and the other 39 are dropped.
  assert.equal(await ask(questions, 50, true), 11);
  touchedAt -= 6000;
  assert.equal(await ask(questions, 3, true), 1, "the touch is long past");
  assert.equal(await ask(questions, 3, false), 1);
  assert.equal(await ask(questions, 1, true), 0);
  touchedAt = performance.now();
  assert.equal(await ask(questions, 3, false), 1, "the line is gone with the no");
  // The last touch is older than the no, so only this lifts the refusal.
  questions.startAnew();
  assert.equal(await ask(questions, 1, true), 1);
});
