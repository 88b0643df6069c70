/*
 * Drives the account and member routes through a TestCloud, the way an app would call them. Each
 * test opens a cloud of its own and gets short helpers for signing in and registering. Codes that
 * were sent are read back with codeFor, and time passes by adding to clockOffsetMs instead of
 * waiting. On the account routes a refusal comes out as its bare code, so one comparison covers
 * success and failure. The refusals are a table, and a loop turns each entry into a test.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { TestCloud } from "../test-cloud.node.ts";

const phone = { id: "a".repeat(32), name: "Phone", platform: "android" };
const tablet = { id: "b".repeat(32), name: "Tablet", platform: "android" };
const password = "correct horse";

type Api = ReturnType<typeof apiOf>;

/** Short forms: `post("login/code", body, token)` gives the answer's JSON, or the code of its refusal. */
function apiOf(cloud: TestCloud) {
  const call = (method: string) => async (what: string, body?: unknown, token?: string) => {
    const answer = await cloud.call(method, `/api/v1/account/${what}`, { body, ...(token && { token }) });
    // An answer without content comes out as null, which is what the tests expect of a change that
    // has nothing to tell.
    return answer.json?.error?.code ?? answer.json;
  };
  return { get: call("GET"), post: call("POST"), put: call("PUT"), patch: call("PATCH"), delete: call("DELETE") };
}

async function openCloud(t: Parameters<typeof TestCloud.start>[0]) {
  const cloud = await TestCloud.start(t);
  const api = apiOf(cloud);
  /** Signs in by code; the first time this creates the account. */
  const signIn = async (target: string, device = phone) => {
    const channel = target.includes("@") ? "email" : "sms";
    await api.post("codes", { channel, target, purpose: "login" });
    // Leaves a minute after the send, because a second one to the same address right away gets
    // send_too_frequent; the linking test signs in twice in a row this way.
    cloud.clockOffsetMs += 60_000;
    return api.post("login/code", { channel, target, code: cloud.codeFor(target), device });
  };
  const register = (username: string, device = phone) => api.post("register", { username, password, device });
  return { cloud, api, signIn, register };
}

test("an account is the same by code and password, on every device, and gone when it is deleted", async (t) => {
  const { cloud, api, signIn, register } = await openCloud(t);
  const first = await signIn("mira@example.com");
  assert.equal(first.new_user, true);
  const { access_token: token, user } = first;
  assert.deepEqual(await api.get("me", undefined, token), user);
  // Only the three fields written out are really tested; the spread compares the others with
  // themselves.
  assert.deepEqual(user, { ...user, email: "mira@example.com", username: null, has_password: false });

  // The first password needs a code; with it the other ways work on.
  await api.post("codes", { channel: "email", target: user.email, purpose: "reauth" }, token);
  const reauth = { channel: "email", code: cloud.codeFor(user.email) };
  assert.equal(await api.put("password", { new_password: password, reauth }, token), null);
  const second = await api.post("login/password", {
    channel: "email",
    target: " MIRA@example.com ",
    password,
    device: tablet,
  });
  assert.deepEqual([second.new_user, second.user.id, second.user.has_password], [false, user.id, true]);
  const devices = await api.get("devices", undefined, token);
  assert.deepEqual(devices.items.map(({ name, current }: Record<string, unknown>) => [name, current]).sort(), [
    ["Phone", true],
    ["Tablet", false],
  ]);

  assert.equal(await api.delete("me", { password }, second.access_token), null);
  assert.equal(await api.get("me", undefined, token), "unauthorized");
  assert.equal(await api.post("token/refresh", { refresh_token: second.refresh_token }), "invalid_refresh_token");
  assert.notEqual((await signIn("mira@example.com")).user.id, user.id);

  const quick = await api.post("register/quick", { device: phone });
  const again = { channel: "username", target: quick.user.username, password: quick.generated_password, device: phone };
  assert.equal((await api.post("login/password", again)).user.id, quick.user.id);
  // Mira's first account was deleted with its hash, so somebody else has to store the same
  // password before the files are searched for it.
  await register("somebody");
  // The prefix also takes in side files that SQLite may keep next to the database, and latin1
  // turns every byte into one character, so text can be searched for in binary content.
  const stored = readdirSync(cloud.place.folder).map((file) => {
    const whole = path.join(cloud.place.folder, file);
    return file.startsWith("cloud.sqlite") ? readFileSync(whole, "latin1") : "";
  });
  for (const secret of [password, quick.generated_password, quick.access_token, quick.refresh_token]) {
    assert.ok(!stored.join("").includes(secret), "secrets are stored as hashes only");
  }
});

test("a lost answer to a refresh costs nobody the account; a used one ends the old token", async (t) => {
  const { cloud, api, register } = await openCloud(t);
  const refresh = (token: string) => api.post("token/refresh", { refresh_token: token });
  const { refresh_token: first, access_token: oldAccess } = await register("mira");
  // The answer to the first refresh is lost, so the caller still holds only the old token and must
  // get through with it once more.
  cloud.fail("/api/v1/account/token/refresh", { cut: "answer" }, 1);
  await assert.rejects(refresh(first));
  const next = await refresh(first);
  assert.equal((await api.get("me", undefined, next.access_token)).username, "mira");
  // The new access token has been used by now, which proves that its answer arrived, so the old
  // refresh token is over.
  assert.equal(await refresh(first), "invalid_refresh_token");
  assert.equal((await api.get("me", undefined, oldAccess)).username, "mira", "other requests may still carry it");

  await cloud.stop();
  await cloud.startAgain();
  // After the restart and 61 minutes the access token is refused, while the refresh token still
  // brings a new pair.
  cloud.clockOffsetMs += 61 * 60_000;
  assert.equal(await api.get("me", undefined, next.access_token), "unauthorized");
  const last = await refresh(next.refresh_token);
  assert.equal(await api.post("logout", undefined, last.access_token), null);
  assert.equal(await refresh(last.refresh_token), "invalid_refresh_token");
});

test("a device comes back by password only where it is signed in, and guessing is no easier than at the sign-in", async (t) => {
  const { cloud, api, register } = await openCloud(t);
  const { user } = await register("mira");
  const comeBack = (changes: object) =>
    api.post("token/refresh", {
      refresh_token: "old",
      channel: "username",
      target: "mira",
      password,
      device: phone,
      ...changes,
    });
  cloud.clockOffsetMs += 365 * 24 * 60 * 60_000;
  assert.equal((await comeBack({})).user.id, user.id);
  // Nobody can tell these apart.
  for (const attempt of [{ password: "wrong horse" }, { device: tablet }, { target: "nobody" }]) {
    // The sixth try is locked after MAX_WRONG_TRIES of 5. Each kind of attempt has a count of its
    // own: the tablet gets five plain refusals although the wrong password has just locked the
    // phone's way in.
    for (let i = 0; i < 5; i++) assert.equal(await comeBack(attempt), "invalid_credentials");
    assert.equal(await comeBack(attempt), "login_locked");
  }
  assert.equal(await comeBack({}), "login_locked");
});

/**
 * Every entry starts on a new cloud where "mira" is registered on the phone, and what `provoke`
 * returns must be the code beside it. "1234567" is weak because it has 7 characters and
 * hashPassword asks for at least 8.
 */
const refusals: [code: string, provoke: (api: Api, cloud: TestCloud, token: string) => Promise<unknown>][] = [
  ["username_taken", (api) => api.post("register", { username: "MIRA", password, device: tablet })],
  ["invalid_username", (api) => api.post("register", { username: "4mira", password, device: tablet })],
  ["weak_password", (api) => api.post("register", { username: "other", password: "1234567", device: tablet })],
  ["method_disabled", (api) => api.post("codes", { channel: "username", target: "mira", purpose: "login" })],
  ["bad_request", (api) => api.post("codes", { channel: "email", target: 7, purpose: "login" })],
  ["bad_request", (api) => api.post("register", { username: "other", password, device: { ...phone, id: "x" } })],
  ["reauth_required", (api, _, token) => api.delete("me", {}, token)],
  ["not_found", (api, _, token) => api.delete("identities/phone", { reauth: { password } }, token)],
  ["invalid_credentials", (api, _, token) => api.delete("me", { password: "wrong horse" }, token)],
  [
    "send_too_frequent",
    async (api) => {
      const code = { channel: "sms", target: "+1 (415) 555-0100", purpose: "login" };
      await api.post("codes", code);
      // readIdentity strips spaces, brackets and hyphens from the first form, so both are
      // +14155550100 and the second send comes too soon.
      return api.post("codes", { ...code, target: "+14155550100" });
    },
  ],
  [
    "too_many_attempts",
    async (api, cloud) => {
      const target = "new@example.com";
      await api.post("codes", { channel: "email", target, purpose: "login" });
      const code = cloud.codeFor(target);
      // The real code could happen to be 000000; then the wrong one is 000001.
      const wrong = code === "000000" ? "000001" : "000000";
      const login = { channel: "email", target, device: phone };
      for (let i = 0; i < 4; i++) assert.equal(await api.post("login/code", { ...login, code: wrong }), "invalid_code");
      // The fifth wrong try ends the code, so the right one gets the same refusal afterwards.
      assert.equal(await api.post("login/code", { ...login, code: wrong }), "too_many_attempts");
      return api.post("login/code", { ...login, code });
    },
  ],
  [
    "login_locked",
    async (api, cloud) => {
      const login = { channel: "username", target: "mira", device: phone };
      // All at once get no more tries than one after the other.
      const tries = Array.from({ length: 12 }, () => api.post("login/password", { ...login, password: "wrong horse" }));
      // Each try is counted before the slow hash is computed: tries 1 to 5 get as far as the
      // comparison, and the other 7 find the count at 5 and are locked out.
      assert.equal((await Promise.all(tries)).filter((code) => code === "invalid_credentials").length, 5);
      const locked = await api.post("login/password", { ...login, password });
      // Exactly LOCK_MS: check deletes counts whose last_at is at or before now minus that, so 15
      // minutes are just enough, and a locked try doesn't renew them.
      cloud.clockOffsetMs += 15 * 60_000;
      assert.equal((await api.post("login/password", { ...login, password })).user.username, "mira");
      return locked;
    },
  ],
  [
    "signup_too_frequent",
    async (api) => {
      for (let i = 0; i < 10; i++) await api.post("register/quick", { device: tablet });
      return api.post("register/quick", { device: tablet });
    },
  ],
];
for (const [code, provoke] of refusals) {
  test(`"${code}" is what a real mistake gets`, async (t) => {
    const { cloud, api, register } = await openCloud(t);
    const { access_token: token } = await register("mira");
    assert.equal(await provoke(api, cloud, token), code);
  });
}

test("linking asks for both proofs, uses up neither in vain, and signs other devices out", async (t) => {
  const { cloud, api, signIn } = await openCloud(t);
  await signIn("taken@example.com");
  const { access_token: other } = await signIn("mira@example.com", tablet);
  const { access_token: token } = await signIn("mira@example.com");
  const send = (target: string, purpose: string) =>
    api.post("codes", { channel: target.includes("@") ? "email" : "sms", target, purpose }, token);

  await send("mira@example.com", "reauth");
  const proof = { channel: "email", code: cloud.codeFor("mira@example.com") };
  // The same proof serves for every try unless another is passed, which shows whether a failed try
  // has spent it.
  const link = (target: string, code: string, reauth: object = proof) =>
    api.post("identities", { channel: target.includes("@") ? "email" : "sms", target, code, reauth }, token);
  await send("taken@example.com", "bind");
  assert.equal(await link("taken@example.com", cloud.codeFor("taken@example.com")), "identity_taken");
  await send("+14155550100", "bind");
  const code = cloud.codeFor("+14155550100");
  // Once the new address's code is wrong and once the proof; a failure of either must leave the
  // other usable.
  assert.equal(await link("+14155550100", "wrong"), "invalid_code");
  assert.equal(await link("+14155550100", code, { ...proof, code: "wrong" }), "invalid_code");
  assert.equal((await api.get("devices", undefined, other)).items.length, 2);
  assert.equal((await link("+1 415 555 0100", code)).phone, "+14155550100");
  assert.equal(await api.get("me", undefined, other), "unauthorized");
  assert.equal(await link("+14155550100", code), "invalid_code", "both codes are used up");

  cloud.clockOffsetMs += 60_000;
  await send("mira@example.com", "reauth");
  const reauth = { channel: "email", code: cloud.codeFor("mira@example.com") };
  assert.equal((await api.delete("identities/email", { reauth }, token)).email, null);
  // The account has no email any more, so this proof could only give invalid_code; last_identity
  // shows that the remaining address is looked at before the proof.
  assert.equal(await api.delete("identities/phone", { reauth }, token), "last_identity");
});

test("a code replaces a forgotten password, and signs out whoever knew the old one", async (t) => {
  const { cloud, api, signIn } = await openCloud(t);
  const { access_token: token, refresh_token } = await signIn("mira@example.com");
  const address = { channel: "email", target: "mira@example.com" };
  const askForCode = () => api.post("codes", { ...address, purpose: "reset" });
  await askForCode();
  const reset = (code: string, new_password = password) =>
    api.post("password/reset", { ...address, code, new_password });
  assert.equal(await reset("wrong"), "invalid_code");
  assert.equal((await api.get("me", undefined, token)).has_password, false);
  assert.equal(await reset(cloud.codeFor(address.target)), null);
  assert.equal(await api.get("me", undefined, token), "unauthorized");
  assert.equal(await api.post("token/refresh", { refresh_token }), "invalid_refresh_token");
  const login = () => api.post("login/password", { ...address, password, device: phone });
  assert.equal((await login()).new_user, false);

  // Those who sign in with the old one at the same moment.
  cloud.clockOffsetMs += 60_000;
  await askForCode();
  // One reset and five logins with the old password start together. Five is as many as
  // PasswordCheck lets through before it locks, so none is turned away for the count alone.
  const late = [reset(cloud.codeFor(address.target), "a new password"), login(), login(), login(), login(), login()];
  for (const answer of await Promise.all(late)) {
    // The reset answers null and a refused login a plain text, so neither has an access_token and
    // `me` is asked without one. A login that did get a token must find it ended by the reset.
    assert.equal(await api.get("me", undefined, answer?.access_token), "unauthorized");
  }
});

test("a confirmed age follows the birthday, and nobody confirms for a child", async (t) => {
  const { cloud, register } = await openCloud(t);
  const { access_token: token } = await register("mira");
  const call = async (method: string, what: string, body?: unknown) =>
    cloud.call(method, `/api/v1/member/profile${what}`, { token, body });
  assert.deepEqual((await call("GET", "")).json, { birthday: null, age_attest: null });
  assert.equal((await call("POST", "/age-attest", { terms_version: "1" })).status, 409);
  assert.equal((await call("PUT", "", { birthday: "1990-02-30" })).status, 400);
  await call("PUT", "", { birthday: "1990-07-04" });
  const { json } = await call("POST", "/age-attest", { terms_version: "1" });
  assert.deepEqual([json.age_attest.terms_version, json.age_attest.birthday], ["1", "1990-07-04"]);
  const childsBirthday = `${new Date().getFullYear() - 17}-01-01`;
  // The new birthday itself takes back the confirmation; no one asked for that separately.
  assert.deepEqual((await call("PUT", "", { birthday: childsBirthday })).json.age_attest, null);
  assert.equal((await call("POST", "/age-attest", { terms_version: "1" })).status, 409);
});
