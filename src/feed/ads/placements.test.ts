/*
 * Checks ads from the parsing of one item up to a manager wired to a test cloud. The first half
 * uses openManager, where a source that never runs dry and a hand-moved clock make each count
 * depend on the configuration alone. The second half goes through accounts, HTTP and the partner's
 * answers, so it runs in real time and has to wait for changes to arrive.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TestCloud } from "../../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../../account/test-device.node.ts";
import { reportingSuppression } from "../../base/reporting-suppression.ts";
import { BenefitApi } from "../../member/benefit-api.ts";
import { MemberApi } from "../../member/member-api.ts";
import { openTestPlatform } from "../../platform/test-platform.node.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { systemClock } from "../../toolkit/clock.ts";
import { BroadcastStream } from "../../toolkit/event-stream.ts";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { AdInfoRegistry, partnerAdSources } from "./partner-ads.ts";
import { type PlacementItem, parsePlacementItem } from "./placement.ts";
import { type PlacementConfig, parsePlacementConfig } from "./placement-config.ts";
import { PlacementManager, type PlacementSource } from "./placement-manager.ts";
import { createPlacementManager } from "./placements.ts";

/**
 * The last row shows that a target is judged only when the ad leads somewhere: with the kind
 * "none" even a script address doesn't cost the ad.
 */
const targets: [kind: string, target: string | undefined, allowed: boolean][] = [
  ["url", "HTTPS://shop.example/", true],
  ["url", "ftp://shop.example/", false],
  ["url", "shop.example", false],
  ["url", undefined, false],
  ["deeplink", "store://app", true],
  ["deeplink", "https://shop.example/", false],
  ["deeplink", " JavaScript:alert(1)", false],
  ["none", "javascript:alert(1)", true],
];
for (const [actionKind, actionTarget, allowed] of targets) {
  test(`an ad of the kind ${actionKind} may lead to ${actionTarget}: ${allowed}`, () => {
    const item = parsePlacementItem("home.feed", { id: "a", title: "A", actionKind, actionTarget });
    assert.equal(item !== null, allowed);
  });
}

const home = "home.feed";
const configWith = (...placements: object[]) => parsePlacementConfig({ revision: 1, placements });
const brand = { slot: home, source: "brand", enabled: true };

/**
 * Each row is loaded with a request for 2 ads, so 2 means no cap applied, 1 means a cap cut the
 * request, and 0 means the slot gave nothing. A cap of 1.9 counts as 1, while the text "1" is no
 * cap at all.
 */
const configs: [what: string, placements: object[], count: number][] = [
  ["an active slot", [brand], 2],
  ["the later of two entries", [brand, { ...brand, enabled: false }], 0],
  ["a text in place of true", [{ ...brand, enabled: "true" }], 0],
  ["a slot of its own", [{ ...brand, source: "own" }], 0],
  ["a cap of 0", [{ ...brand, daily_cap: 0 }], 0],
  ["a cap with a fraction", [{ ...brand, daily_cap: 1.9 }], 1],
  ["a cap that is none", [{ ...brand, daily_cap: "1" }], 2],
  ["another slot", [{ ...brand, slot: "home.banner" }], 0],
];
for (const [what, placements, count] of configs) {
  test(`${what} gives ${count} ads`, async () => {
    assert.equal((await openManager({ config: configWith(...placements) }).manager.load(home, 2)).length, count);
  });
}

/** A manager whose source has as many ads as it is asked for, after `before`. */
function openManager(options: { config: PlacementConfig | null; before?: () => void; isAdFree?: () => boolean }) {
  // Holds what reached the source, in order, so a report that was held back shows up as a gap.
  const events: string[] = [];
  const source: PlacementSource = {
    async fetch(_slot, count) {
      // Runs after the manager has asked and before it gets its ads, which lets a test change
      // things in mid-request.
      options.before?.();
      // Ids start at ad0 in every fetch, so a later load brings the same ads again.
      return Array.from({ length: count }, (_, i) => ({ id: `ad${i}`, title: "Ad" }));
    },
    report: (event, { id }) => events.push(`${event} ${id}`),
  };
  // One minute before midnight, local time: advancing by 60 s begins a new day.
  const clock = new FakeClock(new Date(2027, 0, 1, 23, 59).getTime());
  const config = new ValueNotifier(options.config);
  const isAdFree = options.isAdFree ?? (() => false);
  return {
    manager: new PlacementManager({ partnerSources: [source], config, isAdFree, clock, feed: null }),
    clock,
    config,
    events,
  };
}

test("a day has so many ads, a closed slot none until the restart, and incognito leaves no trace", async (t) => {
  const { manager, clock, events } = openManager({ config: configWith({ ...brand, daily_cap: 2 }) });
  const [first, second] = (await manager.load(home, 2)) as [PlacementItem, PlacementItem];
  manager.reportShown(first);
  // One of the day's two ads has been shown, so a request for five gets 2 - 1 = 1. For the same
  // reason only the first of the two loaded ads is still allowed below.
  assert.equal((await manager.load(home, 5)).length, 1);
  assert.deepEqual(manager.stillAllowed(home, [first, second]), [first]);
  const end = reportingSuppression.install(() => true);
  // The suppression is shared by the whole process. Should an assertion fail before the call of
  // end below, this keeps it from reaching later tests.
  t.after(end);
  manager.reportShown(first);
  manager.reportClick(first);
  assert.deepEqual(await manager.load(home), []);
  end();
  manager.reportShown(first);
  assert.deepEqual([await manager.load(home), manager.stillAllowed(home, [first])], [[], []]);
  // It is midnight now, and the full cap of 2 is there again although the old day's was used up.
  await clock.advance(60_000);
  assert.equal((await manager.load(home, 5)).length, 2);
  // The cap still has room here, so the empty results that follow come from the closing alone.
  manager.closeSlot(first);
  assert.deepEqual([await manager.load(home), manager.stillAllowed(home, [first])], [[], []]);
  // Four calls of reportShown and reportClick came before the closing, but the two made under
  // suppression are absent.
  assert.deepEqual(events, ["shown ad0", "shown ad0", "closed ad0"]);
});

test("ads are dropped when their slot has changed while they were on their way", async () => {
  // The callback may name opened although it is still being assigned, because it runs only once
  // load is called.
  const opened = openManager({
    config: configWith(brand),
    before: () => {
      opened.config.value = configWith({ ...brand, enabled: false });
    },
  });
  assert.deepEqual(await opened.manager.load(home), []);
  // Without a configuration there are no ads, whatever the source could give.
  assert.deepEqual(await openManager({ config: null }).manager.load(home), []);
});

test("the partner's ads come with the cloud's permission, and not to members without ads", async (t) => {
  const cloud = await TestCloud.start(t, { dayPoints: 1000 });
  const accounts = openTestDevice(t, cloud.place);
  const { http } = openTestPlatform(t, { http: { cloud: cloud.place } });
  const partnerAddress = "https://api.nimbrel.example/partner/ads?v=1";
  // It would ask again and again, and the test never end.
  const clock = { ...systemClock, every: () => ({ active: true, cancel() {} }) };
  // The test holds this stream itself, so that it can announce a changed entitlement by hand.
  const member = { benefits: new BenefitApi(accounts.client), entitlementChanges: new BroadcastStream<void>() };
  const manager = createPlacementManager({ accounts, member, http, clock, partnerAddress, feed: null });
  // Until a configuration has arrived, load gives nothing. The subscription is made in the same
  // turn as the manager, before an answer from the cloud can come in.
  const configured = Promise.withResolvers<void>();
  manager.config.subscribe(configured.resolve);
  await configured.promise;
  const tiles = await manager.load("newtab.sites", 2);
  assert.deepEqual([tiles.length, await manager.load("home.banner")], [2, []]);
  assert.equal(AdInfoRegistry.shared.get("newtab.sites", tiles[0]!.id)?.code, "newtab.sites");
  // The change arrives at no fixed moment, so this asks every 10 ms. It has no limit of its own:
  // if the ads stayed, the test would hang here instead of failing an assertion.
  const untilAdsAreGone = async () => {
    while ((await manager.load(home)).length > 0) await new Promise((resolve) => setTimeout(resolve, 10));
  };
  await accounts.register("adfree", "a long password");
  await untilAdsAreGone();

  await accounts.register("mira", "a long password");
  // Ads must be back for an ordinary member first, or the last wait would end at once and prove
  // nothing.
  assert.equal((await manager.load(home)).length, 1);
  const api = new MemberApi(accounts.client);
  await api.checkin("one-check-in");
  const item = (await api.welfare()).find(({ reward }) => reward.kind === "no_ads")!;
  await api.exchange(item.id, "one-exchange", item.priceVersion);
  member.entitlementChanges.add();
  await untilAdsAreGone();
});

test("a partner who lies, or never ends, has no ads", async (t) => {
  const cloud = await TestCloud.start(t);
  const { http } = openTestPlatform(t, { http: { cloud: cloud.place } });
  const [source] = partnerAdSources("https://api.nimbrel.example/partner/ads", http, systemClock);
  const slot = { code: "s" };
  // Two ads are asked for each time. A slot without a code or items that are no list void the
  // whole answer, while unusable entries are passed over and leave the good ones. The last answer
  // is refused for its 300,000 characters.
  const answers: [body: string, count: number][] = [
    ["<html>", 0],
    ["[]", 0],
    [JSON.stringify({ slot: {}, items: [{ id: "a" }] }), 0],
    [JSON.stringify({ slot, items: { a: 1 } }), 0],
    [JSON.stringify({ slot, items: [null, 3, { id: " " }, { id: 7 }, { id: "7" }, { id: "b" }, { id: "c" }] }), 2],
    [JSON.stringify({ slot, items: [{ id: "a", title: "x".repeat(300_000) }] }), 0],
  ];
  for (const [body, count] of answers) {
    cloud.fail("/partner/ads", { body }, 1);
    // The start of the body names the failing case without printing the huge one in full.
    assert.equal((await source!.fetch(home, 2)).length, count, body.slice(0, 80));
  }
  // An address that is empty, not https or without a scheme gives no source at all, so nothing is
  // ever fetched from it.
  for (const address of ["", "http://partner.example/", "partner"]) {
    assert.deepEqual(partnerAdSources(address, http, systemClock), []);
  }
});
