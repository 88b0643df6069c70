/*
 * Runs the pages' ActivityCenter against a real ActivityBridge and a test cloud, and checks that
 * lost answers, refusals, restarts and changes of account neither book twice nor show a wrong
 * balance. Requests go from the center through its client straight into the bridge's `handleCall`,
 * and the reply is handed back to the client. `cloud.fail` spoils the next request to a path, so
 * it has to be called just before the step that is meant to break.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../../account/test-device.node.ts";
import { openTestPlatform } from "../../platform/test-platform.node.ts";
import { AppLifecycle } from "../../toolkit/app-lifecycle.ts";
import { setLineSink } from "../../toolkit/error-reporter.ts";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { ActivityBridge } from "../activity-bridge.ts";
import { startMember, userKeyOf } from "../start-member.ts";
import { ActivityCenter, type ExchangeOutcome } from "./activity-center.ts";
import { BridgeClient, BridgeError } from "./bridge-client.ts";

// The provoked failures are reported through `debugPrint`, which would clutter the test output.
setLineSink(() => {});

/**
 * Calls have to come from an allowed origin: for another one the bridge returns null, and the
 * client would hear nothing.
 */
const ORIGIN = "http://activity.nimbrel.localhost";
const EXCHANGE = "/api/v1/member/welfare/no-ads-week/exchange";
const PRICE = 150;

/** The pages on the app's own bridge, with a cloud. A check-in gives enough for what there is to have. */
async function openPages(t: TestContext) {
  const cloud = await TestCloud.start(t, { dayPoints: 1000 });
  const accounts = openTestDevice(t, cloud.place);
  const { directories, files } = openTestPlatform(t);
  const clock = new FakeClock();
  // Lives outside `start`, so keys of unfinished bookings outlast a restart and are shared by all
  // centers of one test.
  const stored = new Map<string, string>();
  const storage = {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, value: string) => void stored.set(name, value),
    removeItem: (name: string) => void stored.delete(name),
  };
  /** As after a start of the app, which opens its tabs again. */
  function start(): ActivityCenter {
    const lifecycle = new AppLifecycle();
    const member = startMember({ platform: { files }, accounts, clock, lifecycle, filesDir: directories.support });
    const bridge = new ActivityBridge(member, {
      hostTheme: () => ({ dark: false, reducedMotion: false, brandName: "", locale: "en", skin: "nebula" }),
      // Looked up at each call, so a sign-out or a new account also affects centers that are
      // already running.
      currentUserKey: () => userKeyOf(accounts),
      openSignIn: async () => {},
    });
    bridge.setAllowedOrigins([ORIGIN]);
    const client = new BridgeClient(async (request) => {
      // So many calls in one second are a case of their own.
      clock.setNow(clock.now() + 1000);
      const payload = JSON.stringify([request]);
      const reply = await bridge.handleCall({ origin: ORIGIN, payload, close: async () => {} });
      if (reply !== null) client.receive(reply);
    }, clock);
    return new ActivityCenter(client, storage, clock);
  }
  // The order matters: `checkIn` reads the day from the loaded hub, and the welfare list must be
  // read before an exchange, since that is when the bridge remembers the prices. Leaves a balance
  // of 1000.
  async function join(name: string): Promise<ActivityCenter> {
    await accounts.register(name, "a long password");
    const center = start();
    await center.hub.load();
    await center.checkIn();
    await center.welfare.load();
    return center;
  }
  return { cloud, accounts, clock, start, join };
}

const offerOf = (center: ActivityCenter) => center.welfare.value!.items.find(({ id }) => id === "no-ads-week")!;

/**
 * Without `openKey` this is a new attempt under a fresh key; with one it asks what became of the
 * earlier attempt.
 */
async function exchange(center: ActivityCenter, openKey: string | null = null): Promise<ExchangeOutcome> {
  return center.exchange(offerOf(center), openKey);
}

test("an exchange that breaks off is told as unknown, and asked again it is there, once", async (t) => {
  const { cloud, start, join } = await openPages(t);
  let center = await join("mira");
  // With "answer" the cloud has booked and only the reply is lost; with "request" nothing arrived,
  // and the retry does the booking. The page can't tell them apart, so both rounds expect the same
  // steps.
  for (const [i, cut] of (["answer", "request"] as const).entries()) {
    cloud.fail(EXCHANGE, { cut }, 1);
    const broken = await exchange(center);
    assert.equal(broken.kind, "unknown");
    center = start();
    await center.welfare.load();
    const { pendingKey } = offerOf(center);
    // The restarted app finds the attempt in its files, under the key that the broken one
    // reported.
    assert.equal(pendingKey, broken.kind === "unknown" && broken.key);
    const outcome = await exchange(center, pendingKey!);
    assert.equal(outcome.kind, "done");
    // Nobody can say yet whether the last answer already counted it.
    assert.equal(center.balance.value, undefined);
    // Nobody has read it yet.
    await center.welfare.load();
    assert.equal(offerOf(center).pendingKey, pendingKey);
    await center.acknowledge(pendingKey!);
    // The balance is 850 after the first round and 700 after the second, so each attempt was
    // charged once.
    assert.deepEqual([offerOf(center).pendingKey, center.balance.value], [null, 1000 - PRICE * (i + 1)]);
  }
});

test("an exchange that never arrived has charged nothing, and can be made anew", async (t) => {
  const { cloud, clock, join } = await openPages(t);
  const center = await join("mira");
  cloud.fail(EXCHANGE, { cut: "request" }, 1);
  const broken = await exchange(center);
  assert.equal(broken.kind, "unknown");
  // A prompt retry would still book, as in the test above. This late, it reports that nothing was
  // charged.
  clock.setNow(clock.now() + 11 * 60_000);
  const outcome = await exchange(center, broken.key);
  assert.deepEqual(outcome, { kind: "notCharged", key: broken.key, code: "not_charged" });
  await center.acknowledge(broken.key);
  assert.equal(center.balance.value, 1000);
  assert.equal((await exchange(center)).kind, "done");
  assert.equal(center.balance.value, 1000 - PRICE);
});

test("a balance that was asked for before an exchange doesn't come back after it", async (t) => {
  const { cloud, join } = await openPages(t);
  const center = await join("mira");
  const [isRead, isTold] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const late = {
    // Reading `until` shows that the cloud has got to the question about the balance; the promise
    // then holds the answer back until `isTold`.
    get until() {
      isRead.resolve();
      return isTold.promise;
    },
  };
  cloud.fail("/api/v1/member/summary", late, 1);
  const question = center.welfare.load();
  // Without this wait the exchange could come first, and there would be no outdated answer to
  // test.
  await isRead.promise;
  await exchange(center);
  isTold.resolve();
  // The held question is the second load, and the exchange has raised the mark to 3. So its answer
  // is dropped, and `load` asks a third time, which gives 850.
  await question;
  assert.equal(center.balance.value, 1000 - PRICE);
});

test("a refusal that was read leaves nothing open, even when the app couldn't hear of it", async (t) => {
  const { cloud, join } = await openPages(t);
  const center = await join("mira");
  const body = JSON.stringify({ error: { code: "sold_out", message: "" } });
  cloud.fail(EXCHANGE, { status: 409, body }, 1);
  const refused = await exchange(center);
  assert.equal(refused.kind, "notCharged");
  const { call } = center.client;
  // Every call fails now, so `acknowledge` can only leave its note in the storage.
  center.client.call = async () => Promise.reject(new BridgeError("timeout", "", true));
  await center.acknowledge(refused.key);
  center.client.call = call;
  // This load finds the note, hides the pending key and tells the app again.
  await center.welfare.load();
  assert.equal(offerOf(center).pendingKey, null);
  assert.equal((await exchange(center)).kind, "done");
});

test("what the app no longer knows is asked anew; what belongs to another account is said to", async (t) => {
  const { cloud, accounts, start, join } = await openPages(t);
  const center = await join("mira");
  const restarted = start();
  // The restarted app hasn't read the list yet and knows no price, so it sends nothing. The center
  // then loads the list and returns the current offer, which is why the next exchange goes
  // through.
  const changed = await restarted.exchange(offerOf(center), null);
  assert.deepEqual(changed, { kind: "changed", offer: offerOf(center) });
  assert.equal((await exchange(restarted)).kind, "done");

  cloud.fail(EXCHANGE, { cut: "answer" }, 1);
  const other = await join("theo");
  const broken = await exchange(other);
  assert.equal(broken.kind, "unknown");
  await accounts.signOut();
  // Signed out, the app refuses to look for the attempt; for the next account it looks and finds
  // none. Both come out as "elsewhere".
  assert.deepEqual(await exchange(other, broken.key), { kind: "elsewhere" });
  await accounts.register("anna", "a long password");
  assert.deepEqual(await exchange(other, broken.key), { kind: "elsewhere" });
});

test("a check-in whose answer got lost is sent again with its key, also by a page that was opened anew", async (t) => {
  const { cloud, accounts, start } = await openPages(t);
  await accounts.register("mira", "a long password");
  const checkIn = "/api/v1/member/checkin";
  const hub = "/api/v1/member/hub";
  const [page, reopened] = [start(), start()];
  await Promise.all([page.hub.load(), reopened.hub.load()]);
  cloud.fail(checkIn, { cut: "answer" }, 1);
  // After a failed check-in the center reads the hub again, and would find the day signed and
  // succeed. Only with that read broken as well does the error reach the caller.
  cloud.fail(hub, { cut: "request" }, 1);
  await assert.rejects(page.checkIn(), (error: BridgeError) => error.isDoubtful);
  // With another key the cloud would refuse it.
  await reopened.checkIn();
  // Has to be read before further calls: each moves the clock by 1000 ms, and the shown changes go
  // after 2000.
  assert.equal(reopened.changes.value[0]!.amount, 1000);
  await reopened.hub.load();
  assert.deepEqual([reopened.hub.value!.sign.signed.length, reopened.balance.value], [1, 1000]);

  // The next look at the month tells that it is done, whoever did it.
  await accounts.register("theo", "a long password");
  // The successful retry removed the stored key, so this account's check-in starts with a fresh
  // one.
  await page.hub.load();
  cloud.fail(checkIn, { cut: "answer" }, 1);
  // This time the hub can be read: it shows today as signed, so the lost answer counts as success.
  await page.checkIn();
  assert.equal(page.balance.value, 1000);
});
