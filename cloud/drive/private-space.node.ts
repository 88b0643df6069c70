import { randomBytes } from "node:crypto";
import { hashSecret, PasswordCheck } from "../accounts/passwords.node.ts";
import { hashOfToken } from "../accounts/sessions.node.ts";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest, Session } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { DriveLimits } from "./drive-limits.ts";
import { newId } from "./entries.node.ts";

interface Vault {
  readonly root: string;
  readonly password: string;
}

const USED_STEP_MS = 60_000;

/**
 * Who may see the second, locked tree of a drive.
 *
 * Each unlocking opens a session of its own. It ends with the sign-in that it belongs to, or when nobody uses it: an app
 * that is killed can't lock anything.
 */
export class PrivateSpace {
  readonly #database: CloudDatabase;
  readonly #limits: DriveLimits;
  readonly #now: () => number;
  readonly #passwords: PasswordCheck;

  constructor(database: CloudDatabase, limits: DriveLimits, now: () => number) {
    this.#database = database;
    this.#limits = limits;
    this.#now = now;
    this.#passwords = new PasswordCheck(database, now);
    database.create(`
      CREATE TABLE IF NOT EXISTS drive_vault_sessions (
        hash TEXT PRIMARY KEY, session TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
        account TEXT NOT NULL, used INTEGER NOT NULL
      ) STRICT;
      CREATE TABLE IF NOT EXISTS drive_vault_keys (
        hash TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE
      ) STRICT;
    `);
  }

  routes(): Routes {
    return {
      "GET /api/v1/drive/vault": ({ session }) => ({
        set_up: this.#find(session.account) !== null,
        // The bytes lie here as they came, so nobody may be told that they are encrypted.
        encryption: "off",
        encrypting: 0,
        unencryptable: 0,
      }),
      "POST /api/v1/drive/vault/setup": async (request) => {
        const fields = await request.json();
        const { session } = request;
        const password = await hashNew(fields.text("password"));
        const added = this.#database.run`
          INSERT OR IGNORE INTO drive_vaults (account, root, password) VALUES (${session.account}, ${newId()}, ${password})`;
        if (added === 0) throw new CloudError("bad_request");
        return this.#open(session, fields.boolean("remember"));
      },
      "POST /api/v1/drive/vault/unlock": async (request) => {
        const fields = await request.json();
        const { session } = request;
        if (fields.has("device_key")) this.#checkKey(session.account, fields.text("device_key"));
        else await this.#checkPassword(session.account, fields.text("password"));
        return this.#open(session, fields.boolean("remember"));
      },
      "POST /api/v1/drive/vault/password": async (request) => {
        const fields = await request.json();
        const { account } = request.session;
        await this.#checkPassword(account, fields.text("old_password"));
        const password = await hashNew(fields.text("new_password"));
        const own = ownSession(request);
        this.#database.transaction(() => {
          this.#database.run`UPDATE drive_vaults SET password = ${password} WHERE account = ${account}`;
          this.#database.run`DELETE FROM drive_vault_keys WHERE account = ${account}`;
          // Somebody else may have known the old one.
          this.#database.run`DELETE FROM drive_vault_sessions WHERE account = ${account} AND hash <> ${own}`;
        });
      },
      "POST /api/v1/drive/vault/lock": (request) => {
        const { account } = request.session;
        this.#database
          .run`DELETE FROM drive_vault_sessions WHERE hash = ${ownSession(request)} AND account = ${account}`;
      },
    };
  }

  /** The session of a token, named by the token's hash, which opens nothing itself. Null while the space is locked. */
  sessionOf(account: string, token: string): string | null {
    const hash = hashOfToken(token);
    return this.isOpen(account, hash) ? hash : null;
  }

  /** Whoever asks uses the session, which keeps it open. */
  isOpen(account: string, hash: string): boolean {
    const now = this.#now();
    const oldest = now - this.#limits.vaultSessionMs;
    const found = this.#database.one<{ used: number }>`
      SELECT used FROM drive_vault_sessions WHERE hash = ${hash} AND account = ${account} AND used > ${oldest}`;
    if (found && Math.abs(now - found.used) > USED_STEP_MS) {
      this.#database.run`UPDATE drive_vault_sessions SET used = ${now} WHERE hash = ${hash}`;
    }
    return found !== null;
  }

  endUnused(): void {
    this.#database.run`DELETE FROM drive_vault_sessions WHERE used <= ${this.#now() - this.#limits.vaultSessionMs}`;
  }

  #find(account: string): Vault | null {
    return this.#database.one<Vault>`SELECT root, password FROM drive_vaults WHERE account = ${account}`;
  }

  #findOrRefuse(account: string): Vault {
    const vault = this.#find(account);
    if (!vault) throw new CloudError("not_found");
    return vault;
  }

  #open({ id, account }: Session, remember: boolean) {
    const [token, key] = [newSecret(), remember ? newSecret() : null];
    this.#database.run`INSERT INTO drive_vault_sessions (hash, session, account, used)
      VALUES (${hashOfToken(token)}, ${id}, ${account}, ${this.#now()})`;
    if (key) this.#database.run`INSERT INTO drive_vault_keys (hash, account) VALUES (${hashOfToken(key)}, ${account})`;
    return { token, root_id: this.#find(account)!.root, device_key: key };
  }

  #checkKey(account: string, key: string): void {
    const known = this.#database.one`
      SELECT 1 FROM drive_vault_keys WHERE hash = ${hashOfToken(key)} AND account = ${account}`;
    if (!known) throw new CloudError("vault_device_revoked");
  }

  async #checkPassword(account: string, typed: string): Promise<void> {
    const read = () => this.#findOrRefuse(account).password;
    try {
      await this.#passwords.check(`private space of ${account}`, read, typed);
    } catch (error) {
      if (!(error instanceof CloudError) || error.code === "not_found") throw error;
      throw new CloudError(error.code === "login_locked" ? "vault_throttled" : "vault_wrong_password");
    }
  }
}

/** The session that whoever asks has opened, if any. */
function ownSession({ headers }: CloudRequest): string {
  return hashOfToken(String(headers["x-drive-vault"]));
}

function hashNew(password: string): Promise<string> {
  if (password.length < 4 || password.length > 32) throw new CloudError("vault_bad_password");
  return hashSecret(password);
}

function newSecret(): string {
  return randomBytes(32).toString("base64url");
}
