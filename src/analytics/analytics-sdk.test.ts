/*
 * Drives the whole library against a test cloud and a test platform, with a clock that the tests
 * move on themselves. `open` makes the cloud and the platform once for a test, and its `run` puts
 * a library on top; a second `run` finds the files of the first, as the next start of an app
 * would. The tests then look at what the cloud was asked, which events it took and what the cache
 * file holds. `until` repeats a condition, often with a step of the clock in it.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import { APP_VERSION } from "../base/app-version.ts";
import { fileInDir } from "../base/file-in-dir.ts";
import { reportingSuppression } from "../base/reporting-suppression.ts";
import { MethodChannel } from "../platform/method-channel.ts";
import { StandardCodec } from "../platform/standard-codec.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { RouteStack } from "../toolkit/route-stack.ts";
import { runTestAnalytics, until } from "./test-analytics.node.ts";

const BATCH = "/reports/api/eventTracking/batchReport.json";
const MINUTE = 60_000;

async function open(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const platform = openTestPlatform(t, { http: { cloud: cloud.place } });
  const file = (name: string) => platform.files.readText(fileInDir(platform.directories.documents, name));
  const cached = async () => (await file("vexel_events_cache.jsonl")) ?? "";
  const names = () => cloud.reportedEvents().map(({ event }) => event);
  return { cloud, platform, file, cached, names, run: () => runTestAnalytics(platform, cloud.place) };
}

const click = (element: string) => ({ type: "click", page: "tabs", element, extra: {} }) as const;

test("nothing is asked, written or sent before the person agrees; what waited then follows who is signed in", async (t) => {
  const { cloud, platform, run } = await open(t);
  const { analytics, clock } = run();
  analytics.receive({ type: "login", accountId: "123456", extra: {} });
  // More than is kept before the start: of items 0 to 204 the first six are gone, and 199 arrive.
  for (let i = 0; i < 205; i++) analytics.receive(click(`item ${i}`));
  await clock.advance(MINUTE);
  assert.deepEqual([cloud.requests, await platform.files.list(platform.directories.documents)], [[], []]);

  analytics.start();
  await analytics.ready;
  await until(async () => {
    await clock.advance(0);
    return cloud.requests.includes("GET /reports");
  });
  await until(async () => {
    await clock.advance(5_000);
    // 199 clicks, `sdk_init` and the cold start make 201.
    return cloud.reportedEvents().length >= 201;
  });
  const clicks = cloud.reportedEvents().filter(({ event }) => event === "app_pageitem_click");
  // The place of one was taken by who is signed in.
  assert.deepEqual([clicks.length, clicks[0].payload.item_id, clicks[0].uid], [199, "item 6", "123456"]);
});

test("an event is sent in its exact form, and signed", async (t) => {
  const { cloud, file, run } = await open(t);
  const { analytics, clock } = run();
  analytics.start();
  await analytics.ready;
  analytics.receive({ type: "navigate", page: "web", element: "tabs", extra: {} });
  await until(async () => {
    await clock.advance(5_000);
    return cloud.reportedEvents().some(({ event }) => event === "navigation");
  });
  const event = cloud.reportedEvents().find((one) => one.event === "navigation");
  const config = JSON.parse((await file("analytics_event_types_config.json"))!);
  assert.equal(config.enabled_event_types.length, 16);
  // What differs from run to run is taken out and checked by itself below; the rest must match
  // whole, so a new field in the envelope fails here until it is added.
  const { sid, event_id, event_sig, client_ts, app_id, device_id, device_fingerprint, ...fixed } = event;
  // `deepEqual` doesn't look at the order of keys, so the order is compared as text.
  assert.equal(
    Object.keys(event).join(" "),
    "event channel app_id uid sid client_ts device device_id device_brand device_model user_agent system_name " +
      "system_version device_fingerprint fp_version sdk_version app_version event_id payload event_sig_version event_sig",
  );
  assert.deepEqual(fixed, {
    event: "navigation",
    channel: "",
    uid: "",
    device: "Android",
    device_brand: "",
    device_model: "",
    user_agent: "",
    system_name: "Android",
    system_version: "",
    fp_version: "4.0.0",
    sdk_version: "1.5.3",
    app_version: APP_VERSION,
    event_sig_version: "2.0.0",
    payload: { navigation_key: "tab_switcher", navigation_name: "标签管理" },
  });
  assert.equal(device_id, await file("analytics_device_id.txt"));
  assert.equal(device_fingerprint, await file("analytics_device_fingerprint.txt"));
  for (const text of [sid, event_id]) assert.match(text, /^[0-9a-f]{32}$/);
  // The cloud takes only those that are signed rightly.
  assert.match(event_sig, /^[0-9a-f]{64}$/);
  assert.ok(client_ts > 1_700_000_000 && /^[A-Z]{4}-\d{3}$/.test(app_id));
});

test("each event arrives once, over a lost answer, servers that are away, and the end of the app", async (t) => {
  const { cloud, cached, run, names } = await open(t);
  const first = run();
  first.analytics.start();
  await first.analytics.ready;
  await until(() => cloud.requests.includes("GET /reports"));
  // The cloud takes this batch, but the answer is lost. To the library that looks like a failure,
  // so it has reason to send the same events again, and the list below must still show them once.
  cloud.fail(BATCH, { cut: "answer" }, 1);
  await until(async () => {
    await first.clock.advance(5_000);
    return names().includes("sdk_init");
  });
  // 204 is a success in HTTP, yet it mustn't count as taken: the click below has to arrive later.
  cloud.fail(BATCH, { status: 204 });
  first.analytics.receive(click("while away"));
  await first.clock.advance(MINUTE);
  await first.lifecycle.detach();
  // Waits for the last event of this run to be on the disk, since the second run has nothing else
  // to take it from.
  await until(async () => (await cached()).includes("terminate"));

  const second = run();
  second.analytics.start();
  await second.analytics.ready;
  cloud.fail(BATCH, null);
  await until(async () => {
    await second.clock.advance(5_000);
    return names().filter((name) => name === "sdk_init").length === 2;
  });
  const expected = ["sdk_init", "app_lifecycle", "app_pageitem_click", "app_lifecycle", "app_lifecycle"];
  // What the first run left comes before the events of the second. The two `app_lifecycle` after
  // the click are `background` and `terminate`, and the one at the end is the new cold start.
  assert.deepEqual(names(), [...expected, "sdk_init", "app_lifecycle"]);
  const sent = cloud.requests.length;
  await second.clock.advance(10 * MINUTE);
  assert.equal(cloud.requests.length, sent);
});

test("a device that is too slow to say at once which one it is reports as others do", async (t) => {
  const { cloud, platform, run } = await open(t);
  const { analytics, clock } = run();
  const id = Promise.withResolvers<string>();
  const native = new MethodChannel(platform.native, "analytics_sdk", new StandardCodec({ maps: "objects" }));
  const asked: string[] = [];
  native.setHandler((method) => {
    asked.push(method);
    // Other questions are answered with null at once, so the id alone holds up the start.
    return method === "getDeviceId" ? id.promise : null;
  });
  analytics.start();
  analytics.receive(click("early"));
  await until(() => asked.length > 0);
  // `start` waits for the id without a limit, so the early click is held back for these nine
  // seconds and isn't dropped.
  await clock.advance(9_000);
  id.resolve("slow phone");
  await analytics.ready;
  await until(async () => {
    await clock.advance(5_000);
    return cloud.reportedEvents().some(({ payload }) => payload.item_id === "early");
  });
  assert.equal(cloud.reportedEvents()[0].device_id, "slow phone");
});

test("while its configuration hangs a visit is kept, and after ten seconds what the last one wanted is sent", async (t) => {
  const { cloud, platform, file, cached, run, names } = await open(t);
  const first = run();
  first.analytics.start();
  await first.analytics.ready;
  // The next runs get no configuration in time, so they need the servers that this one has left in
  // the file.
  await until(() => file("vexel_domains_cache.json"));
  await first.lifecycle.detach();
  // Takes the place of the kept configuration. With clicks alone wanted, `sdk_init`, the lifecycle
  // events and the navigation of each visit must not arrive.
  const wanted = JSON.stringify({ enabled_event_types: ["app_pageitem_click"] });
  await platform.files.writeAtomic(
    fileInDir(platform.directories.documents, "analytics_event_types_config.json"),
    wanted,
  );

  const hanging = Promise.withResolvers<void>();
  cloud.fail("/partner/analytics/config", { until: hanging.promise });
  const visit = async (item: string) => {
    const visitor = run();
    visitor.analytics.start();
    await visitor.analytics.ready;
    visitor.analytics.receive(click(item));
    visitor.analytics.receive({ type: "navigate", page: "web", element: "tabs", extra: {} });
    // One second short of the ten after which the library stops waiting for its configuration.
    await visitor.clock.advance(9_000);
    return visitor;
  };
  const short = await visit("short");
  await short.lifecycle.detach();
  await until(async () => (await cached()).includes("short"));
  const long = await visit("long");
  assert.deepEqual(names(), []);
  await until(async () => {
    await long.clock.advance(1_000);
    return names().length >= 2;
  });
  const items = cloud.reportedEvents().map(({ payload }) => payload.item_id);
  assert.deepEqual(items, ["short", "long"]);
  hanging.resolve();
});

test("clearing the history takes back searches that haven't been sent", async (t) => {
  const { cloud, cached, run, names } = await open(t);
  const { analytics, clock, lifecycle } = run();
  cloud.fail(BATCH, { status: 500 });
  analytics.start();
  await analytics.ready;
  const search = (query: string) => analytics.receive({ type: "search", query, extra: {} });
  search("on disk");
  // A pause makes the store flush, which brings the first search to the disk. The second one comes
  // after it, so that both places have one to forget.
  await lifecycle.pause();
  await until(async () => (await cached()).includes("on disk"));
  search("in the buffer");
  analytics.receive(click("kept"));
  await analytics.forgetSearches();
  // Writes what is still in memory, so a search left there would show up in the file.
  await lifecycle.detach();
  await until(async () => (await cached()).includes("terminate"));
  assert.doesNotMatch(await cached(), /keyword_search|on disk|in the buffer/);
  assert.match(await cached(), /kept/);
  cloud.fail(BATCH, null);
  await until(async () => {
    await clock.advance(MINUTE);
    return names().length > 0;
  });
  assert.ok(names().includes("app_pageitem_click") && !names().includes("keyword_search"));
});

test("nobody looks whether the device moves while a private tab is in front", async (t) => {
  const { run } = await open(t);
  const { analytics, clock, sensors } = run();
  analytics.start();
  await analytics.ready;
  analytics.receive({ type: "pageEnter", page: "tabs", extra: {} });
  assert.equal(sensors.size, 1);
  // `install` gives back its release. Without it the tests that follow would run suppressed, since
  // `reportingSuppression` is shared by the whole process.
  t.after(reportingSuppression.install(() => true));
  await clock.advance(5_000);
  for (let minute = 0; minute < 3; minute++) {
    await clock.advance(MINUTE);
    assert.equal(sensors.size, 0);
  }
});

test("a session ends after more than half an hour without anybody, and its summary still belongs to it", async (t) => {
  const { cloud, run } = await open(t);
  const { analytics, clock, lifecycle, sensors } = run();
  const routes = new RouteStack({ homeName: "main" });
  routes.addObserver(analytics.pages);
  routes.attachView();
  analytics.start();
  await analytics.ready;
  analytics.receive({ type: "pageEnter", page: "tabs", extra: {} });
  for (const strength of [9.8, 11]) {
    sensors.get("accelerometer")!(strength);
    await clock.advance(200);
  }
  void routes.push({ name: "account/home", build: () => null });
  await clock.advance(1_000);
  const release = reportingSuppression.install(() => true);
  t.after(release);
  // Pushed while suppressed, so it gets no entry in the stays, and its time goes to "user_center".
  void routes.push({ name: "downloads", build: () => null });
  release();
  await lifecycle.pause();
  // Exactly the limit, which must be passed and not just reached: the session goes on.
  await clock.advance(30 * MINUTE);
  await lifecycle.resume();
  await lifecycle.pause();
  // One ms over the limit ends it.
  await clock.advance(30 * MINUTE + 1);
  await lifecycle.resume();
  await until(async () => {
    await clock.advance(5_000);
    return cloud.reportedEvents().some(({ event }) => event === "app_session_summary");
  });
  const events = cloud.reportedEvents();
  const summary = events.find(({ event }) => event === "app_session_summary");
  // The summary is made when the session is already over, but before the id changes, so it has the
  // old `sid`.
  const ofSession = events.filter(({ sid, event }) => sid === summary.sid && event !== "app_session_summary");
  const { payload } = summary;
  assert.deepEqual(
    ofSession.map((event) => event.payload.lifecycle_event_key ?? event.event),
    ["sdk_init", "cold_start", "app_page_view", "background", "warm_start", "foreground", "background"],
  );
  // The session is changed before the return is reported, so `warm_start` is the first event of
  // the new one.
  assert.equal(events.filter(({ sid }) => sid !== summary.sid)[0].payload.lifecycle_event_key, "warm_start");
  assert.equal(payload.event_count_total, ofSession.length);
  // By the clock 60 minutes and 1_401 ms have passed: 400, 1_000, 30 minutes, and 30 minutes with
  // 1 ms. The session ends half an hour after its last activity, though, which is the first return
  // at 30 minutes and 1_400 ms, so the odd ms isn't counted.
  assert.equal(payload.session_duration_ms, 60 * MINUTE + 1_400);
  assert.deepEqual([payload.sensor_count_active, payload.sensor_signature.length], [1, 64]);
  assert.deepEqual(
    payload.page_stay_list.map((stay: Record<string, unknown>) => [stay.page_key, stay.stay_duration_ms]),
    [
      ["main", 400],
      ["user_center", 60 * MINUTE + 1_000],
    ],
  );
});
