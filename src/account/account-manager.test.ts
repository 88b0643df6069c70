/*
 * Runs the account manager against an in-process server and an in-memory store, covering sign-in,
 * switching, token refresh, sign-out and deletion. openAccounts holds the server's state, and its
 * start builds a new manager on a given store, so calling it twice with one store acts as a
 * restart of the app. Tests steer the outcome from three sides: the server's answers, the clock,
 * and a lock on the store. Promises resolved by hand keep a request waiting while something else
 * happens, which makes the order of such overlaps certain.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { accountNumericId } from "../backend/session-tokens.ts";
import { hangUp, openTestBackend, type ReceivedRequest, type Reply, refusal } from "../backend/test-backend.node.ts";
import type { SecureStore } from "../platform/secure-store.ts";
import { BrandEventSink } from "../reporting/brand-events.ts";
import { AccountManager, QuickAccountNotSignedIn } from "./account-manager.ts";
import type { SavedAccount } from "./saved-account.ts";
import { SecureAccountStore } from "./secure-account-store.ts";

/** A secure store that can be out of reach, and tells of every change. */
class MemoryStore implements SecureStore {
  /**
   * Open to the tests, which look into it, copy it or delete from it directly. Such a direct
   * change calls no onChange.
   */
  readonly entries: Map<string, string>;
  isLocked = false;
  onChange = () => {};

  constructor(entries: Iterable<[string, string]> = []) {
    // Copies the entries, so a manager that is started on a snapshot can't alter that snapshot.
    this.entries = new Map(entries);
  }

  async read(key: string) {
    this.#open();
    return this.entries.get(key) ?? null;
  }

  async write(key: string, value: string) {
    // Since the method is async, the error of a locked store reaches the caller as a rejected
    // promise, before anything has changed.
    this.#open();
    this.entries.set(key, value);
    // Comes after the change, so that a listener who copies the entries gets the state in which
    // the app would find them if it ended right here.
    this.onChange();
  }

  async remove(key: string) {
    this.#open();
    this.entries.delete(key);
    // Called even when the key wasn't there, so two calls in a row can show the same entries.
    this.onChange();
  }

  #open() {
    if (this.isLocked) throw new Error("locked");
  }
}

/** Accounts whose password is their name. A refresh token dies as soon as it is exchanged. */
async function openAccounts(t: TestContext) {
  // Maps access and refresh tokens alike to the name of their account. An access token is never
  // taken out, so a test can still look up whose it was after the session has ended.
  const sessions = new Map<string, string>();
  // Holds names, not tokens: once a name is in here, whatever tokens that account has are refused.
  const dead = new Set<string>();
  let last = 0;
  const backend = await openTestBackend(t, serve);
  const { client, clock } = backend;

  function reply(name: string, isNew = false) {
    // One counter serves every reply, profiles included, so numbers can skip. Only the first
    // sign-in of a test surely gets a1 and r1.
    const number = ++last;
    sessions.set(`a${number}`, name).set(`r${number}`, name);
    // Follows the test clock. An access token gets 1 hour and a refresh token 1440 hours, which is
    // 60 days. The server below doesn't check either time; only the manager can act on them.
    const time = (hours: number) => new Date(clock.now() + hours * 3_600_000).toISOString();
    const user = { id: `u_${name}`, username: name, display_name: `${name}!` };
    const tokens = { access_token: `a${number}`, refresh_token: `r${number}` };
    return { ...tokens, access_expires_at: time(1), refresh_expires_at: time(1440), user, new_user: isNew };
  }

  function serve({ line, token, body }: ReceivedRequest): Reply | typeof hangUp {
    const fields = body as Record<string, string>;
    switch (line.replace("/api/v1/account/", "")) {
      case "POST login/password":
        return fields.password === fields.target
          ? { body: reply(fields.target!) }
          : refusal(400, "invalid_credentials");
      case "POST register/quick":
        // The name is built before reply raises the counter, so the first account of a fresh
        // server is quick0, although its tokens are a1 and r1.
        return { body: { ...reply(`quick${last}`, true), generated_password: "generated" } };
      case "POST token/refresh": {
        const name = sessions.get(fields.refresh_token!);
        if (!name || dead.has(name)) return refusal(401, "invalid_refresh_token");
        // Makes the exchange a one-time affair: a second request with the same refresh token finds
        // no name and gets a 401. That is how a manager that uses a token twice is caught.
        sessions.delete(fields.refresh_token!);
        // The answer to a refresh names no user, so what the manager shows of the account must
        // come from what it had before.
        return { body: { ...reply(name), user: undefined } };
      }
    }
    const name = sessions.get(token ?? "");
    if (!name || dead.has(name)) return refusal(401, "unauthorized");
    // The deletion takes effect before the answer is made, so it holds even when a test then
    // withholds that answer.
    if (line.startsWith("DELETE")) dead.add(name);
    return line.endsWith("/me") ? { body: reply(name).user } : { status: 204 };
  }

  /** Starts the app on this store. */
  async function start(store: SecureStore) {
    const forgotten: bigint[] = [];
    const manager = new AccountManager({
      client,
      clock,
      store: new SecureAccountStore(store),
      deviceInfo: { name: "Phone", type: "android" },
      // Only the channel is fit to be sent, and only once trimmed: the install id is empty and the
      // trace id has 129 characters. The test of one-tap accounts expects just the channel "web".
      firstTouchSource: async () => ({ channel: " web ", installId: "", traceId: "x".repeat(129) }),
      clearAccountBookmarks: async (id) => void forgotten.push(id),
    });
    // The session is read from the store before a test gets the manager, as at the start of the
    // app.
    await manager.restoreSession();
    return { manager, forgotten };
  }
  /** What was asked since the last call, apart from profiles: nobody waits for those. */
  const lines = () => {
    // Taking the requests out of the backend's own list means that a later search in
    // backend.received no longer finds them.
    const asked = backend.received.splice(0).map(({ line }) => line.replace("/api/v1/account/", ""));
    return asked.filter((line) => line !== "GET me");
  };
  return { backend, clock, dead, sessions, serve, start, lines };
}

const day = 24 * 60 * 60 * 1000;
const idOf = (name: string) => accountNumericId(`u_${name}`);
const namesOf = (accounts: readonly SavedAccount[]) => accounts.map(({ username }) => username);

test("whoever is signed in stays so after a restart", async (t) => {
  const { start, clock } = await openAccounts(t);
  const store = new MemoryStore();
  await (await start(store)).manager.signInWithPassword("anna", "anna");
  const { manager } = await start(store);
  // Nothing waits for the server: they are who they were.
  const anna = { id: idOf("anna"), displayName: "anna!", avatarUrl: "", signInLabel: "anna" };
  assert.deepEqual(manager.currentUser.value, anna);
  // Takes away the stored profile but leaves the tokens. The account must still be signed in, with
  // an empty display name until the profile has been fetched.
  store.entries.delete("current_user_v1");
  const other = (await start(store)).manager;
  assert.equal(other.currentUser.value?.displayName, "");
  await other.refreshProfile();
  assert.deepEqual(other.currentUser.value, anna);

  // Whether a session has run out is for the server to say: this device's clock may be wrong.
  clock.setNow(clock.now() + 61 * day);
  // After 61 days both tokens are past their times, the refresh token by one day. The server still
  // takes it, so the session must go on.
  const late = (await start(store)).manager;
  await late.refreshProfile();
  assert.deepEqual(late.currentUser.value, anna);
});

test("an account that waits in the list doesn't run out while the app is used", async (t) => {
  const { start, clock } = await openAccounts(t);
  const store = new MemoryStore();
  const { manager } = await start(store);
  await manager.signInWithPassword("anna", "anna");
  await manager.signInWithPassword("ben", "ben");
  clock.setNow(clock.now() + 50 * day);
  const { savedAccounts } = (await start(store)).manager;
  // Reads the list anew at each try, since a renewal replaces the entry. Fifty days after the
  // sign-in the old refresh token has 10 days left, so more than 59 can only come from a renewal.
  const runsOutAt = () => savedAccounts.value[0]!.tokens.refreshExpire * 1000;
  await t.waitFor(() => assert.ok(runsOutAt() > clock.now() + 59 * day));
});

test("all who need new tokens of an account that waits get the same: used ones end those before them", async (t) => {
  const { start } = await openAccounts(t);
  const { manager } = await start(new MemoryStore());
  await manager.signInWithPassword("anna", "anna");
  await manager.signInWithPassword("ben", "ben");
  const anna = manager.savedAccounts.value[0]!;
  // If each call made its own exchange, the second would send a refresh token that the first had
  // used up, and would fail with a 401.
  const renewed = await Promise.all([1, 2].map(() => manager.freshTokensOf(anna, { force: true })));
  assert.deepEqual(
    renewed,
    [1, 2].map(() => manager.savedAccounts.value[0]!.tokens),
  );
});

test("however many requests need a new token, one fetches it, and rests after a failure", async (t) => {
  const { backend, start, clock, lines, serve } = await openAccounts(t);
  const { manager } = await start(new MemoryStore());
  await manager.signInWithPassword("anna", "anna");
  await manager.refreshProfile();
  // Leaves the access token 10 seconds of its hour, which is close enough to the end for the
  // manager to renew it.
  clock.setNow(clock.now() + 3_590_000);
  // Drops the requests of the sign-in, so that the next count starts from zero.
  lines();
  await Promise.all([manager.accessToken(), manager.accessToken(), manager.refreshAfterUnauthorized("a1")]);
  assert.deepEqual(lines(), ["POST token/refresh"]);
  // By now a1 has been replaced, so the answer is true without a request. The next count shows
  // this: it finds a single refresh, and that one belongs to the failed attempt below.
  assert.equal(await manager.refreshAfterUnauthorized("a1"), true);

  backend.answer = () => hangUp;
  clock.setNow(clock.now() + 3_590_000);
  // The refresh fails, but the token still has 10 seconds, so the caller gets the old one and no
  // error. The second call gets it too, without asking the server again.
  const old = await manager.accessToken();
  assert.equal(await manager.accessToken(), old);
  assert.deepEqual(lines(), ["POST token/refresh"]);
  // After a 401 the old token is of no use, so here the lost answer must reach the caller as an
  // error.
  await assert.rejects(manager.refreshAfterUnauthorized(old!), { code: -1 });
  lines();
  backend.answer = serve;
  // A minute is enough for the rest after a failure to be over. The old token has run out by then
  // too.
  await clock.advance(60_000);
  assert.notEqual(await manager.accessToken(), old);
});

test("a refresh that brings the tokens of somebody else changes nothing", async (t) => {
  const { backend, start, serve } = await openAccounts(t);
  const { manager } = await start(new MemoryStore());
  await manager.signInWithPassword("anna", "anna");
  const { tokens } = manager;
  const body = { target: "ben", password: "ben" };
  // Turns whatever is asked into a sign-in of ben, so the refresh for anna gets valid tokens that
  // belong to another account.
  backend.answer = (request) => serve({ ...request, line: "POST /api/v1/account/login/password", body });
  assert.equal(await manager.refresh({ force: true }), false);
  // Compares the object itself: the tokens must not even have been replaced by equal ones.
  assert.equal(manager.tokens, tokens);
});

test("a refresh that ends after the sign-out doesn't bring the session back", async (t) => {
  const { backend, start, serve } = await openAccounts(t);
  const store = new MemoryStore();
  const { manager } = await start(store);
  await manager.signInWithPassword("anna", "anna");
  const arrived = Promise.withResolvers<void>();
  const signedOut = Promise.withResolvers<void>();
  backend.answer = async (request) => {
    arrived.resolve();
    await signedOut.promise;
    return serve(request);
  };
  const refreshed = manager.refresh({ force: true });
  // Signing out before a request has reached the server would not show what happens to an answer
  // that is already on its way.
  await arrived.promise;
  await manager.clearSession();
  signedOut.resolve();
  assert.equal(await refreshed, false);
  assert.equal(manager.currentUser.value, null);
  assert.equal(store.entries.has("auth_tokens_v2"), false);
});

test("a session whose refresh token is dead ends, and says so once", async (t) => {
  const { backend, start, dead } = await openAccounts(t);
  const { manager } = await start(new MemoryStore());
  const errors: unknown[] = [];
  manager.authErrors.listen((error) => errors.push(error.errorCode));
  await manager.signInWithPassword("anna", "anna");
  // Waits for the profile while the account still lives, so that the two requests below are the
  // ones to discover its end.
  await manager.refreshProfile();
  dead.add("anna");
  // Both requests get a 401 and both need the refresh that then fails, yet listeners must hear of
  // the ended session once and not twice.
  const results = await Promise.allSettled([backend.client.get("/api/v1/x"), backend.client.get("/api/v1/y")]);
  assert.deepEqual(
    results.map(({ status }) => status),
    ["rejected", "rejected"],
  );
  assert.equal(manager.currentUser.value, null);
  assert.deepEqual(errors, ["invalid_refresh_token"]);
});

test("whoever finds themselves signed out at the start is told why", async (t) => {
  const { start, dead } = await openAccounts(t);
  const store = new MemoryStore();
  await (await start(store)).manager.signInWithPassword("anna", "anna");
  dead.add("anna");
  const { manager } = await start(store);
  await manager.refreshProfile();
  assert.equal(manager.currentUser.value, null);
  // The session ended before anyone listened. If the error weren't kept for the first listener,
  // this promise would never resolve.
  const heard = await new Promise((resolve) => manager.authErrors.listen(({ errorCode }) => resolve(errorCode)));
  assert.equal(heard, "invalid_refresh_token");
});

test("no account is lost when the app ends in the middle of a switch, a sign-in or a refresh", async (t) => {
  const { start, sessions } = await openAccounts(t);
  const store = new MemoryStore();
  const snapshots: [string, string][][] = [];
  const { manager } = await start(store);
  await manager.signInWithPassword("anna", "anna");
  // Set only after anna is stored, so the snapshots begin with the sign-in of ben. Each is a copy
  // of the store after one change, the state that an app ending there would leave behind.
  store.onChange = () => snapshots.push([...store.entries]);
  await manager.signInWithPassword("ben", "ben");
  assert.deepEqual(namesOf(manager.savedAccounts.value), ["anna"]);
  await manager.switchTo(manager.savedAccountById(idOf("anna"))!);
  assert.deepEqual(namesOf(manager.savedAccounts.value), ["ben"]);
  assert.equal(manager.currentUser.value?.displayName, "anna!");
  await manager.refresh({ force: true });

  const seen = new Set(snapshots.map((entries) => JSON.stringify(entries)));
  // Makes sure that the changes really went to the store in several distinct steps. With too few
  // snapshots the loop below would prove little.
  assert.ok(seen.size > 4);
  // A copy, so exchanges made by the restarts below don't change it. Used refresh tokens have
  // already left the map, so it tells which are still good.
  const refreshTokens = new Set(sessions.keys());
  // Only the last state of each account is known to the server by now.
  const last = await start(new MemoryStore(snapshots.at(-1)));
  assert.ok(
    [last.manager.tokens!, last.manager.savedAccounts.value[0]!.tokens].every((tokens) =>
      refreshTokens.has(tokens.refreshToken),
    ),
  );
  // The first two snapshots are left out, as ben needn't be stored yet. From the third on, each
  // must hold both accounts.
  for (const entries of snapshots.slice(2)) {
    const { manager: restarted } = await start(new MemoryStore(entries));
    const ids = [restarted.tokens?.userId, ...restarted.savedAccounts.value.map(({ userId }) => userId)];
    assert.deepEqual(new Set(ids), new Set([idOf("anna"), idOf("ben")]));
    // The sets alone would hide a duplicate. The length shows that nobody is both the current
    // account and a saved one.
    assert.equal(ids.length, 2);
    // Without its name nobody could sign in to the account again.
    assert.match(restarted.currentUser.value!.signInLabel, /anna|ben/);
  }
});

test("a failed switch leaves everything as it was, unless that account is gone", async (t) => {
  const { backend, start, dead, serve } = await openAccounts(t);
  const store = new MemoryStore();
  const { manager } = await start(store);
  await manager.signInWithPassword("anna", "anna");
  await manager.signInWithPassword("ben", "ben");
  const anna = manager.savedAccountById(idOf("anna"))!;
  backend.answer = () => hangUp;
  await assert.rejects(manager.switchTo(anna), { code: -1 });
  assert.equal(manager.currentUser.value?.id, idOf("ben"));
  // The very same object is still listed, so the failed attempt has not touched the entry.
  assert.equal(manager.savedAccountById(idOf("anna")), anna);
  backend.answer = serve;
  dead.add("anna");
  await assert.rejects(manager.switchTo(anna), { errorCode: "invalid_refresh_token" });
  assert.equal(manager.currentUser.value?.id, idOf("ben"));
  // Anna was the only saved account, and with the last one gone the key itself leaves the store.
  assert.equal(store.entries.has("saved_accounts_v2"), false);
});

test("tokens that can't be stored are kept in memory and stored later", async (t) => {
  const { start } = await openAccounts(t);
  const store = new MemoryStore();
  const { manager } = await start(store);
  await manager.signInWithPassword("anna", "anna");
  await manager.signInWithPassword("ben", "ben");
  store.isLocked = true;
  // The switch uses up anna's stored refresh token. Were it to fail because the store is locked,
  // the new tokens would be lost and the old ones dead.
  await manager.switchTo(manager.savedAccountById(idOf("anna"))!);
  assert.equal(await manager.refresh({ force: true }), true);
  store.isLocked = false;
  // Coming back to the app is the occasion to write what the store refused before. The restart
  // below then finds the newest refresh token, and ben in the list.
  await manager.onAppResumed();
  const { manager: restarted } = await start(store);
  assert.equal(restarted.tokens?.refreshToken, manager.tokens?.refreshToken);
  assert.deepEqual(namesOf(restarted.savedAccounts.value), ["ben"]);
  assert.equal(await manager.onAppResumed(), false);
});

test("a store that opens late joins what has happened meanwhile", async (t) => {
  const { start, clock } = await openAccounts(t);
  const store = new MemoryStore();
  await (await start(store)).manager.signInWithPassword("anna", "anna");
  store.isLocked = true;

  const untouched = (await start(store)).manager;
  // True although the store is still locked, so the answer doesn't mean that a session was read.
  assert.equal(await untouched.onAppResumed(), true);
  store.isLocked = false;
  // The store is open again, but the last attempt was just now. Only after the 30 seconds below is
  // it read again.
  assert.equal(await untouched.onAppResumed(), false, "too soon");
  await clock.advance(30_000);
  assert.equal(await untouched.onAppResumed(), true);
  assert.equal(untouched.currentUser.value?.id, idOf("anna"));

  store.isLocked = true;
  const { manager } = await start(store);
  await manager.signInWithPassword("ben", "ben");
  assert.equal(manager.currentUser.value?.id, idOf("ben"));
  store.isLocked = false;
  // The store still holds anna as the current account, while ben has signed in without it. Joining
  // the two must keep ben current and move anna to the list, not overwrite her.
  await manager.onAppResumed();
  const restarted = (await start(store)).manager;
  assert.equal(restarted.currentUser.value?.id, idOf("ben"));
  assert.deepEqual(namesOf(restarted.savedAccounts.value), ["anna"]);

  store.isLocked = true;
  const leaving = (await start(store)).manager;
  await leaving.signInWithPassword("ben", "ben");
  await leaving.signOut();
  store.isLocked = false;
  // The store still has ben as signed in. The sign-out that happened meanwhile must win over that,
  // while anna, who was only waiting in the list, stays.
  await leaving.onAppResumed();
  assert.equal(leaving.currentUser.value, null);
  assert.deepEqual(
    leaving.savedAccounts.value.map(({ userId }) => userId),
    [idOf("anna")],
  );
});

test("adding an account keeps the current one; removing one signs it out", async (t) => {
  const { start, lines, dead } = await openAccounts(t);
  const { manager, forgotten } = await start(new MemoryStore());
  await manager.signInWithPassword("anna", "anna");
  assert.equal(await manager.signOutToAddAccount(), true);
  // Nobody is signed in any more, so there is nothing to put in the list and the answer is false.
  assert.equal(await manager.signOutToAddAccount(), false);
  assert.deepEqual([manager.currentUser.value, namesOf(manager.savedAccounts.value)], [null, ["anna"]]);
  lines();
  assert.equal(await manager.removeSavedAccount(manager.savedAccounts.value[0]!), true);
  // The logout is the only request: the access token is still good, so no refresh comes before it.
  assert.deepEqual(lines(), ["POST logout"]);
  assert.deepEqual([manager.savedAccounts.value, forgotten], [[], [idOf("anna")]]);

  await manager.signInWithPassword("ben", "ben");
  await manager.signOutToAddAccount();
  dead.add("ben");
  // The logout is refused as "unauthorized", which says nothing about the refresh token, so the
  // answer is false. The account is off the device all the same.
  assert.equal(await manager.removeSavedAccount(manager.savedAccounts.value[0]!), false);
});

test("whoever signs out is out at once, and the server hears of it whoever has signed in by then", async (t) => {
  const { backend, start, serve, clock } = await openAccounts(t);
  const store = new MemoryStore();
  const { manager } = await start(store);
  await manager.signInWithPassword("anna", "anna");
  await manager.refreshProfile();
  const seen: unknown[] = [];
  // A hook that fails must hold up neither the other hooks nor the sign-out itself.
  manager.signOutHooks.install(async () => {
    throw new Error("its own trouble");
  });
  // The id is read at once, before the wait for the token. That is why it is still anna's,
  // although nobody is signed in by the time the token comes.
  manager.signOutHooks.install(async (token) => void seen.push(manager.currentUser.value?.id, await token));
  const answered = Promise.withResolvers<void>();
  backend.answer = async (request) => {
    // Holds back the refresh and the logout but lets a sign-in through, so ben can get in while
    // both are still open.
    if (/logout|refresh/.test(request.line)) await answered.promise;
    return serve(request);
  };
  const { token } = manager.tokens!;
  const refreshed = manager.refresh({ force: true });
  const signedOut = manager.signOut();
  // The app may be closed now.
  assert.equal(manager.currentUser.value, null);
  // The refresh and the logout are still unanswered here, so clearing the store can't have waited
  // for the server. Only the device's id outlives a sign-out.
  await t.waitFor(() => assert.deepEqual([...store.entries.keys()], ["device_id_v1"]), { timeout: 10_000 });
  await manager.signInWithPassword("ben", "ben");
  answered.resolve();
  await Promise.all([signedOut, refreshed]);
  assert.deepEqual(seen, [idOf("anna"), token]);
  assert.equal(backend.received.find(({ line }) => line.includes("logout"))!.token, token);
  const restarted = (await start(store)).manager;
  // Neither the late refresh nor the logout has put anna back, in the session or in the list.
  assert.deepEqual([restarted.tokens?.userId, restarted.savedAccounts.value], [idOf("ben"), []]);

  // Without a network as well, and when the token has run out.
  backend.answer = () => hangUp;
  clock.setNow(clock.now() + 3_600_000);
  // The access token has run out and can't be renewed, so there is no token for hooks or server.
  // The sign-out must finish regardless.
  await manager.signOut();
  assert.deepEqual([manager.currentUser.value, store.entries.has("auth_tokens_v2")], [null, false]);
});

test("what was given up and answers late takes nobody's place, and signs nobody in", async (t) => {
  const { backend, start, serve, sessions } = await openAccounts(t);
  const { manager } = await start(new MemoryStore());
  await manager.signInWithPassword("cleo", "cleo");
  await manager.signOutToAddAccount();
  const [arrived, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let waiting = 0;
  backend.answer = async (request) => {
    // The server does its work before the wait: anna has a session and cleo's old refresh token is
    // used up, though the manager knows of neither yet.
    const reply = serve(request);
    // Two requests are expected, the login of anna and the refresh for cleo. Only when both have
    // been served may ben sign in.
    if (++waiting === 2) arrived.resolve();
    await answered.promise;
    return reply;
  };
  const late = [
    manager.signInWithPassword("anna", "anna"),
    manager.switchTo(manager.savedAccountById(idOf("cleo"))!),
  ].map((given) => assert.rejects(given, { code: -3 }));
  await arrived.promise;
  backend.answer = serve;
  await manager.signInWithPassword("ben", "ben");
  answered.resolve();
  await Promise.all(late);
  assert.equal(manager.currentUser.value?.id, idOf("ben"));
  // Its old tokens are dead.
  await manager.switchTo(manager.savedAccountById(idOf("cleo"))!);
  // This switch works only because the given-up one left its new tokens in the list. Anna is not
  // in it, since her late sign-in was dropped.
  assert.deepEqual([manager.currentUser.value?.id, namesOf(manager.savedAccounts.value)], [idOf("cleo"), ["ben"]]);

  await manager.signOutToAddAccount();
  await assert.rejects(
    manager.signInWithPassword("anna", "anna", () => false),
    { code: -3 },
  );
  assert.equal(manager.currentUser.value, null);
  // Collects the tokens of the logout requests. The two expected ones belong to anna's late
  // sign-in and to the one that was no longer wanted. They are sent without anybody waiting for
  // them, hence the polling below.
  const ended = () => backend.received.flatMap(({ line, token }) => (line.endsWith("logout") ? token : []));
  // The server needn't keep what nobody uses.
  await t.waitFor(() =>
    assert.deepEqual(
      ended().map((token) => sessions.get(token!)),
      ["anna", "anna"],
    ),
  );
});

test("a deletion whose answer got lost is done at the next try", async (t) => {
  const { backend, start, serve } = await openAccounts(t);
  const { manager, forgotten } = await start(new MemoryStore());
  const errors: unknown[] = [];
  manager.authErrors.listen((error) => errors.push(error));
  await manager.signInWithPassword("anna", "anna");
  await manager.refreshProfile();
  const proof = { kind: "password", password: "anna" } as const;
  // Carries out the deletion and then drops the answer, so the account is gone while the manager
  // only sees a failed request.
  backend.answer = (request) => {
    serve(request);
    return hangUp;
  };
  await assert.rejects(manager.deleteAccount(proof), { code: -1 });
  assert.notEqual(manager.currentUser.value, null);
  backend.answer = serve;
  await manager.deleteAccount(proof);
  // The second try is refused because the account is dead, and that counts as success. The list of
  // errors stays empty, since the person meant the session to end.
  assert.deepEqual([manager.currentUser.value, forgotten, errors], [null, [idOf("anna")], []]);

  // Without a lost answer a dead session is no deletion.
  await manager.signInWithPassword("ben", "ben");
  await manager.refreshProfile();
  // The same refusals as for a deleted account, but on a first attempt with no lost answer before
  // it. So the call fails, and the end of the session is announced.
  backend.answer = ({ line }) => refusal(401, line.includes("refresh") ? "invalid_refresh_token" : "unauthorized");
  await assert.rejects(manager.deleteAccount(proof), { errorCode: "unauthorized" });
  assert.equal(errors.length, 1);
});

test("an account made in one tap is never lost", async (t) => {
  const { backend, start, serve } = await openAccounts(t);
  const store = new MemoryStore();
  const { manager } = await start(store);
  const [account, same] = await Promise.all([manager.quickRegister(), manager.quickRegister()]);
  // Both taps get the same promise and so the same object. A second request would have made
  // another account.
  assert.equal(account, same);
  assert.deepEqual(account, { username: "quick0", password: "generated", passwordSaved: true });
  const sent = backend.received.find(({ line }) => line.includes("quick"))!.body as Record<string, unknown>;
  assert.deepEqual(sent.first_touch, { channel: "web" });
  assert.match((sent.device as Record<string, string>).id!, /^[0-9a-f]{32}$/);
  assert.equal(await manager.storedGeneratedPassword(manager.tokens!.userId), "generated");

  // Spoils only the access token, which is now a number. The account exists and its password can
  // be read, but the sign-in can't be completed, so the error must carry the password.
  backend.answer = (request) => ({ body: { ...((serve(request) as Reply).body as object), access_token: 1 } });
  await assert.rejects(manager.quickRegister(), (error) => {
    assert.ok(error instanceof QuickAccountNotSignedIn);
    assert.equal(error.account.password, "generated");
    return true;
  });
});

test("sign-ins are reported once each", async (t) => {
  const { start } = await openAccounts(t);
  const events: unknown[] = [];
  // Installing returns the function that undoes it. The sink is shared beyond this test, so it is
  // handed to t.after.
  t.after(BrandEventSink.install(({ type, accountId }) => events.push(`${type} ${accountId}`)));
  const { manager } = await start(new MemoryStore());
  await manager.signInWithPassword("anna", "anna");
  // Brings a new profile for the same account. Since the id hasn't changed, no second login may be
  // reported.
  await manager.refreshProfile();
  await manager.quickRegister();
  const quick = manager.tokens!.userId;
  await manager.signOut();
  const anna = idOf("anna");
  // The quick registration replaces anna while she is signed in, so her logout is reported before
  // the new account's registration, although she stays in the list.
  assert.deepEqual(events, [`login ${anna}`, `logout ${anna}`, `register ${quick}`, `logout ${quick}`]);
});
