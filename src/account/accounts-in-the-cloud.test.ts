/*
 * Runs account managers of several devices against one test cloud and follows accounts through
 * sign-in, password changes, remote sign-out and deletion. The tests also cut off single answers
 * of the server and move its clock, to show what a device still knows afterwards. Steps within a
 * test build on each other: codes are read from the cloud's latest line, and later checks rely on
 * the sessions that earlier ones left.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { AccountProfileApi } from "./account-profile-api.ts";
import { SecureAccountStore } from "./secure-account-store.ts";
import { openTestDevice } from "./test-device.node.ts";

/**
 * The API object uses the manager's own client, so its calls go out with whatever session the
 * manager holds at that time. Devices opened on the same cloud share its accounts.
 */
function openDevice(t: TestContext, cloud: TestCloud, name: string) {
  const manager = openTestDevice(t, cloud.place, name);
  return { manager, api: new AccountProfileApi(manager.client) };
}

/**
 * Takes the six digits from the newest line only, so it has to run before anything else adds one.
 * If there is no line or no code in it, the test stops with a TypeError.
 */
const codeFrom = (cloud: TestCloud) => /\b\d{6}\b/.exec(cloud.lines.at(-1)!)![0];

test("two devices share an account, from its first code to its end", async (t) => {
  const cloud = await TestCloud.start(t);
  const [phone, tablet] = [openDevice(t, cloud, "Phone"), openDevice(t, cloud, "Tablet")];
  const address = "mira@moonhill.example";
  assert.deepEqual([...(await phone.manager.fetchLoginMethods()).methods], ["username", "email", "phone"]);
  assert.equal(await phone.manager.requestLoginCode(address), 60);
  // The refused request leaves the first code in force, and so does the wrong guess after it: that
  // first code still signs in below.
  await assert.rejects(phone.manager.requestLoginCode(address), { errorCode: "send_too_frequent" });
  await assert.rejects(phone.manager.signInWithCode(address, "000000"), { errorCode: "invalid_code" });
  assert.equal(await phone.manager.signInWithCode(address, codeFrom(cloud)), true);

  await phone.api.requestAccountCode("reauth", address);
  const proof = { kind: "code", target: address, code: codeFrom(cloud) } as const;
  await phone.api.setPassword("a long password", proof);
  // False here, where the account already exists, but true for the phone's first sign-in with this
  // address.
  assert.equal(await tablet.manager.signInWithPassword(address, "a long password"), false);
  const devices = await tablet.api.listDevices();
  assert.deepEqual(
    devices.map(({ name, current }) => [name, current]),
    [
      ["Tablet", true],
      ["Phone", false],
    ],
  );

  // The listener has to be in place before the phone's next call, because that call is what makes
  // the phone notice its lost session: the call rejects as unauthorized, the failed refresh is
  // reported here, and the current user becomes null.
  const errors: unknown[] = [];
  phone.manager.authErrors.listen(({ errorCode }) => errors.push(errorCode));
  await tablet.api.signOutOtherDevices();
  await assert.rejects(phone.api.fetchSecurityProfile(), { errorCode: "unauthorized" });
  assert.deepEqual([phone.manager.currentUser.value, errors], [null, ["invalid_refresh_token"]]);

  await tablet.api.requestAccountCode("delete", address);
  const lastProof = { ...proof, code: codeFrom(cloud) };
  // Only the next request to this path loses its answer. The tablet sees a failure with code -1,
  // yet repeating the deletion with the same proof must succeed, so a person can simply try again.
  cloud.fail("/api/v1/account/me", { cut: "answer" }, 1);
  await assert.rejects(tablet.manager.deleteAccount(lastProof), { code: -1 });
  await tablet.manager.deleteAccount(lastProof);
  await assert.rejects(phone.manager.signInWithPassword(address, "a long password"), {
    errorCode: "invalid_credentials",
  });
});

test("an account made in one tap has one way back until it has an address", async (t) => {
  const cloud = await TestCloud.start(t);
  const { manager, api } = openDevice(t, cloud, "Phone");
  const { username, password } = await manager.quickRegister();
  await manager.refreshProfile();
  await api.setDisplayName("Mira");
  // A display name is no way to sign in, so the generated username and password remain the only
  // way back.
  assert.deepEqual(await manager.onlyWayBack(), { username, password });

  const address = "mira@moonhill.example";
  await api.requestAccountCode("bind", address);
  await api.linkIdentity(codeFrom(cloud), { kind: "password", password }, address);
  // The device learns of the linked address through the refreshed profile, after which the
  // generated password is no longer offered.
  await manager.refreshProfile();
  assert.equal(await manager.onlyWayBack(), null);

  // Nor is anybody told a password that was changed, even if the server's answer to that got lost.
  const { password: old } = await manager.quickRegister();
  cloud.fail("/api/v1/account/password", { cut: "answer" }, 1);
  await assert.rejects(api.changePassword("a long password", old), { code: -1 });
  // With the answer lost, the device can't tell that the change went through and still offers the
  // old password. Refreshing the profile corrects that.
  assert.equal((await manager.onlyWayBack())?.password, old);
  await manager.refreshProfile();
  assert.equal(await manager.onlyWayBack(), null);
});

test("accounts made in one tap come back after months, but not to a phone that was signed out from afar", async (t) => {
  const cloud = await TestCloud.start(t);
  const store = new SecureAccountStore(openTestPlatform(t).secureStore);
  // Each call stands for a fresh start of the app on the same phone: a new manager that restores
  // what the shared store holds.
  const start = async () => {
    const manager = openTestDevice(t, cloud.place, "Phone", { store });
    await manager.restoreSession();
    return manager;
  };
  const before = await start();
  // The second registration becomes the current account and the first one moves to the saved
  // accounts.
  const [mira, ben] = [await before.quickRegister(), await before.quickRegister()];
  const phone = await start();
  await phone.refreshProfile();
  // 90 days, or 7,776,000,000 ms.
  cloud.clockOffsetMs = 90 * 24 * 60 * 60 * 1000;
  // What the first gets never reaches the second, as if the app had been closed in between.
  for (const app of [before, phone]) assert.equal(await app.refresh({ force: true }), true);
  assert.equal(phone.currentUser.value?.signInLabel, ben.username);
  await phone.switchTo(phone.savedAccounts.value[0]!);
  assert.equal(phone.currentUser.value?.signInLabel, mira.username);

  // After the switch the places are exchanged, so the first saved account is now the second one
  // registered.
  const waiting = phone.savedAccounts.value[0]!;
  assert.deepEqual(await phone.onlyWayBack(waiting), { username: ben.username, password: ben.password });
  const tablet = openDevice(t, cloud, "Tablet");
  await tablet.manager.signInWithPassword(ben.username, ben.password);
  await tablet.api.signOutOtherDevices();
  assert.equal(await phone.onlyWayBack(waiting), null);
  await assert.rejects(phone.switchTo(waiting), { errorCode: "invalid_refresh_token" });
  // The password is still in the store although `onlyWayBack` no longer offers it: signing out
  // from afar withholds it without erasing it.
  assert.equal(await phone.storedGeneratedPassword(waiting.userId), ben.password);
});

test("a refresh whose answer got lost costs nobody their session", async (t) => {
  const cloud = await TestCloud.start(t);
  const { manager, api } = openDevice(t, cloud, "Phone");
  await manager.quickRegister();
  cloud.fail("/api/v1/account/token/refresh", { cut: "answer" }, 1);
  // A lost answer makes `refresh` resolve to false rather than throw, and the session survives it:
  // the second try and the API call after it both succeed.
  assert.equal(await manager.refresh({ force: true }), false);
  assert.equal(await manager.refresh({ force: true }), true);
  assert.equal((await api.fetchSecurityProfile()).hasPassword, true);
});
