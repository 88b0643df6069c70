/*
 * Drives `PageVisit` with a clock set by hand. Changes only count in a microtask, so each `await
 * null` lets the queued updates run before the test goes on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BrandEventSink } from "./brand-events.ts";
import { PageVisit } from "./page-visit.ts";

test("each stay has one enter and one leave, also when a page is taken away and put back at once", async () => {
  const events: unknown[] = [];
  const undo = BrandEventSink.install(({ type, duration }) => events.push([type, duration]));
  let now = 1000;
  const visit = new PageVisit("tabs", () => now);
  // Only a receiver's presence at construction matters; the events go to whichever is installed
  // when they are sent.
  undo();
  const undoSecond = BrandEventSink.install(({ type, duration }) => events.push([type, duration]));

  // All three updates run after the last change and see `true`: the first starts the stay, the
  // others find it started.
  for (const visible of [true, false, true]) visit.setVisible(visible);
  await null;
  now = 4000;
  visit.setVisible(false);
  await null;
  visit.setVisible(false);
  await null;
  undoSecond();
  assert.deepEqual(events, [
    ["pageEnter", undefined],
    ["pageLeave", 3000],
  ]);
});

test("a page that opened before the analytics never reports", async () => {
  const visit = new PageVisit("tabs");
  const undo = BrandEventSink.install(() => assert.fail("reported"));
  visit.setVisible(true);
  await null;
  undo();
});
