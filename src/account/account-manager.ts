import {
  ApiException,
  hasErrorCode,
  isRefreshTokenRejected,
  isSessionOver,
  NO_REPLY,
  SESSION_CHANGED,
  unexpectedReply,
} from "../backend/api-exception.ts";
import { expectObject, nonEmptyString } from "../backend/reply.ts";
import { randomHexId } from "../backend/request-ids.ts";
import { parseTokenReply, type SessionTokens } from "../backend/session-tokens.ts";
import { HookList, HookSlot } from "../base/hook-slot.ts";
import { type JsonMembers, membersOf } from "../formats/json.ts";
import type { DeviceInfo } from "../platform/app-shell.ts";
import { emitBrandEvent } from "../reporting/brand-events.ts";
import { delay } from "../toolkit/clock.ts";
import { debugPrint, errorName, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { AccountSession, type AccountSessionOptions } from "./account-session.ts";
import { parseAccountUser } from "./account-user.ts";
import { type FirstTouchAttribution, firstTouchJson } from "./first-touch.ts";
import { LoginMethods } from "./login-methods.ts";
import { type ReauthProof, reauthJson } from "./reauth-proof.ts";
import type { SavedAccount } from "./saved-account.ts";
import { classifySignInTarget, codeChannelFor, isValidEmailOrPhone } from "./sign-in-targets.ts";

export interface AccountManagerOptions extends AccountSessionOptions {
  readonly deviceInfo: DeviceInfo;
  readonly firstTouchSource: () => Promise<FirstTouchAttribution>;
  /** Removes an account's bookmarks from this device. */
  readonly clearAccountBookmarks: (accountId: bigint) => Promise<void>;
}

export interface Credentials {
  readonly username: string;
  readonly password: string;
}

/** An account that was made in one tap: only here can its password be read. */
export interface QuickAccount extends Credentials {
  /** Whether this device remembers the password too. */
  readonly passwordSaved: boolean;
}

/** The account exists, but this device isn't signed in to it: without its password it would be lost. */
export class QuickAccountNotSignedIn extends Error {
  override readonly name = "QuickAccountNotSignedIn";
  readonly account: QuickAccount;

  constructor(account: QuickAccount, cause: unknown) {
    super(`QuickAccountNotSignedIn(${errorName(cause)})`, { cause });
    this.account = account;
  }
}

/** Whether a sign-in that has taken its time is still wanted. */
type StillWanted = () => boolean;
const always: StillWanted = () => true;

const RETRY_MS = 1_000;
const SYNC_WAIT_MS = 8_000;

/** Everything that people do with their accounts: signing in and out, switching, registering, deleting. */
export class AccountManager extends AccountSession {
  /**
   * Called when an account signs out, to end what this device does for it. They start while the account is still the
   * current one, and get a token for their last requests to the server.
   */
  readonly signOutHooks = new HookList<(token: Promise<string>) => Promise<void>>();
  /** Called when an account is removed from this device, to delete what the device keeps of it. */
  readonly removalHooks = new HookList<(accountId: bigint) => Promise<unknown>>();
  /**
   * Syncs an account's bookmarks, for `waitMs` at most, and answers how many the server still lacks then. The token is
   * null for the current account.
   */
  readonly pendingBookmarkHook = new HookSlot<
    (accountId: bigint, token: string | null, waitMs: number) => Promise<number>
  >();
  readonly #deviceInfo: DeviceInfo;
  readonly #firstTouchSource: AccountManagerOptions["firstTouchSource"];
  readonly #clearAccountBookmarks: AccountManagerOptions["clearAccountBookmarks"];
  #deviceId: string | null = null;
  #quickRegistration: Promise<QuickAccount> | null = null;
  #nextSignInIsRegistration = false;
  #lastReportedUserId: bigint | null = null;
  /** The generation of the session in which the request to delete the account got no answer. */
  #deletionRetryGeneration: number | null = null;

  constructor(options: AccountManagerOptions) {
    super(options);
    this.#deviceInfo = options.deviceInfo;
    this.#firstTouchSource = options.firstTouchSource;
    this.#clearAccountBookmarks = options.clearAccountBookmarks;
    this.currentUser.subscribe(() => this.#reportSignIn());
  }

  /** This installation's id, whoever is signed in. */
  async ensureSyncDeviceId(): Promise<string> {
    try {
      const stored = await this.store.readDeviceId();
      this.#deviceId = stored || (this.#deviceId ?? randomHexId());
      if (!stored) await this.store.writeDeviceId(this.#deviceId);
    } catch {
      // While the store fails, the id that is known counts: with another one this would be another device to the server.
      this.#deviceId ??= randomHexId();
    }
    return this.#deviceId;
  }

  get deviceInfo(): DeviceInfo {
    return this.#deviceInfo;
  }

  /** The sign-in methods that the server offered last time; null when none are stored. */
  async cachedLoginMethods(): Promise<LoginMethods | null> {
    return LoginMethods.fromJson(await this.store.readLoginMethods().catch(() => null));
  }

  async fetchLoginMethods(): Promise<LoginMethods> {
    try {
      return await this.#tryLoginMethods(1);
    } catch (firstError) {
      await delay(this.clock, RETRY_MS);
      return await this.#tryLoginMethods(2).catch(() => {
        throw firstError;
      });
    }
  }

  async #tryLoginMethods(attempt: number): Promise<LoginMethods> {
    try {
      const reply = await this.client.get("/api/v1/account/login-methods", { auth: false });
      const methods = LoginMethods.fromJson(expectObject(reply))!;
      await this.store.writeLoginMethods(methods.toJson()).catch((error: unknown) => {
        debugPrint(`auth: cache login methods: ${errorText(error)}`);
      });
      return methods;
    } catch (error) {
      debugPrint(`auth: login methods (attempt ${attempt}): ${error}`);
      throw error;
    }
  }

  /**
   * Answers whether the server has made a new account, like the other ways to sign in. If `isWanted` says no when the
   * server's answer comes, nobody is signed in and the call fails, as when the session has changed meanwhile.
   */
  async signInWithPassword(target: string, password: string, isWanted = always): Promise<boolean> {
    const fields = { channel: classifySignInTarget(target), target, password };
    const isNew = await this.#signIn("login/password", fields, isWanted, { withFirstTouch: false });
    const userId = this.tokens?.userId;
    if (userId === undefined) return isNew;
    const generated = await this.storedGeneratedPassword(userId);
    // The password was changed, perhaps on another device.
    if (generated !== null && generated !== password) await this.forgetGeneratedPassword(userId);
    return isNew;
  }

  /** Has a code sent. Answers after how many seconds one may ask for another. */
  async requestLoginCode(target: string): Promise<number> {
    const body = { channel: codeChannelFor(target), target, purpose: "login" };
    const reply = expectObject(await this.client.post("/api/v1/account/codes", { auth: false, body }));
    return typeof reply.resend_after_seconds === "bigint" ? Number(reply.resend_after_seconds) : 60;
  }

  signInWithCode(target: string, code: string, isWanted = always): Promise<boolean> {
    return this.#signIn("login/code", { channel: codeChannelFor(target), target, code }, isWanted);
  }

  async register(username: string, password: string, isWanted = always): Promise<void> {
    await this.#signIn("register", { username, password }, isWanted);
  }

  /** Makes an account with a name and a password that the server chooses. Tapping twice makes one. */
  quickRegister(): Promise<QuickAccount> {
    this.#quickRegistration ??= this.#runQuickRegister().finally(() => {
      this.#quickRegistration = null;
    });
    return this.#quickRegistration;
  }

  async #runQuickRegister(): Promise<QuickAccount> {
    const { generation } = this;
    const reply = await this.#postForAccount("register/quick", {}, true);
    const password = nonEmptyString(reply.generated_password);
    if (password === null) throw unexpectedReply("no generated password");
    const { username } = membersOf(reply.user) ?? {};
    const account = { username: typeof username === "string" ? username : "", password, passwordSaved: false };
    try {
      const { userId } = parseTokenReply(reply);
      account.passwordSaved = await this.store.saveGeneratedPassword(userId, password).then(
        () => true,
        () => false,
      );
      await this.adoptAuthReply(reply, generation);
    } catch (error) {
      throw new QuickAccountNotSignedIn(account, error);
    }
    return account;
  }

  async #signIn(
    path: string,
    body: JsonMembers,
    isWanted: StillWanted,
    { withFirstTouch = true } = {},
  ): Promise<boolean> {
    const { generation } = this;
    return this.adoptAuthReply(await this.#postForAccount(path, body, withFirstTouch), generation, isWanted);
  }

  async #postForAccount(path: string, fields: JsonMembers, withFirstTouch: boolean): Promise<JsonMembers> {
    const device = await this.deviceDescriptor();
    const body = { ...fields, device, ...(withFirstTouch && (await this.#firstTouchFields())) };
    return expectObject(await this.client.post(`/api/v1/account/${path}`, { auth: false, body }));
  }

  /**
   * Makes the account of a sign-in's reply the current one; the previous one is kept signed in. `generation` is that of
   * the session in which the person asked to sign in.
   */
  async adoptAuthReply(reply: JsonMembers, generation: number, isWanted = always): Promise<boolean> {
    const tokens = parseTokenReply(reply);
    const user = parseAccountUser(expectObject(reply.user));
    const isNew = reply.new_user === true;
    const keepLeaving = (leaving: SavedAccount | null, others: readonly SavedAccount[]) =>
      leaving ? [...others.filter(({ userId }) => userId !== leaving.userId), leaving] : others;
    this.#nextSignInIsRegistration = isNew;
    try {
      if (!isWanted()) throw new ApiException(SESSION_CHANGED, "given up");
      await this.replaceSession(tokens, user, keepLeaving, { generation, mustBeStored: true });
    } catch (error) {
      // The server has ended the account's earlier session on this device. Where nobody needs the new one in its place,
      // it ends, or the account would count as signed in here.
      if (!(await this.keepSignedIn(tokens))) void this.#endSession(tokens.token);
      throw error;
    } finally {
      this.#nextSignInIsRegistration = false;
    }
    return isNew;
  }

  /** How this device presents itself to the server. */
  async deviceDescriptor(): Promise<JsonMembers> {
    const { name, type } = this.#deviceInfo;
    return { id: await this.ensureSyncDeviceId(), name: [...name].slice(0, 64).join(""), platform: type };
  }

  async #firstTouchFields(): Promise<JsonMembers> {
    try {
      const attribution = firstTouchJson(await this.#firstTouchSource());
      return attribution === null ? {} : { first_touch: attribution };
    } catch (error) {
      debugPrint(`auth: first touch: ${errorName(error)}`);
      return {};
    }
  }

  /** The password that an account got with its making, while it has no other and this device remembers it. */
  async storedGeneratedPassword(userId: bigint): Promise<string | null> {
    try {
      return (await this.store.readGeneratedPasswords()).get(String(userId)) ?? null;
    } catch {
      return null;
    }
  }

  /**
   * The name and the password of an account, by default the current one, while nothing else leads back to it: the
   * password was made for it, no address is linked, and only this device remembers both. Null otherwise.
   *
   * A device that somebody has signed out from afar may be in strange hands. So for a saved account, which can be signed
   * out without anybody here noticing, this fails when the server can't be asked.
   */
  async onlyWayBack(account = this.currentSavedAccount()): Promise<Credentials | null> {
    if (account === null || isValidEmailOrPhone(account.username)) return null;
    const password = await this.storedGeneratedPassword(account.userId);
    if (password === null) return null;
    try {
      if (this.savedAccountById(account.userId)) await this.freshTokensOf(account, { force: true });
    } catch (error) {
      if (isSessionOver(error)) return null;
      throw error;
    }
    return { username: account.username, password };
  }

  async forgetGeneratedPassword(userId: bigint): Promise<void> {
    await this.store.removeGeneratedPassword(userId).catch(() => {});
  }

  /** Makes a saved account the current one, without a password. One switch at a time: others do nothing. */
  async switchTo({ userId }: SavedAccount): Promise<void> {
    const account = this.savedAccountById(userId);
    if (this.switching || account === null) return;
    const { generation } = this;
    this.switching = true;
    try {
      const tokens = await this.#tokensForSwitch(account);
      await this.waitForRefreshIdle();
      const leavingFirst = (leaving: SavedAccount | null, others: readonly SavedAccount[]) =>
        leaving ? [leaving, ...others] : others;
      // The old tokens may be dead already: without the store, the new ones live in memory.
      const options = { generation, mustBeStored: false };
      await this.replaceSession(tokens, account.user, leavingFirst, options);
    } finally {
      this.switching = false;
    }
  }

  async #tokensForSwitch(account: SavedAccount) {
    try {
      return await this.freshTokensOf(account, { force: true });
    } catch (error) {
      if (isSessionOver(error)) {
        await this.replaceSavedAccounts((accounts) => accounts.filter(({ userId }) => userId !== account.userId));
      }
      throw error;
    }
  }

  /**
   * Where the server takes the old tokens no longer, the password that this device keeps for the account is as good.
   * Only a device that somebody has signed out is refused all the same.
   */
  protected override async requestTokenRefresh(account: SavedAccount): Promise<SessionTokens> {
    try {
      return await super.requestTokenRefresh(account);
    } catch (error) {
      if (!isSessionOver(error)) throw error;
      const { userId, tokens, username: target } = account;
      // While the store can't be read, nobody knows whether there is one: this fails then, and the session stays.
      const password = (await this.store.readGeneratedPasswords()).get(String(userId));
      if (!password || !target) throw error;
      const fields = { refresh_token: tokens.refreshToken, channel: classifySignInTarget(target), target, password };
      try {
        return parseTokenReply(await this.#postForAccount("token/refresh", fields, false), tokens);
      } catch (refusal) {
        // The password was changed on another device, or somebody has signed this one out from afar.
        throw hasErrorCode(refusal, "invalid_credentials") ? error : refusal;
      }
    }
  }

  /** Ends the session but keeps the account among the saved ones, so that another can sign in. False without one. */
  async signOutToAddAccount(): Promise<boolean> {
    if (!this.tokens || this.switching) return false;
    this.switching = true;
    try {
      await this.waitForRefreshIdle();
      const current = this.currentSavedAccount();
      if (current) {
        const isOther = ({ userId }: SavedAccount) => userId !== current.userId;
        await this.replaceSavedAccounts((accounts) => [current, ...accounts.filter(isOther)]);
      }
      await this.clearSession();
      return true;
    } finally {
      this.switching = false;
    }
  }

  /** Signs out here at once, then on the server, whatever that says. The account's bookmarks stay on the device. */
  async signOut(): Promise<void> {
    const leaving = this.currentSavedAccount();
    if (leaving === null) return;
    const token = this.#tokenOf(leaving);
    logFailure(token, "no token for the last words: ");
    const farewells = this.signOutHooks.all.map((hook) => hook(token));
    await this.clearSession();
    await Promise.allSettled(farewells);
    await this.#endSession(token);
  }

  /**
   * Deletes the signed-in account on the server, then what this device has of it.
   *
   * When an answer got lost and the next attempt in the same session finds the session dead, the first attempt has
   * deleted the account.
   */
  async deleteAccount(proof: ReauthProof): Promise<void> {
    const accountId = this.tokens?.userId ?? 0n;
    const { generation } = this;
    const isRetry = this.tokens !== null && this.#deletionRetryGeneration === generation;
    const held: { error: ApiException | null } = { error: null };
    this.heldAuthFailure = isRetry ? held : null;
    this.#deletionRetryGeneration = null;
    try {
      await this.client.delete("/api/v1/account/me", { body: reauthJson(proof) });
    } catch (error) {
      if (!(error instanceof ApiException && isRetry && isSessionGone(error, held.error !== null))) {
        if (error instanceof ApiException && error.code === NO_REPLY) this.#deletionRetryGeneration = generation;
        if (held.error) this.announce(held.error);
        throw error;
      }
    } finally {
      this.heldAuthFailure = null;
    }
    const ended = this.tokens?.userId === accountId ? this.clearSession() : null;
    await Promise.all([ended, this.forgetAccountLocally(accountId)]);
  }

  async forgetAccountLocally(accountId: bigint): Promise<void> {
    if (accountId < 1n) return;
    await Promise.allSettled([
      this.#clearAccountBookmarks(accountId),
      this.forgetGeneratedPassword(accountId),
      ...this.removalHooks.all.map((remove) => remove(accountId)),
    ]);
  }

  /** How many bookmarks of an account would be lost with it, after a last attempt to sync them. */
  async pendingBookmarkCount(account: SavedAccount | null = null): Promise<number> {
    const hook = this.pendingBookmarkHook.current;
    const id = account?.userId ?? this.tokens?.userId ?? 0n;
    if (!hook || id < 1n) return 0;
    try {
      const token = account && (await this.freshTokensOf(account)).token;
      return await hook(id, token, SYNC_WAIT_MS);
    } catch {
      return 0;
    }
  }

  /** Removes a saved account from this device. False when the server may still take its tokens. */
  async removeSavedAccount({ userId }: SavedAccount): Promise<boolean> {
    const account = this.savedAccountById(userId);
    if (account === null) return true;
    // All at once: the app may be closed right now.
    await Promise.all([
      this.replaceSavedAccounts((accounts) => accounts.filter((other) => other.userId !== userId)),
      this.forgetAccountLocally(userId),
    ]);
    return this.#endSession(this.#tokenOf(account));
  }

  async #tokenOf(account: SavedAccount): Promise<string> {
    return (await this.freshTokensOf(account)).token;
  }

  /** False when the server may still take the session's tokens. */
  async #endSession(token: string | Promise<string>): Promise<boolean> {
    try {
      const headers = { Authorization: `Bearer ${await token}` };
      await this.client.post("/api/v1/account/logout", { auth: false, headers });
      return true;
    } catch (error) {
      return error instanceof ApiException && isRefreshTokenRejected(error);
    }
  }

  #reportSignIn(): void {
    const previous = this.#lastReportedUserId;
    const current = this.currentUser.value?.id ?? null;
    if (current === previous) return;
    this.#lastReportedUserId = current;
    const isRegistration = this.#nextSignInIsRegistration;
    if (previous !== null) emitBrandEvent(() => ({ type: "logout", accountId: String(previous) }));
    if (current !== null) {
      emitBrandEvent(() => ({ type: isRegistration ? "register" : "login", accountId: String(current) }));
    }
  }
}

function isSessionGone({ code, errorCode }: ApiException, wasRefreshRejected: boolean): boolean {
  if (code === 40104 || code === 40105 || errorCode === "invalid_refresh_token") return true;
  return (code === 40103 || errorCode === "unauthorized") && wasRefreshRejected;
}
