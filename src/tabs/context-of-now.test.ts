/*
 * Checks when a context from `contextOfNow` stops being `mounted`. `openPlace` joins a fake
 * engine, a tab manager and a route stack into one object, and `now` takes a fresh context of it.
 * The tests then change that shared object and read `mounted` again, which is worked out anew at
 * each read.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { RouteStack } from "../toolkit/route-stack.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserPageLink } from "./browser-page-link.ts";
import { contextOfNow } from "./context-of-now.ts";
import { FakeEngine } from "./fake-engine.ts";
import { NotedDatabase, noPictures } from "./fake-tab-storage.ts";
import { TabManager } from "./tab-manager.ts";

const map = "https://map.example/";
const other = "https://other.example/";

interface Place {
  readonly engine: FakeEngine;
  readonly tabs: TabManager;
  readonly screens: RouteStack;
  /**
   * Writable, unlike the others: the typing case changes it from null to "editing" after the
   * context was taken.
   */
  task: unknown;
}

const open = (screens: RouteStack) => void screens.push({ build: () => null });
/**
 * Each row holds the title, the expected `mounted` and the event. The first two remain the same
 * page through an unchanged load count or an unchanged address; a followed link changes both.
 */
const meanwhile: [what: string, isStillThere: boolean, happens: (place: Place) => unknown][] = [
  ["a page changes its own address", true, ({ engine }) => engine.show(1n, { url: `${map}@52,13` })],
  ["a page loads itself again", true, ({ engine }) => engine.load(1n, { url: map })],
  ["somebody follows a link", false, ({ engine }) => engine.load(1n, { url: other })],
  ["somebody opens another tab", false, ({ tabs }) => tabs.newTab()],
  ["somebody types an address", false, (place) => Object.assign(place, { task: "editing" })],
  ["somebody opens a screen", false, ({ screens }) => open(screens)],
];
for (const [what, isStillThere, happens] of meanwhile) {
  test(`what comes late is ${isStillThere ? "still" : "no longer"} wanted when ${what} meanwhile`, async () => {
    const { place, now } = await openPlace();
    // Destructuring reads the getter once, so this keeps the answer from before the load, while
    // `context.mounted` below is read after the event.
    const { mounted } = now();
    await place.engine.load(1n, { url: map });
    const context = now();
    await happens(place);
    assert.deepEqual([mounted, context.mounted], [true, isStillThere]);
  });
}

test("a page that was on its way may lead on by itself; under a screen, pages do as they like", async () => {
  const { place, now } = await openPlace();
  const { engine, screens } = place;
  const early = now();
  // `early` was taken before anything had loaded, so it allows one load more, even to another
  // address.
  await engine.load(1n, { url: other });
  assert.equal(early.mounted, true);
  open(screens);
  const above = now();
  await engine.load(1n, { url: `${other}2` });
  assert.equal(above.mounted, true);
  screens.pop();
  // `above` ends with its screen. `early` has its screen back, but the second load exceeded its
  // allowance and the address isn't `map`.
  assert.deepEqual([above.mounted, early.mounted], [false, false]);
});

/** A browser page whose only tab was told to load `map`. */
async function openPlace() {
  const engine = new FakeEngine();
  const database = new NotedDatabase();
  const tabs = new TabManager({ host: engine.host, database, thumbnails: noPictures, clock: new FakeClock() });
  const screens = new RouteStack();
  const place: Place = { engine, tabs, screens, task: null };
  await tabs.newTab({ url: map });
  const context = { mounted: true, rootNavigator: screens } as unknown as UiContext;
  const now = () => contextOfNow(Object.assign(place, { context }) as unknown as BrowserPageLink);
  return { place, now };
}
