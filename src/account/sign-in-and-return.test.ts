/*
 * Runs signInAndReturn on a route stack with fake time and frames, so each step back can be
 * awaited exactly. Both tests start from open, with "drive" as the page to return to and "account"
 * above it, then change the user or the routes and compare the names that are left.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { FakeFrames } from "../toolkit/fake-frames.ts";
import { RouteStack } from "../toolkit/route-stack.ts";
import { signInAndReturn } from "./sign-in-and-return.ts";

const frames = new FakeFrames();
const clock = new FakeClock();
const page = (name: string, kind: "page" | "popup" = "page") => ({ name, kind, transitionMs: 0, build: () => null });

async function open() {
  const stack = new RouteStack({ homeName: "browser" });
  const user = new ValueNotifier<string | null>(null);
  void stack.push(page("drive"));
  const signedIn = signInAndReturn(stack, user, () => stack.push(page("account")));
  // Drawing a frame matters because the return to the anchor is checked one frame after a change.
  const names = async () => {
    // What follows from a closed sheet is there before the next frame.
    await clock.advance(0);
    await frames.draw(100);
    return stack.routes.map(({ name }) => name).join(" ");
  };
  return { stack, user, signedIn, names };
}

test("whoever has signed in is back where they were, after they have read what greets them", async () => {
  const { stack, user, signedIn, names } = await open();
  void stack.push(page("register"));
  user.value = "mira";
  const password = stack.push(page("password", "popup"));
  void password.then(() => stack.push(page("welcome", "popup")));
  assert.equal(await names(), "browser drive account register password");
  // Closing the password opens the welcome popup before that frame, so the check finds a popup on
  // top again and waits.
  stack.pop();
  assert.equal(await names(), "browser drive account register welcome");
  stack.pop();
  assert.equal(await names(), "browser drive");
  assert.equal(await signedIn, true);
  // With a user set, the answer comes before openAccount is called.
  assert.equal(await signInAndReturn(stack, user, () => assert.fail("asked again")), true);
});

test("leaving the account without signing in is a no, and nothing is closed later", async () => {
  const { stack, user, signedIn, names } = await open();
  stack.pop();
  assert.equal(await signedIn, false);
  void stack.push(page("settings"));
  // The subscriptions ended with the account page, so this change closes nothing.
  user.value = "mira";
  assert.equal(await names(), "browser drive settings");
});
