import assert from "node:assert/strict";
import { test } from "node:test";
import { ChangeNotifier } from "./change-notifier.ts";

test("who joins while others hear of a change hears of the next one", () => {
  const notifier = new ChangeNotifier();
  const heard: string[] = [];
  let leave = notifier.subscribe(function again() {
    heard.push("again");
    leave();
    // If new listeners were called in the same round, this one would subscribe for ever.
    if (heard.length < 10) leave = notifier.subscribe(again);
  });
  notifier.notify();
  assert.deepEqual(heard, ["again"]);
  notifier.notify();
  assert.deepEqual(heard, ["again", "again"]);
});
