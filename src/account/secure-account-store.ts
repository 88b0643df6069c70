import { SessionTokens } from "../backend/session-tokens.ts";
import { membersOf, parseTypedJson, stringifyJson } from "../formats/json.ts";
import { hasCode } from "../platform/platform-call-error.ts";
import type { SecureStore } from "../platform/secure-store.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import type { AccountUser } from "./account-user.ts";
import { SavedAccount } from "./saved-account.ts";

/**
 * What the device keeps secret for its accounts. Calls fail while the device can't open the store; an entry that
 * nobody can read any more counts as absent.
 */
export class SecureAccountStore {
  readonly #store: SecureStore;
  #legacyKeysDropped = false;
  readonly #passwordUpdates = new JobLimit(1);

  constructor(store: SecureStore) {
    this.#store = store;
  }

  async readTokens(): Promise<SessionTokens | null> {
    await this.#dropLegacyKeys();
    return SessionTokens.fromJson(await this.#readJson("auth_tokens_v2"));
  }

  writeTokens(tokens: SessionTokens): Promise<void> {
    return this.#store.write("auth_tokens_v2", stringifyJson(tokens.toJson()));
  }

  /** Deletes the stored user along with the tokens. */
  async deleteTokens(): Promise<void> {
    await this.#store.remove("auth_tokens_v2");
    await this.#store.remove("current_user_v1");
  }

  /** Who the current user was when the server last told; null when that is unknown, or somebody else. */
  async readUser(id: bigint): Promise<AccountUser | null> {
    const {
      id: storedId,
      displayName,
      avatarUrl,
      signInLabel,
    } = membersOf(await this.#readJson("current_user_v1")) ?? {};
    const areTexts = [displayName, avatarUrl, signInLabel].every((text) => typeof text === "string");
    return storedId === id && areTexts ? ({ id, displayName, avatarUrl, signInLabel } as AccountUser) : null;
  }

  writeUser(user: AccountUser): Promise<void> {
    return this.#store.write("current_user_v1", stringifyJson({ ...user }));
  }

  /** One damaged entry makes the whole list empty: nobody can tell what else is wrong with it. */
  async readSavedAccounts(): Promise<readonly SavedAccount[]> {
    const list = await this.#readJson("saved_accounts_v2");
    const accounts = Array.isArray(list) ? list.map(SavedAccount.fromJson) : [];
    return accounts.every((account) => account !== null) ? accounts : [];
  }

  writeSavedAccounts(accounts: readonly SavedAccount[]): Promise<void> {
    if (accounts.length === 0) return this.#store.remove("saved_accounts_v2");
    return this.#store.write("saved_accounts_v2", stringifyJson(accounts.map((account) => account.toJson())));
  }

  readDeviceId(): Promise<string | null> {
    return this.#read("device_id_v1");
  }

  writeDeviceId(id: string): Promise<void> {
    return this.#store.write("device_id_v1", id);
  }

  /** The sign-in methods that the server offered last. */
  readLoginMethods(): Promise<unknown> {
    return this.#readJson("login_methods_v1");
  }

  writeLoginMethods(methods: unknown): Promise<void> {
    return this.#store.write("login_methods_v1", stringifyJson(methods));
  }

  /** The passwords that people got with their accounts, by the account's id. */
  async readGeneratedPasswords(): Promise<Map<string, string>> {
    const passwords = membersOf(await this.#readJson("generated_passwords_v1")) ?? {};
    return new Map(
      Object.entries(passwords).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
    );
  }

  saveGeneratedPassword(userId: bigint, password: string): Promise<void> {
    return this.#updateGeneratedPasswords((passwords) => passwords.set(String(userId), password));
  }

  removeGeneratedPassword(userId: bigint): Promise<void> {
    return this.#updateGeneratedPasswords((passwords) => passwords.delete(String(userId)));
  }

  /** Runs one change after the other, since each writes the whole entry. */
  #updateGeneratedPasswords(change: (passwords: Map<string, string>) => unknown): Promise<void> {
    return this.#passwordUpdates.run(async () => {
      const passwords = await this.readGeneratedPasswords();
      if (!change(passwords)) return;
      if (passwords.size === 0) await this.#store.remove("generated_passwords_v1");
      else await this.#store.write("generated_passwords_v1", stringifyJson(passwords));
    });
  }

  async #readJson(key: string): Promise<unknown> {
    const text = await this.#read(key);
    try {
      return text === null ? null : parseTypedJson(text);
    } catch {
      return null;
    }
  }

  async #read(key: string): Promise<string | null> {
    try {
      return await this.#store.read(key);
    } catch (error) {
      if (hasCode(error, "damaged")) return null;
      throw error;
    }
  }

  /** Earlier versions kept sessions in a form that no server takes any more. */
  async #dropLegacyKeys(): Promise<void> {
    if (this.#legacyKeysDropped) return;
    try {
      await this.#store.remove("auth_tokens_v1");
      await this.#store.remove("saved_accounts_v1");
      this.#legacyKeysDropped = true;
    } catch {
      // Tried again with the next reading.
    }
  }
}
