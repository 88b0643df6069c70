/*
 * Plays the pages that call the bridge, and the tab in which its reply scripts run. The helper
 * passes a call to the bridge, then runs the scripts it got back with a made-up `location` and
 * `window`. The result tells three cases apart: undefined for a call that wasn't taken, null for a
 * reply that the page didn't hear, and otherwise the reply itself.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AgeGate } from "../account/age-gate.ts";
import { memberEventRecorder } from "../base/member-events.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { MemberPageBridge } from "./member-page-bridge.ts";

const PAGE = "chrome-extension://abcdefghijklmnopabcdefghijklmnop";

function openBridge() {
  const clock = new FakeClock();
  const bridge = new MemberPageBridge(new AgeGate(clock), clock);
  bridge.gate.origins.update(new Map([[`${PAGE}/index.html`, "ai-search"]]));
  /** What a page at `place` hears: undefined when the call wasn't taken. */
  async function call(method: string, request: unknown, options: { origin?: string | null; place?: string } = {}) {
    // Defaults replace only undefined, so a test can pass null for a page without an origin.
    const { origin = PAGE, place = PAGE } = options;
    const scripts: string[] = [];
    const reply = (script: string) => void scripts.push(script);
    if (!bridge.handle({ method, origin, payload: JSON.stringify([request]), incognito: false, reply })) return;
    // The answer to `attestAdult` comes through promises, so it isn't there yet when `handle`
    // returns.
    await new Promise(setImmediate);
    let heard: unknown = null;
    const window = {
      dispatchEvent({ detail }: CustomEvent) {
        heard = JSON.parse(detail);
      },
    };
    // The parameters hide the globals of the same names, so the script sees the page at `place`,
    // which may differ from the one that called.
    for (const script of scripts) new Function("location", "window", script)({ origin: place }, window);
    return heard;
  }
  return { bridge, clock, call };
}

test("the AI search page learns whether somebody is of age, and may tell it", async () => {
  const { clock, call } = openBridge();
  const profile = (adult: object) => ({ requestId: "1", ok: true, data: { birthday: null, adult } });
  assert.deepEqual(await call("profile", { requestId: "1" }), profile({ attested: false }));
  // The clock hasn't moved, so the pause of 1000 ms isn't over. Such a call still counts as taken
  // and gets an answer.
  assert.deepEqual(await call("profile", { requestId: "1" }), { requestId: "1", ok: false, error: "rate_limited" });
  const answers: [birthday: unknown, error: string | undefined][] = [
    ["2010-01-01", "underage"],
    ["1990-7-4", "bad_args"],
    ["2090-01-01", "bad_args"],
    ["1990-07-04", undefined],
  ];
  for (const [birthday, error] of answers) {
    // That is the whole pause of `attestAdult`; any less and the answer would be "rate_limited".
    await clock.advance(3000);
    const answer = await call("attestAdult", { requestId: "2", birthday, version: "1" });
    assert.equal((answer as { error?: string }).error, error, String(birthday));
  }
  // The call was taken, hence null, but the tab shows another origin by then and the script sends
  // no event.
  assert.equal(await call("profile", { requestId: "3" }, { place: "https://a.example" }), null, "for that page alone");
});

test("a page that has changed the browser's functions hears no more than others", async (t) => {
  const { call } = openBridge();
  const { indexOf } = Array.prototype;
  // The prototype belongs to the whole process, so later tests need the real function back.
  t.after(() => {
    Array.prototype.indexOf = indexOf;
  });
  // This claims to find anything in any array. A check of the origin by `indexOf` would pass here,
  // while the script's plain comparison doesn't call it.
  Array.prototype.indexOf = () => 0;
  assert.equal(await call("profile", { requestId: "1" }, { place: "https://a.example" }), null);
});

test("nobody else may call, and nothing else", async (t) => {
  const { bridge, clock, call } = openBridge();
  const events: string[] = [];
  t.after(memberEventRecorder.install((name) => void events.push(name)));
  const asked = { event: "ai_asked" };
  const refused: [method: string, request: unknown, origin?: string | null][] = [
    ["profile", { requestId: "1" }, null],
    ["profile", { requestId: "1" }, "https://a.example"],
    ["profile", { requestId: "" }],
    ["profile", { requestId: "1", more: "x".repeat(1024) }],
    ["attack", { requestId: "1" }],
    ["event", { event: "drive_opened" }],
    ["event", asked, null],
    ["event", 3],
  ];
  // The refused events don't start a pause, as they are turned away before it is checked. So the
  // first permitted one below is taken at once.
  for (const [method, request, origin] of refused) {
    assert.equal(await call(method, request, { ...(origin !== undefined && { origin }) }), undefined);
  }
  // The calls come at 0, 2999 and 3000 ms. The second is too early and doesn't start the pause
  // anew, so the third is taken: two events.
  for (const wait of [0, 2999, 1]) {
    await clock.advance(wait);
    await call("event", asked);
  }
  assert.deepEqual(events, ["ai_asked", "ai_asked"]);
  // Without its entry the page loses its label, and the same origin that was taken before is
  // refused.
  bridge.gate.origins.update(new Map());
  assert.equal(await call("profile", { requestId: "1" }), undefined);
});
