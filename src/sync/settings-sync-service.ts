import type { AccountManager } from "../account/account-manager.ts";
import { ApiException } from "../backend/api-exception.ts";
import { type JsonMembers, listOf, membersOf, readJson } from "../formats/json.ts";
import { encodeUriComponent } from "../formats/uri.ts";
import type { SettingsSync } from "../settings/settings-store.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import type { SettingsSyncKey } from "../settings/synced-settings.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { isRefusal, Retry } from "./retry.ts";

const PATH = "/api/v1/sync/settings";
const UNSENT_SETTING = "settings_sync_unsent";
const PUSH_DELAY_MS = 2_000;
const MAX_KEYS = 20;
const MAX_CONFLICTS = 2;

/**
 * Takes a few settings from device to device with the account.
 *
 * The server gives each value a version, and refuses a new value from a device that doesn't know the latest version.
 * Then both values are merged where the setting can be merged; otherwise the one that is pushed last wins.
 */
export class SettingsSyncService implements SettingsSync {
  readonly #accounts: AccountManager;
  readonly #table: SettingsTable;
  readonly #clock: Clock;
  readonly #retry: Retry;
  readonly #keys = new Map<string, SettingsSyncKey>();
  /** The latest versions that are known of the signed-in account's values. */
  readonly #versions = new Map<string, bigint>();
  /** The settings changed here that the server lacks. A number grows with each change: a push sees if one came late. */
  readonly #changes = new Map<string, number>();
  #accountId: bigint | null;
  #pushTimer: Timer | null = null;
  #pushing: Promise<void> | null = null;

  private constructor(accounts: AccountManager, table: SettingsTable, clock: Clock, unsent: readonly string[]) {
    this.#accounts = accounts;
    this.#table = table;
    this.#clock = clock;
    this.#retry = new Retry(clock, () => this.pushDirty());
    for (const name of unsent) this.#changes.set(name, 0);
    this.#accountId = accounts.currentUser.value?.id ?? null;
    accounts.currentUser.subscribe(() => this.#onUserChanged());
  }

  static async open(accounts: AccountManager, table: SettingsTable, clock: Clock): Promise<SettingsSyncService> {
    const unsent = readJson(await table.getSetting(UNSENT_SETTING));
    const names = listOf(unsent, (name) => (typeof name === "string" ? name : null));
    return new SettingsSyncService(accounts, table, clock, names);
  }

  /** Lets a setting follow the account from now on. */
  register(key: SettingsSyncKey): void {
    this.#keys.set(key.name, key);
    if (this.#accountId !== null) void this.#catchUp([key.name]);
  }

  /** The person has changed a setting on this device. */
  onSettingChanged(name: string): void {
    if (!this.#keys.has(name)) return;
    this.#changes.set(name, (this.#changes.get(name) ?? 0) + 1);
    if (this.#accountId === null) return;
    this.#storeUnsent();
    this.#pushTimer?.cancel();
    this.#pushTimer = this.#clock.after(PUSH_DELAY_MS, () => this.pushDirty());
  }

  /** Sends what was changed here. It never fails. */
  async pushDirty(): Promise<void> {
    this.#pushTimer?.cancel();
    if (this.#changes.size === 0 || this.#accountId === null) return;
    if (this.#pushing) {
      await this.#pushing;
      return this.pushDirty();
    }
    this.#pushing = this.#push(this.#accountId).finally(() => {
      this.#pushing = null;
    });
    return this.#pushing;
  }

  /** Takes over the account's values, but for what has changed here too. It never fails. */
  async pull(names: readonly string[] = [...this.#keys.keys()]): Promise<void> {
    const accountId = this.#accountId;
    if (accountId === null) return;
    try {
      for (let start = 0; start < names.length; start += MAX_KEYS) {
        const keys = names.slice(start, start + MAX_KEYS).join(",");
        const reply = await this.#accounts.client.get(PATH, { query: { keys } });
        for (const item of listOf(membersOf(reply)?.items, membersOf)) {
          if (accountId !== this.#accountId) return;
          await this.#takeOver(item);
        }
      }
    } catch (error) {
      debugPrint(`settings sync pull: ${errorText(error)}`);
    }
  }

  #onUserChanged(): void {
    const accountId = this.#accounts.currentUser.value?.id ?? null;
    if (accountId === this.#accountId) return;
    this.#accountId = accountId;
    this.#versions.clear();
    this.#retry.reset();
    if (accountId !== null) void this.#catchUp([...this.#keys.keys()]);
  }

  async #catchUp(names: readonly string[]): Promise<void> {
    await this.pull(names);
    if (names.some((name) => this.#changes.has(name))) await this.pushDirty();
  }

  async #takeOver({ key: name, value, version }: JsonMembers): Promise<void> {
    const key = this.#keys.get(name as string);
    if (!key || value == null || typeof version !== "bigint") return;
    // This answer may be older than the one to a push, which was sent later but has arrived first.
    if (version < (this.#versions.get(key.name) ?? 0n)) return;
    const isChanged = this.#changes.has(key.name);
    // The new version isn't noted: so the push meets a conflict, in which both values are merged.
    if (isChanged && key.merge) return;
    this.#versions.set(key.name, version);
    if (!isChanged) await key.write(value);
  }

  async #push(accountId: bigint): Promise<void> {
    let mustRetry = false;
    for (const [name, change] of Array.from(this.#changes)) {
      try {
        const key = this.#keys.get(name);
        if (key) await this.#pushKey(key, accountId, MAX_CONFLICTS);
      } catch (error) {
        if (accountId !== this.#accountId) return;
        if (!isRefusal(error)) {
          if (!(error instanceof ApiException)) debugPrint(`settings sync: ${errorText(error)}`);
          mustRetry = true;
          continue;
        }
        debugPrint(`settings sync rejected ${name}: ${error.errorCode ?? error.httpStatus}`);
      }
      if (accountId !== this.#accountId) return;
      if (this.#changes.get(name) === change) this.#changes.delete(name);
    }
    this.#storeUnsent();
    if (mustRetry) this.#retry.schedule();
    else this.#retry.reset();
  }

  async #pushKey(key: SettingsSyncKey, accountId: bigint, conflictsLeft: number): Promise<void> {
    const { name } = key;
    // What belongs to one account must not be written into the next.
    if (accountId !== this.#accountId) return;
    const body = { value: key.read(), base_version: this.#versions.get(name) ?? 0n };
    try {
      const reply = membersOf(await this.#accounts.client.put(`${PATH}/${encodeUriComponent(name)}`, body));
      if (typeof reply?.version === "bigint" && accountId === this.#accountId) this.#versions.set(name, reply.version);
    } catch (error) {
      if (conflictsLeft === 0 || accountId !== this.#accountId || !isConflict(error)) throw error;
      const { value, version } = membersOf(membersOf(error.body)?.current) ?? {};
      const isKnown = typeof version === "bigint";
      this.#versions.set(name, isKnown ? version : 0n);
      // The value is read anew, since it may have changed while the request was on its way.
      const merged = isKnown && value != null ? key.merge?.(key.read(), value) : null;
      if (merged != null) await key.write(merged);
      await this.#pushKey(key, accountId, conflictsLeft - 1);
    }
  }

  /** Notes which changes the server lacks: if the app ends now, the account's older values must not replace them. */
  #storeUnsent(): void {
    const names = JSON.stringify([...this.#changes.keys()]);
    logFailure(this.#table.setSetting(UNSENT_SETTING, names), "settings sync: ");
  }
}

function isConflict(error: unknown): error is ApiException {
  return error instanceof ApiException && error.httpStatus === 409 && error.errorCode === "version_conflict";
}
