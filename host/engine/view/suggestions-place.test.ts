/*
 * Calls follow with a minimal frame and page, and records the number of options of each list
 * shown, or null when it is taken away.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { SuggestionsPlace } from "./suggestions-place.node.ts";

test("a list that its page takes back at once isn't shown", async () => {
  const shown: unknown[] = [];
  const place = new SuggestionsPlace((suggestions) => shown.push(suggestions?.options.length ?? null));
  const frame = { id: "page", parentId: null } as PageFrame;
  const page = { surface: { touchedAt: performance.now(), size: { inputScale: 1 } } } as TabPage;
  const list = { field: { x: 0, y: 0, width: 9, height: 9 }, options: [{ value: "Bern", label: "" }] };
  // A busy host hears of both in the same moment.
  await Promise.all([place.follow(list, frame, page), place.follow(null, frame, page)]);
  // The second call raises the turn while the first still waits for its place. No frame was set
  // yet, so not even a null is told.
  assert.deepEqual(shown, []);
  await place.follow(list, frame, page);
  await place.follow(null, frame, page);
  assert.deepEqual(shown, [1, null]);
});
