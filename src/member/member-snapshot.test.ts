/*
 * Runs `memberCompanion` against a fake page whose frames and server answers come when the test
 * asks for them. A test draws frames to let a request start, answers it by its index, waits with
 * `settle` and then looks at the points. The number of waiting answers shows how often the server
 * was asked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { AccountUser } from "../account/account-user.ts";
import { placeholderUser } from "../account/account-user.ts";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { installFrameSource } from "../toolkit/frame-ticker.ts";
import type { MemberApi } from "./member-api.ts";
import { parseMemberHubState } from "./member-records.ts";
import { type MemberSnapshot, memberCompanion } from "./member-snapshot.ts";

/** A browser page with one tab in front, on its home page, and a server that answers when it is told to. */
function openBrowser(t: { after(release: () => void): void }) {
  const frames: (() => void)[] = [];
  installFrameSource((draw) => {
    frames.push(() => draw(0));
    return () => {};
  });
  // One entry for each request to the hub, in order, and never removed: the length counts requests
  // and the index picks the one to answer.
  const answers: ((points: number) => void)[] = [];
  const hub = () =>
    new Promise((resolve) => answers.push((points) => resolve(parseMemberHubState({ points: BigInt(points) }))));
  // Answers at once, so the hub alone decides when a snapshot is complete.
  const welfare = async () => [];
  const api = { hub, welfare, publicHub: hub, publicWelfare: welfare } as unknown as MemberApi;

  const newTab = (incognito = false) => ({ incognito, state: new ValueNotifier({ url: "" }) });
  const front = new ValueNotifier(newTab());
  const tabs = {
    subscribe: front.subscribe,
    get current() {
      return front.value;
    },
    isShowingNewTabPage: (tab: ReturnType<typeof newTab>) => tab.state.value.url === "",
  };
  const currentUser = new ValueNotifier<AccountUser | null>(placeholderUser(1n));
  const snapshot = new ValueNotifier<MemberSnapshot | null>(null);
  t.after(snapshot.subscribe(() => {}));
  const page = { tabs, context: { navigator: { addObserver: () => () => {} } } } as unknown as BrowserPageLink;
  t.after(memberCompanion({ api, snapshot }, { currentUser }, new AppLifecycle())(page));
  return {
    front,
    newTab,
    currentUser,
    answers,
    points: () => snapshot.value?.points ?? null,
    draw: () => {
      // `splice(0)` empties the queue before the callbacks run, so a frame requested by one of
      // them waits for the next `draw`.
      for (const frame of frames.splice(0)) frame();
    },
    /** Until everything that has an answer has taken it. */
    settle: () => new Promise((resolve) => setImmediate(resolve)),
  };
}

test("a home page is drawn before the member is asked for, and in incognito nobody asks", async (t) => {
  const { front, newTab, answers, draw, points, settle } = openBrowser(t);
  // The first frame merely requests the second, and the second starts the read.
  draw();
  assert.equal(answers.length, 0);
  draw();
  answers[0]!(320);
  await settle();
  assert.equal(points(), 320);

  front.value = newTab(true);
  draw();
  draw();
  assert.equal(answers.length, 1);

  const tab = newTab();
  tab.state.value = { url: "https://example.com/" };
  front.value = tab;
  draw();
  draw();
  assert.equal(answers.length, 1);
  // The tab in front stays the same; its own state reports the return to the home page.
  tab.state.value = { url: "" };
  draw();
  draw();
  assert.equal(answers.length, 2);
});

test("nobody sees how somebody else stands", async (t) => {
  const { currentUser, answers, draw, points, settle } = openBrowser(t);
  draw();
  draw();
  answers[0]!(320);
  await settle();
  // The old points vanish at once, before a frame is drawn.
  currentUser.value = placeholderUser(2n);
  assert.equal(points(), null);
  draw();
  draw();
  // The second request started as run 3 and this change makes it 4, so the answer of 1000 is
  // dropped.
  currentUser.value = placeholderUser(3n);
  answers[1]!(1000);
  await settle();
  assert.equal(points(), null);
});
