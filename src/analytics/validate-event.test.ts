/*
 * Checks what `validateEvent` mends, what it takes out and when it drops an event, and how a video
 * event gets its id. The tests share one identity and one event that passes; each replaces just
 * the fields it is about. Two tables yield one test per row, and the last two tests also go
 * through the code that builds envelopes.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { test } from "node:test";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { EnvelopeIdentity } from "./event-envelope.ts";
import { VideoEvent } from "./event-types.ts";
import { LibraryEvent } from "./library-event.ts";
import { validateEvent } from "./validate-event.ts";

const identity = new EnvelopeIdentity(new FakeClock("2027-01-01T00:00:00Z"));
Object.assign(identity, { appId: "ABCD-123", deviceId: "d", sessionId: () => "s" });
/**
 * It must pass as it is, or the tests that expect null would prove nothing.
 */
const event = new LibraryEvent(identity, "app_pageitem_click", {}).toJson();

/**
 * Names are trimmed before they are cut, so 130 letters between spaces become 128. A key without a
 * rule isn't trimmed: 300 times " z" is 600 units, of which 500 stay, or 250 pairs with the
 * leading space.
 */
const payloads: [what: string, payload: Record<string, unknown>, expected: unknown, name?: string][] = [
  ["cuts and trims names", { item_name: ` ${"x".repeat(130)} ` }, { item_name: "x".repeat(128) }],
  ["takes out what isn't right", { "a b": 1, position: -1, click_position: 0, play_progress: 101, item_id: " " }, {}],
  ["reads numbers", { position: "3", play_progress: 7.9 }, { position: 3, play_progress: 7 }],
  ["cleans lists of ads", { ad_id: " a,, b " }, { ad_id: "a,b" }],
  ["leaves other values, but cuts long texts", { x: null, y: " z".repeat(300) }, { x: null, y: " z".repeat(250) }],
  ["drops an event without what it is about", { click_item_id: "" }, null],
  ["lets only the start say that it doesn't know", { screen_width: -1 }, { screen_width: -1 }, "sdk_init"],
];
for (const [what, payload, expected, name = "app_pageitem_click"] of payloads) {
  test(`the check ${what}`, () => {
    assert.deepEqual(validateEvent({ ...event, event: name, payload }, identity)?.payload ?? null, expected);
  });
}

/**
 * One bad field is enough to drop the event. The time 5 is a whole number but lies before the year
 * 2000, and the device id is empty once trimmed.
 */
const broken = {
  event: "No",
  event_id: "a-b",
  app_id: "",
  device_id: " ",
  client_ts: 5,
  device: "fridge",
  payload: [],
};
for (const [key, value] of Object.entries(broken)) {
  test(`an event with ${JSON.stringify(value)} as ${key} is dropped`, () => {
    assert.equal(validateEvent({ ...event, [key]: value }, identity), null);
  });
}

test("the library's own words can't be taken", () => {
  // The key stays on the shared identity, so the test below runs with it too.
  identity.signingKey = "key";
  const payload = { event_sig: "x", sdk_type: "x", kept: 1 };
  // The check has no rule for these two payload keys and would keep them, so it is
  // `prepareEnvelope` that takes them out.
  const sent = validateEvent(identity.prepareEnvelope({ ...event, device_fingerprint: "x", payload }), identity);
  assert.deepEqual([sent?.device_fingerprint, sent?.payload], ["", { kept: 1 }]);
  assert.match(String(sent?.event_sig), /^[0-9a-f]{64}$/);
});

test("an event's id follows from who reports what, and when", () => {
  const video = {
    ...({ videoId: "v", videoTitle: "", videoContentType: "video", videoBehavior: "video_pause" } as const),
    videoDuration: 60,
    playDuration: 3,
    playProgress: 5,
  };
  const parts = [
    "video_event",
    "ABCD-123",
    "",
    "",
    "Android",
    "d",
    "",
    "",
    "1798761600",
    "s",
    "v",
    "",
    "default",
    "默认分类",
    "default",
    "默认标签",
    "60",
    "3",
    "5",
    "video_pause",
    "暂停",
    "video",
    "",
    "100",
  ];
  const md5 = (text: string) => createHash("md5").update(text).digest("hex");
  // Each part is hashed before the join. A "|" inside a title therefore can't shift the borders
  // between parts, and empty parts still count. The time among the parts is the fake clock's start
  // in seconds.
  assert.equal(new VideoEvent(identity, video).toJson().event_id, md5(parts.map(md5).join("|")));
});
