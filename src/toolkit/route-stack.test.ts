/*
 * Drives a `RouteStack` with no component drawing it, through frames that the tests let pass by
 * hand. Each test opens its own stack, changes it, and compares the routes, their flags or the
 * calls that an observer wrote down as text. Drawing 400 ms outlasts a page's transition of 280 ms
 * with room for the two frames it waits before moving; what is checked without drawing must hold
 * at once.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeFrames } from "./fake-frames.ts";
import { RouteStack } from "./route-stack.ts";
import type { NavigatorObserver, Route, RouteSpec } from "./ui-context.ts";

const frames = new FakeFrames();

const page = (name: string): RouteSpec<string> => ({ name, build: () => null });
const popup = (name: string): RouteSpec<string> => ({ name, kind: "popup", build: () => null });

/**
 * No view is attached here, so observers don't hear of the home route and `seen` begins with the
 * first push.
 */
function openStack() {
  const stack = new RouteStack({ homeName: "home" });
  const seen: string[] = [];
  const note = (what: string) => (route: Route<unknown>, other: Route<unknown> | null) => {
    seen.push(`${what} ${route.name} ${other?.name}`);
  };
  const observer: NavigatorObserver = {
    didPush: note("push"),
    didPop: note("pop"),
    didRemove: note("remove"),
    didReplace: note("replace"),
  };
  stack.addObserver(observer);
  return { stack, seen };
}

const namesOf = (routes: readonly Route<unknown>[]) => routes.map((route) => route.name).join(" ");

test("a result is there at once, while the route is still seen leaving", async () => {
  const { stack, seen } = openStack();
  const answer = stack.push(page("a"));
  await frames.draw(400);
  const [home, a] = stack.routes;
  assert.equal(home!.covered.value, true);
  stack.pop("yes");
  assert.equal(await answer, "yes");
  assert.deepEqual([a!.transition.value, home!.covered.value, home!.isCurrent], ["leaving", false, true]);
  // The page below is uncovered at once, but stays still until the leaving page has gone.
  assert.equal(home!.lively.value, false);
  assert.equal(namesOf(stack.drawn), "home a");
  await frames.draw(400);
  assert.deepEqual([a!.transition.value, home!.lively.value], ["gone", true]);
  assert.equal(namesOf(stack.drawn), "home");
  assert.equal(frames.wanted, false);
  assert.deepEqual(seen, ["push a home", "pop a home"]);
});

test("a popup leaves the page below in sight, and a page under it can be removed", async () => {
  const { stack, seen } = openStack();
  const removed = stack.push(page("a"));
  const kept = stack.push(popup("b"));
  await frames.draw(400);
  const [home, a, b] = stack.routes;
  assert.deepEqual([home!.covered.value, a!.covered.value], [true, false]);
  stack.remove(a!);
  assert.equal(await removed, undefined);
  // With the page gone only a popup lies above home, and popups never cover.
  assert.deepEqual([home!.covered.value, b!.isCurrent], [false, true]);
  stack.pop("b");
  assert.equal(await kept, "b");
  assert.deepEqual(seen, ["push a home", "push b a", "remove a home", "pop b home"]);
});

test("replacing and clearing keep the old pages in sight until the new one has come", async () => {
  const { stack, seen } = openStack();
  void stack.push(page("a"));
  await frames.draw(400);
  const replaced = stack.replace(page("b"));
  assert.equal(namesOf(stack.routes), "home b");
  assert.equal(namesOf(stack.drawn), "home a b");
  void stack.push(page("c"));
  // The last route to pass is home at index 0, so b and c are removed, the topmost first. Both
  // report home as the one below, because a, though still drawn, is no longer active.
  void stack.pushAndRemoveUntil(page("d"), (route) => route.isFirst);
  assert.equal(await replaced, undefined);
  assert.equal(namesOf(stack.routes), "home d");
  await frames.draw(400);
  assert.equal(namesOf(stack.drawn), "home d");
  assert.deepEqual(seen.slice(1), ["replace b a", "push c b", "push d c", "remove c home", "remove b home"]);
});

test("a guard refuses being asked but not the pop itself, and the first route always stays", () => {
  const { stack } = openStack();
  const heard: boolean[] = [];
  assert.equal(stack.maybePop(), false);
  stack.pop();
  void stack.push(page("a"));
  const guard = { canPop: false, onPop: (popped: boolean) => heard.push(popped) };
  stack.current.guards.add(guard);
  // True although nothing was popped: a guard's refusal counts as handled.
  assert.equal(stack.maybePop(), true);
  assert.equal(stack.current.name, "a");
  // `pop` skips the question, yet the guard still hears of it, which gives the second entry in
  // `heard`.
  stack.pop();
  assert.equal(namesOf(stack.routes), "home");
  assert.deepEqual(heard, [false, true]);
});

test("back goes to the pane first, and to the page when the pane has nowhere to go", () => {
  const { stack } = openStack();
  void stack.push(page("a"));
  const pane = new RouteStack({ homeName: "pane" });
  stack.current.panes.add(pane);
  void pane.push(page("detail"));
  assert.equal(stack.handleBack(), true);
  assert.deepEqual([namesOf(pane.routes), namesOf(stack.routes)], ["pane", "home a"]);
  // The pane is down to its first route and answers false, so the page itself pops.
  assert.equal(stack.handleBack(), true);
  assert.equal(namesOf(stack.routes), "home");
  assert.equal(stack.handleBack(), false);
});

test("nobody waits for a page whose navigator has gone from the screen", async () => {
  const { stack } = openStack();
  const detach = stack.attachView();
  const answer = stack.push(page("a"));
  detach();
  // Detaching ends the routes in a microtask, which runs during this await; without it `drawn`
  // would still hold the page.
  assert.equal(await answer, undefined);
  assert.equal(namesOf(stack.drawn), "home");
});
