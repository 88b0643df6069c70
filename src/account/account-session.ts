import { ApiException, isSessionOver, NO_REPLY, SESSION_CHANGED } from "../backend/api-exception.ts";
import type { BackendClient, BackendSession } from "../backend/backend-client.ts";
import { expectObject } from "../backend/reply.ts";
import { parseTokenReply, type SessionTokens } from "../backend/session-tokens.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import type { Clock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import { type AccountUser, isSameUser, parseAccountUser, placeholderUser } from "./account-user.ts";
import { SavedAccount } from "./saved-account.ts";
import type { SecureAccountStore } from "./secure-account-store.ts";

export interface AccountSessionOptions {
  readonly client: BackendClient;
  readonly store: SecureAccountStore;
  readonly clock: Clock;
}

/** An access token that is valid no longer than this is replaced before it is used. */
const SHORTEST_LIFE_S = 60;
/** After a failed refresh, requests use the old token for this long before the next attempt. */
const REFRESH_PAUSE_MS = 60_000;
const RECOVERY_PAUSE_MS = 30_000;

/**
 * The signed-in session, and the accounts that are kept signed in beside it.
 *
 * Memory and secure store hold the same, with one rule: tokens are stored before they are used, since the server
 * may give up the old ones as soon as it sees the new ones. Changes of the store run one after the other.
 *
 * While the store can't be used, everything lives in memory. As soon as it can, both are brought together.
 */
export class AccountSession implements BackendSession {
  /** Null while nobody is signed in. */
  readonly currentUser = new ValueNotifier<AccountUser | null>(null);
  /** The accounts that are a tap away; never the current one. */
  readonly savedAccounts = new ValueNotifier<readonly SavedAccount[]>([]);
  /** Why a session has ended that the person didn't end. An early error waits for the first listener. */
  readonly authErrors = new BroadcastStream<ApiException>({ onFirstListener: () => this.#tellUnheard() });
  readonly client: BackendClient;
  protected readonly store: SecureAccountStore;
  protected readonly clock: Clock;
  #tokens: SessionTokens | null = null;
  #generation = 0;
  #refreshRunning: Promise<boolean> | null = null;
  /** By the tokens that they replace. */
  readonly #renewals = new Map<SessionTokens, Promise<SessionTokens>>();
  #lastRefreshFailureAt: number | null = null;
  #lastRefreshError: ApiException | null = null;
  #unheardError: ApiException | null = null;
  /** While an account takes the place of another, no token is refreshed. */
  protected switching = false;
  readonly #changes = new JobLimit(1);
  #storageUnreadable = false;
  /** The accounts signed out or removed since the start: a store that opens late must not bring them back. */
  readonly #left = new Set<bigint>();
  #lastResumeCheckAt: number | null = null;
  #resumeCheckRunning: Promise<void> | null = null;
  /** While this is set, the end of the session is kept in it instead of being announced. */
  protected heldAuthFailure: { error: ApiException | null } | null = null;

  constructor({ client, store, clock }: AccountSessionOptions) {
    this.client = client;
    this.store = store;
    this.clock = clock;
    client.account = this;
  }

  get generation(): number {
    return this.#generation;
  }

  get tokens(): SessionTokens | null {
    return this.#tokens;
  }

  /** Whether the device keeps its secrets locked: nobody can tell yet who was signed in. */
  get isLocked(): boolean {
    return this.#storageUnreadable;
  }

  get serverNowSeconds(): number {
    return this.client.serverNowSeconds;
  }

  /** Signs in whoever was signed in last. Their profile follows from the server. */
  async restoreSession(): Promise<void> {
    await this.inTurn(async () => {
      if (this.#storageUnreadable) await this.#recoverStorage({ adopt: true });
      else await this.#load();
    });
    // One can switch back at any time: while the app is in use, no account that waits here runs out.
    for (const account of this.savedAccounts.value) {
      logFailure(this.freshTokensOf(account), "session not renewed: ");
    }
  }

  /** Tries the store again when the app comes to the front, at most every 30 s. Answers whether it has tried. */
  async onAppResumed(): Promise<boolean> {
    if (!this.#storageUnreadable) return false;
    if (this.#resumeCheckRunning) {
      await this.#resumeCheckRunning;
      return false;
    }
    const now = this.clock.elapsed();
    if (this.#lastResumeCheckAt !== null && now - this.#lastResumeCheckAt < RECOVERY_PAUSE_MS) return false;
    this.#lastResumeCheckAt = now;
    this.#resumeCheckRunning = this.restoreSession();
    try {
      await this.#resumeCheckRunning;
    } finally {
      this.#resumeCheckRunning = null;
    }
    return true;
  }

  async accessToken(): Promise<string | null> {
    if (this.#tokens && this.#isExpiring(this.#tokens)) await this.refresh();
    return this.#tokens?.token ?? null;
  }

  /** Gets a new pair of tokens; whoever asks meanwhile gets the same answer. False when there is none. */
  async refresh({ force = false } = {}): Promise<boolean> {
    if (!this.#refreshRunning) {
      this.#lastRefreshError = null;
      if (this.switching) return false;
    }
    const failedAt = this.#lastRefreshFailureAt;
    if (!force && failedAt !== null && this.clock.elapsed() - failedAt < REFRESH_PAUSE_MS) return false;
    this.#refreshRunning ??= this.#runRefresh().finally(() => {
      this.#refreshRunning = null;
    });
    return this.#refreshRunning;
  }

  async refreshAfterUnauthorized(token: string): Promise<boolean> {
    // Another request has brought new tokens already.
    if (this.#tokens && this.#tokens.token !== token) return true;
    const refreshed = await this.refresh({ force: true });
    // Nobody has said that the session is over: the request has failed like any other without a network.
    if (!refreshed && this.#tokens && this.#lastRefreshError?.code === NO_REPLY) throw this.#lastRefreshError;
    return refreshed;
  }

  onAuthFailure(error: ApiException, token: string | null = null): void {
    if (!this.#tokens || (token !== null && token !== this.#tokens.token)) return;
    logFailure(this.clearSession(), "session not cleared: ");
    if (this.heldAuthFailure) this.heldAuthFailure.error = error;
    else this.announce(error);
  }

  /** Ends the session on this device. The saved accounts stay. */
  async clearSession(): Promise<void> {
    if (this.#tokens) this.#left.add(this.#tokens.userId);
    this.#tokens = null;
    this.#generation++;
    this.currentUser.value = null;
    await this.inTurn(async () => {
      // If there are tokens, somebody has signed in by now, and the stored ones are theirs.
      if (!this.#tokens) await this.#writeOrKeep(() => this.store.deleteTokens());
    });
  }

  /** Asks the server for the name and the addresses of the signed-in user. */
  async refreshProfile(): Promise<void> {
    const userId = this.#tokens?.userId;
    if (userId === undefined) return;
    try {
      const profile = expectObject(await this.client.get("/api/v1/account/me"));
      const user = parseAccountUser(profile);
      if (this.#tokens?.userId !== userId || user.id !== userId) return;
      this.#publishUser(user);
      // Whoever writes down the old password would lose the account. After a failure, the next profile says so again.
      if (profile.password_changed === true) await this.store.removeGeneratedPassword(userId).catch(() => {});
    } catch (error) {
      // The profile known so far stays.
      if (!(error instanceof ApiException)) throw error;
    }
  }

  /** The current account as it would stand among the saved ones. */
  currentSavedAccount(): SavedAccount | null {
    const user = this.currentUser.value;
    if (!this.#tokens) return null;
    return new SavedAccount({
      tokens: this.#tokens,
      username: user?.signInLabel,
      nickname: user?.displayName,
      avatar: user?.avatarUrl,
    });
  }

  savedAccountById(userId: bigint): SavedAccount | null {
    return this.savedAccounts.value.find((account) => account.userId === userId) ?? null;
  }

  /** Stores and shows the accounts that `change` makes of the present ones. */
  replaceSavedAccounts(change: (accounts: readonly SavedAccount[]) => readonly SavedAccount[]): Promise<void> {
    return this.inTurn(async () => {
      const isReadable = await this.#recoverStorage();
      const before = this.savedAccounts.value;
      const accounts = change(before);
      if (isReadable) await this.store.writeSavedAccounts(accounts);
      for (const { userId } of before)
        if (!accounts.some((account) => account.userId === userId)) this.#left.add(userId);
      this.savedAccounts.value = accounts;
    });
  }

  /** The tokens of an account that isn't the current one, new ones if need be. */
  async freshTokensOf(given: SavedAccount, { force = false } = {}): Promise<SessionTokens> {
    const account = this.savedAccountById(given.userId) ?? given;
    return force || this.#isExpiring(account.tokens) ? this.#renew(account) : account.tokens;
  }

  /**
   * Gets an account new tokens. Whoever asks meanwhile gets the same: if each got their own, those that are used would
   * end those that are kept.
   */
  #renew(account: SavedAccount): Promise<SessionTokens> {
    const old = account.tokens;
    const renew = async () => {
      const tokens = await this.requestTokenRefresh(account);
      await this.inTurn(() => this.#replaceTokens(old, tokens));
      return tokens;
    };
    const renewal = this.#renewals.get(old) ?? renew().finally(() => this.#renewals.delete(old));
    this.#renewals.set(old, renewal);
    return renewal;
  }

  /** Gives an account that is signed in here the tokens of its newest session; false when it isn't. */
  protected keepSignedIn(tokens: SessionTokens): Promise<boolean> {
    return this.inTurn(async () => {
      const { userId } = tokens;
      const old = this.#tokens?.userId === userId ? this.#tokens : this.savedAccountById(userId)?.tokens;
      if (old) await this.#replaceTokens(old, tokens);
      return old !== undefined;
    });
  }

  protected async requestTokenRefresh({ tokens }: SavedAccount): Promise<SessionTokens> {
    const body = { refresh_token: tokens.refreshToken };
    const reply = await this.client.post("/api/v1/account/token/refresh", { auth: false, body });
    return parseTokenReply(expectObject(reply), tokens);
  }

  protected async waitForRefreshIdle(): Promise<void> {
    while (this.#refreshRunning) await this.#refreshRunning.catch(() => {});
  }

  /**
   * Makes another account the current one, unless somebody has signed in or out since the `generation` in which it was
   * asked for: nobody waits for it any more.
   *
   * With `mustBeStored` it fails when the tokens can't be stored, and the person can sign in again. Without it they
   * then live in memory: after a refresh the old tokens are dead, so the new ones may not get lost.
   */
  protected async replaceSession(
    tokens: SessionTokens,
    user: AccountUser,
    accountsOf: (leaving: SavedAccount | null, others: readonly SavedAccount[]) => readonly SavedAccount[],
    { generation, mustBeStored }: { generation: number; mustBeStored: boolean },
  ): Promise<void> {
    await this.inTurn(async () => {
      if (generation !== this.#generation) throw new ApiException(SESSION_CHANGED, "session changed");
      const isReadable = await this.#recoverStorage();
      const current = this.currentSavedAccount();
      const leaving = current?.userId === tokens.userId ? null : current;
      const others = this.savedAccounts.value.filter(({ userId }) => userId !== tokens.userId);
      const accounts = accountsOf(leaving, others);
      if (isReadable) {
        const write = () => this.#writeSession(savedAccountOf(tokens, user), accounts);
        await (mustBeStored ? write() : this.#writeOrKeep(write));
      }
      this.#lastRefreshFailureAt = null;
      this.#tokens = tokens;
      this.#generation++;
      this.savedAccounts.value = accounts;
      this.#publishUser(user);
    });
    logFailure(this.refreshProfile(), "profile not read: ");
  }

  protected announce(error: ApiException): void {
    if (this.authErrors.hasListeners) this.authErrors.add(error);
    else this.#unheardError = error;
  }

  #tellUnheard(): void {
    const error = this.#unheardError;
    this.#unheardError = null;
    if (error) this.authErrors.add(error);
  }

  /** Runs changes of the store, and of the state in memory that must agree with it, one after the other. */
  protected inTurn<T>(change: () => Promise<T>): Promise<T> {
    return this.#changes.run(change);
  }

  #isExpiring({ expire }: SessionTokens): boolean {
    return expire - this.serverNowSeconds < SHORTEST_LIFE_S;
  }

  #publishUser(user: AccountUser): void {
    if (isSameUser(this.currentUser.value, user)) return;
    this.currentUser.value = user;
    // A start without a network shows the stored user, and a kept password is of no use without the name.
    void this.inTurn(async () => {
      if (this.#tokens?.userId === user.id) await this.#writeOrKeep(() => this.store.writeUser(user));
    });
  }

  async #runRefresh(): Promise<boolean> {
    const account = this.currentSavedAccount();
    if (!account?.tokens.refreshToken) return false;
    try {
      await this.#renew(account);
      return this.#tokens !== null;
    } catch (error) {
      if (isSessionOver(error)) {
        this.onAuthFailure(error, account.tokens.token);
        return false;
      }
      this.#lastRefreshFailureAt = this.clock.elapsed();
      if (error instanceof ApiException) this.#lastRefreshError = error;
      return false;
    }
  }

  /** The account may have become the current one meanwhile, or one of the saved ones, or have signed out. */
  async #replaceTokens(old: SessionTokens, tokens: SessionTokens): Promise<void> {
    if (this.#tokens === old) await this.#writeOrKeep(() => this.store.writeTokens(tokens));
    if (this.#tokens === old) {
      this.#tokens = tokens;
      this.#lastRefreshFailureAt = null;
      return;
    }
    const isReadable = await this.#recoverStorage();
    const accounts = this.savedAccounts.value.map((account) =>
      account.tokens === old ? account.withTokens(tokens) : account,
    );
    if (isReadable) await this.#writeOrKeep(() => this.store.writeSavedAccounts(accounts));
    this.savedAccounts.value = accounts;
  }

  async #load(): Promise<void> {
    try {
      const tokens = await this.store.readTokens();
      const accounts = await this.store.readSavedAccounts();
      if (tokens) this.#adopt(tokens, await this.#readUser(tokens.userId, accounts));
      this.savedAccounts.value = accounts.filter((account) => this.#isOther(account));
    } catch {
      this.#storageUnreadable = true;
    }
  }

  #adopt(tokens: SessionTokens, user: AccountUser): void {
    this.#tokens = tokens;
    this.currentUser.value = user;
    logFailure(this.refreshProfile(), "profile not read: ");
  }

  /** The app may have ended before it had stored the new current user: the account is among the saved ones then. */
  async #readUser(id: bigint, accounts: readonly SavedAccount[]): Promise<AccountUser> {
    const known = await this.store.readUser(id);
    return known ?? accounts.find(({ userId }) => userId === id)?.user ?? placeholderUser(id);
  }

  #isOther({ userId }: SavedAccount): boolean {
    return userId > 0n && userId !== this.#tokens?.userId;
  }

  /**
   * Whether the store can be used. After a time when it couldn't, what it holds joins what has happened since:
   * with `adopt` its session becomes the current one if nobody else has signed in or out, else a saved account.
   */
  async #recoverStorage({ adopt = false } = {}): Promise<boolean> {
    if (!this.#storageUnreadable) return true;
    try {
      const stored = await this.store.readTokens();
      const storedAccounts = await this.store.readSavedAccounts();
      const session = stored && stored.userId > 0n ? stored : null;
      const user = session && (await this.#readUser(session.userId, storedAccounts));
      if (adopt && user && !this.#tokens && this.#left.size === 0) {
        this.#generation++;
        this.#adopt(session, user);
      }
      const accounts = [...this.savedAccounts.value];
      for (const account of user ? [...storedAccounts, savedAccountOf(session, user)] : storedAccounts) {
        const isKnown = this.#left.has(account.userId) || accounts.some(({ userId }) => userId === account.userId);
        if (!isKnown && this.#isOther(account)) accounts.push(account);
      }
      this.savedAccounts.value = accounts;
      await this.#writeSession(this.currentSavedAccount(), accounts);
      this.#storageUnreadable = false;
      return true;
    } catch {
      return false;
    }
  }

  /**
   * Stores who is signed in and who is saved. The new current account first joins the saved ones: whenever the
   * app ends in between, no account is lost.
   */
  async #writeSession(current: SavedAccount | null, accounts: readonly SavedAccount[]): Promise<void> {
    await this.store.writeSavedAccounts(current ? [...accounts, current] : accounts);
    if (!current) return this.store.deleteTokens();
    await this.store.writeTokens(current.tokens);
    await this.store.writeUser(current.user);
    await this.store.writeSavedAccounts(accounts);
  }

  /** Whether it was written. What can't be stored now stays in memory until the store works again. */
  async #writeOrKeep(write: () => Promise<void>): Promise<boolean> {
    if (!(await this.#recoverStorage())) return false;
    try {
      await write();
      return true;
    } catch {
      this.#storageUnreadable = true;
      return false;
    }
  }
}

function savedAccountOf(tokens: SessionTokens, user: AccountUser): SavedAccount {
  return new SavedAccount({ tokens, username: user.signInLabel, nickname: user.displayName, avatar: user.avatarUrl });
}
