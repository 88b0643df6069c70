/*
 * Drives an `ActivityBridge` with JSON calls, as a page would, against a test cloud, and checks
 * sign-in, check-in, exchanges and the turning away of unfit or too frequent calls. `openPages`
 * gives each test its own cloud, accounts, files and clock, and `call` reduces a reply to its
 * result or its code. Where an exchange is disturbed, the tests ask again with the same key, some
 * after `restart` has built a new bridge over the same files, and then compare points and claims
 * to see what was booked.
 */
import assert from "node:assert/strict";
import { mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { ActivityBridge } from "./activity-bridge.ts";
import { startMember, userKeyOf } from "./start-member.ts";

// The tests provoke failures on purpose, and their log lines would only clutter the output.
setLineSink(() => {});

const ORIGIN = "http://activity.nimbrel.localhost";
const dark = { dark: true, reducedMotion: false, brandName: "Nimbrel", locale: "zh-Hant", skin: "mono" };

// biome-ignore lint/suspicious/noExplicitAny: a test looks for what it expects.
type Json = any;

/** The activity pages on a device with a cloud. A check-in gives enough for what there is to have. */
async function openPages(t: TestContext) {
  const cloud = await TestCloud.start(t, { dayPoints: 1000 });
  const accounts = openTestDevice(t, cloud.place);
  const { directories, files } = openTestPlatform(t);
  // Moves only when a test or `call` moves it, and is shared by all starts, so time doesn't jump
  // back after a restart.
  const clock = new FakeClock();
  // An object, so that a test can exchange `open` later: the host looks it up at each sign-in. As
  // it stands, it closes at once without signing anybody in.
  const signIn = { open: (): Promise<unknown> => Promise.resolve() };
  /** As after a start of the app: only files and account are what they were. */
  function start() {
    // `disk` is asked first at each access, so a test can replace a single method and get the real
    // one back by deleting it. `bind` keeps `this` on the real files instead of the proxy.
    const platform = { files: new Proxy(files, { get: (_, name) => disk[name] ?? (files as Json)[name].bind(files) }) };
    // Lifecycle, member and bridge are new at each start, so what they held in memory is gone and
    // has to come from the files.
    const lifecycle = new AppLifecycle();
    const member = startMember({ platform, accounts, clock, lifecycle, filesDir: directories.support });
    const host = {
      hostTheme: () => dark,
      currentUserKey: () => userKeyOf(accounts),
      openSignIn: () => signIn.open(),
    };
    const bridge = new ActivityBridge(member, host);
    bridge.setAllowedOrigins([ORIGIN]);
    return bridge;
  }
  /** What a test does in place of the files. */
  const disk: Json = {};
  // Replaced by `restart`. `call` reads the variable each time and so talks to the newest bridge.
  let bridge = start();
  let calls = 0;
  /** The result, or the code of the error; "?" follows it when something may have been booked. */
  async function call(method: string, ...args: unknown[]): Promise<Json> {
    // Pages that ask more often are a case of their own.
    clock.setNow(clock.now() + 1000);
    // The count runs on over restarts, so no two calls of a test have the same id.
    const payload = JSON.stringify([{ id: `call-number-${calls++}`, method, args }]);
    const reply = JSON.parse((await bridge.handleCall({ origin: ORIGIN, payload, close: async () => {} }))!);
    // "network" with `unknown` set becomes "network?", while a result is passed on as it is, null
    // included.
    return reply.ok ? reply.result : reply.code + (reply.unknown ? "?" : "");
  }
  // Registering also signs in. The check-in then brings 1000 points, and the answer holds the
  // points and the items to exchange them for.
  async function join(name: string) {
    await accounts.register(name, "a long password");
    await call("checkin", `checkin-${name}`);
    return call("getWelfare");
  }
  const offer = async (id: string) => (await call("getWelfare")).items.find((item: Json) => item.id === id);
  // Has to be the name that the records really have, because a test puts a directory and a broken
  // file in their place.
  const records = path.join(directories.support, "activity_redeem_records.json");
  return {
    cloud,
    accounts,
    clock,
    signIn,
    disk,
    call,
    join,
    offer,
    records,
    // A function, since a plain value would still be the first bridge after a restart.
    bridge: () => bridge,
    restart: () => {
      bridge = start();
    },
  };
}

test("whoever isn't signed in sees what there is, and signs in on the spot", async (t) => {
  const { accounts, signIn, call } = await openPages(t);
  const { theme, skin, locale, methods } = await call("env");
  assert.deepEqual([theme, skin, locale, methods.length], ["dark", "mono", "zh-Hant", 12]);
  const hub = await call("getHub");
  // Without an account, points and make-ups are null rather than 0, while the signed days are an
  // empty list.
  assert.deepEqual([hub.loggedIn, hub.points, hub.sign.signed, hub.sign.makeupLeft], [false, null, [], null]);
  assert.equal(hub.sign.dayPoints[hub.sign.today], 1000);
  assert.ok(Array.isArray(hub.rules.checkin));
  assert.equal((await call("getWelfare")).items[0].pendingKey, undefined);
  // The same key succeeds further down, so a refusal for want of a sign-in doesn't use it up.
  assert.equal(await call("checkin", "one-check-in"), "unauthenticated");
  assert.equal(await call("attack"), "not_open");

  let signIns = 0;
  // Holds the sign-in open until the test closes it, so that all six logins are waiting at the
  // same time.
  const closed = Promise.withResolvers<void>();
  signIn.open = () => {
    signIns++;
    return closed.promise;
  };
  const waiting = Array.from({ length: 6 }, () => call("login"));
  assert.equal((await call("getHub")).loggedIn, false, "whoever signs in takes nobody's place");
  await accounts.register("mira", "a long password");
  closed.resolve();
  // The set folds six answers into one value: only if all say true is it {true}. The 1 shows that
  // six logins shared one sign-in.
  assert.deepEqual(
    [new Set((await Promise.all(waiting)).map(({ loggedIn }) => loggedIn)), signIns],
    [new Set([true]), 1],
  );

  assert.equal((await call("checkin", "one-check-in")).reward.amount, 1000);
  assert.equal((await call("checkin", "one-check-in")).reward.amount, 1000, "the same wish is answered again");
  assert.equal(await call("checkin", "another-check-in"), "already_checked_in");
  // 1000 and not 2000: the repeated check-in was answered but not booked again.
  const { points, level, sign, tasks, rights } = await call("getHub");
  assert.deepEqual([points, level, sign.signed], [1000, 0, [sign.today]]);
  assert.equal(typeof rights.diskGb, "number");
  assert.equal(tasks.daily[0].state, "todo");
});

test("an exchange that breaks off is made once, and settled after a restart", async (t) => {
  const { cloud, call, join, offer, restart } = await openPages(t);
  const { points, items } = await join("mira");
  const [{ id, cost }] = items;
  // Hides the `path` module within this test.
  const path = `/api/v1/member/welfare/${id}/exchange`;
  for (const [cut, key] of [
    ["answer", "answer-is-cut"],
    ["request", "request-is-cut"],
  ] as const) {
    // Whether the answer or the request gets lost, the page learns the same: "network?".
    cloud.fail(path, { cut }, 1);
    assert.equal(await call("redeem", id, key, false, cost), "network?");
    assert.equal((await offer(id)).pendingKey, key);
    // The price is right, yet a second key is refused while the first exchange of this item is
    // unsettled.
    assert.equal(await call("redeem", id, "another-key", false, cost), "price_changed");
    restart();
    // The new bridge can know the key only from the files.
    assert.deepEqual(await call("getPendingRedeem", id), { key });
    // With true the pending exchange is taken up again under its old key, and no price is needed.
    assert.equal((await call("redeem", id, key, true)).reward.kind, "no_ads");
    assert.equal(await call("ackRedeem", key), null);
    assert.equal((await offer(id)).pendingKey, null);
  }
  // Each round sent its key twice, but just two exchanges are paid and listed.
  assert.equal((await call("getWelfare")).points, points - 2 * cost);
  assert.equal((await call("getWelfareClaims")).items.length, 2);
});

test("what the person hasn't seen or wanted isn't exchanged", async (t) => {
  const { cloud, clock, call, join } = await openPages(t);
  const { items } = await join("mira");
  const [{ id, cost }, { id: otherId }] = items;
  // A price that is one too low, a missing price and an unknown item count as a changed price.
  // Taking up an exchange that was never recorded is the one case with "?", since nothing here
  // tells whether it was booked.
  const refusals: [args: unknown[], code: string][] = [
    [[id, "a-fresh-key", false, cost - 1], "price_changed"],
    [[id, "a-fresh-key", false], "price_changed"],
    [["nothing", "a-fresh-key", false, cost], "price_changed"],
    [[id, "never-stored", true, cost], "server_error?"],
    [["..", "a-fresh-key", false, cost], "invalid_args"],
    [[id, "short", false, cost], "invalid_args"],
  ];
  for (const [args, code] of refusals) assert.equal(await call("redeem", ...args), code, JSON.stringify(args));

  cloud.fail(`/api/v1/member/welfare/${id}/exchange`, { cut: "request" }, 1);
  assert.equal(await call("redeem", id, "given-up", false, cost), "network?");
  // A key belongs to the item it was first used for.
  assert.equal(await call("redeem", otherId, "given-up", false, cost), "invalid_args?");
  // After 11 minutes on the fake clock the exchange whose request was cut counts as not charged,
  // and neither a pending key nor a claim is left.
  await clock.advance(11 * 60_000);
  assert.equal(await call("redeem", id, "given-up", true), "not_charged");
  assert.equal(await call("getPendingRedeem", id), null);
  assert.equal((await call("getWelfareClaims")).items.length, 0);
});

test("an exchange that can't be written down isn't sent", async (t) => {
  const { cloud, disk, records, call, join, restart } = await openPages(t);
  const [{ id, cost }] = (await join("mira")).items;
  const exchange = () => call("redeem", id, "on-a-bad-disk", false, cost);
  disk.writeAtomic = () => Promise.reject(new Error("no space"));
  restart();
  // Called again after each restart, since the welfare that `join` read came through the previous
  // bridge.
  await call("getWelfare");
  // There is no "?" here: the record comes before the request, so nothing can have been booked.
  assert.equal(await exchange(), "server_error");
  delete disk.writeAtomic;
  restart();
  await call("getWelfare");
  // Something is there, and nobody can tell what it says.
  await mkdir(records);
  assert.equal(await exchange(), "server_error");
  // An error and not null, as null would mean that nothing is pending.
  assert.equal(await call("getPendingRedeem", id), "server_error");
  // The cloud's own list shows that neither attempt was sent.
  assert.deepEqual(
    cloud.requests.filter((line) => line.startsWith("POST") && line.endsWith("/exchange")),
    [],
  );
  await rm(records, { recursive: true });
  // A broken file doesn't end all exchanges for good.
  await writeFile(records, '"{');
  assert.equal((await exchange()).reward.kind, "no_ads");
});

test("whoever signs in meanwhile neither pays for an exchange nor hears of it", async (t) => {
  const { cloud, accounts, call, join } = await openPages(t);
  const [{ id, cost }] = (await join("mira")).items;
  // Kept before the next registration changes the current account, so that the test can switch
  // back.
  const mira = accounts.currentSavedAccount()!;
  const signedIn = Promise.withResolvers<void>();
  cloud.fail(`/api/v1/member/welfare/${id}/exchange`, { until: signedIn.promise }, 1);
  // Not awaited yet: it has to be under way while somebody else signs in.
  const exchange = call("redeem", id, "of-mira-alone", false, cost);
  const isAsked = () => cloud.requests.some((line) => line.endsWith("/exchange"));
  try {
    // Uses real timers, because the fake clock doesn't drive the network. It looks up to 1000
    // times, 5 ms apart, and then goes on in any case.
    for (let looks = 0; !isAsked() && looks < 1000; looks++) await new Promise((resolve) => setTimeout(resolve, 5));
    await accounts.register("noah", "a long password");
  } finally {
    // The cloud doesn't end before it has answered.
    signedIn.resolve();
  }
  assert.match(await exchange, /\?$/);
  const seen = await call("getWelfare");
  // Noah never checked in, so he has 0 points, and Mira's pending key isn't shown to him.
  assert.deepEqual([seen.points, seen.items[0].pendingKey], [0, null]);
  // Even with the right key, another account can't take up the exchange.
  assert.equal(await call("redeem", id, "of-mira-alone", true, cost), "server_error?");
  await accounts.switchTo(accounts.savedAccountById(mira.userId)!);
  assert.deepEqual(await call("getPendingRedeem", id), { key: "of-mira-alone" });
  assert.equal((await call("redeem", id, "of-mira-alone", true)).reward.kind, "no_ads");
  // Paid once, and from Mira's points.
  assert.equal((await call("getWelfare")).points, 1000 - cost);
});

test("only the activity pages are answered, and only as fast as a person is", async (t) => {
  const { call, bridge } = await openPages(t);
  const env = JSON.stringify([{ id: "0123456789", method: "env" }]);
  // `before` lands ahead of the id in the JSON text, so 300 letters there push the id back. An
  // empty `before` adds nothing.
  const long = (text: string, before = "") =>
    JSON.stringify([{ ...(before && { before }), id: "0123456789", method: "env", args: [text] }]);
  // Unlike `call`, this doesn't move the clock, so its calls all fall on the same moment. Null
  // means that there was no reply at all.
  const ask = async (payload: string, origin: string | null = ORIGIN) => {
    const reply = await bridge().handleCall({ origin, payload, close: async () => {} });
    return reply && (JSON.parse(reply).message ?? "answered");
  };
  await call("env");
  // A call may also come as a string inside the array. The origin with ":80" is refused although
  // 80 is the default port of http. 6000 Chinese characters are too much because they take 18,000
  // bytes in UTF-8.
  const cases: [payload: string, origin: string | null, reply: string | null][] = [
    [env, ORIGIN, "answered"],
    [JSON.stringify([env.slice(1, -1)]), ORIGIN, "answered"],
    [env, null, null],
    [env, "http://nimbrel.localhost", null],
    [env, `${ORIGIN}:80`, null],
    ["{", ORIGIN, null],
    ["[null]", ORIGIN, null],
    ['[{"id":"abc","method":"env"}]', ORIGIN, null],
    [long("字".repeat(6000)), ORIGIN, "request too large"],
    [JSON.stringify([long("x".repeat(20_000))]), ORIGIN, "request too large"],
    [long("x".repeat(20_000), "y".repeat(300)), ORIGIN, null],
  ];
  for (const [payload, origin, reply] of cases) assert.equal(await ask(payload, origin), reply, payload.slice(0, 60));
  const flood = await Promise.all(Array.from({ length: 30 }, () => ask(env)));
  // An upper bound, as the cases above ran at the same moment of the clock.
  assert.equal(flood.filter((reply) => reply === "answered").length <= 10, true);
  assert.equal(flood.at(-1), "too many calls");
  // `call` first moves the clock by a second, and that is enough to be answered again.
  assert.equal((await call("env")).theme, "dark");
});
