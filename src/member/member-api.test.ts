/*
 * Checks the member's calls against a test cloud, and the reading of entitlements on a literal
 * reply. Devices opened at the same `cloud.place` see the same accounts, which is how one test
 * follows a member from device to device. Each test that needs a cloud starts its own, so "mira"
 * can be registered again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import type { AccountManager } from "../account/account-manager.ts";
import { AgeGate, isAgeAttestationValid } from "../account/age-gate.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { systemClock } from "../toolkit/clock.ts";
import { BenefitApi } from "./benefit-api.ts";
import { Entitlements } from "./entitlements.ts";
import { MemberApi } from "./member-api.ts";

test("a member who has confirmed their age has done so for their other devices", async (t) => {
  const cloud = await TestCloud.start(t);
  // Brings up a device as far as a member would find it: signed in first, so that the gate has a
  // user to follow, and only then compared with the server.
  async function openGate(name: string, signIn: (accounts: AccountManager) => Promise<unknown>) {
    const accounts = openTestDevice(t, cloud.place, name);
    await signIn(accounts);
    const gate = new AgeGate(systemClock);
    gate.followAccount({ currentUser: accounts.currentUser, isLocked: false });
    await gate.reconcileWithServer(new MemberApi(accounts.client));
    return { gate, benefits: new BenefitApi(accounts.client) };
  }
  // The phone registers the account that the other devices sign in to, so it has to come first.
  const phone = await openGate("Phone", (accounts) => accounts.register("mira", "a long password"));
  await phone.gate.attest("1990-07-04");
  // Must be finished before the tablet opens, because the tablet's gate learns of the birthday
  // only from the server.
  await phone.gate.pushToServer();
  const signIn = (accounts: AccountManager) => accounts.signInWithPassword("mira", "a long password");
  const { gate, benefits } = await openGate("Tablet", signIn);
  assert.deepEqual([gate.birthday, isAgeAttestationValid(gate)], ["1990-07-04", true]);
  await gate.withdraw();
  await gate.pushToServer();
  // A third device, opened after the withdrawal was pushed, shows that it reached the server and
  // not just the tablet.
  assert.equal(isAgeAttestationValid((await openGate("Computer", signIn)).gate), false);
  assert.equal((await benefits.entitlements()).flag("no_ads"), false);
});

test("days without ads are offered only where the app has ads", async (t) => {
  const cloud = await TestCloud.start(t);
  const accounts = openTestDevice(t, cloud.place, "Phone");
  await accounts.register("mira", "a long password");
  for (const hasAds of [true, false]) {
    const api = new MemberApi(accounts.client, { hasAds });
    const kinds = hasAds ? ["no_ads", "storage", "vip"] : ["storage", "vip"];
    // Both calls must give the same kinds in the same order, since `deepEqual` compares position
    // by position.
    for (const offers of [await api.welfare(), await api.publicWelfare()]) {
      assert.deepEqual(
        offers.map(({ reward }) => reward.kind),
        kinds,
      );
    }
  }
});

test("the first value of an entitlement counts, and only true ones and numbers are a yes", () => {
  const entry = (key: string, value: unknown) => ({ entitlement_key: key, value });
  // The 1n comes before a false for the same key and wins. The text "1" is no number, so it is a
  // no, and the null is skipped without harm to the entry behind it. 0.5 counts as a yes because
  // `flag` doesn't cut off fractions, as `number` would.
  const effective = [
    entry("no_ads", 1n),
    entry("no_ads", false),
    entry("text", "1"),
    entry("zero", 0n),
    null,
    entry("half", 0.5),
  ];
  const entitlements = new Entitlements({ effective });
  assert.deepEqual(
    ["no_ads", "text", "zero", "half", "none"].filter((key) => entitlements.flag(key)),
    ["no_ads", "half"],
  );
});
