import { randomBytes, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";

const derive = promisify<string, Buffer, number, { N: number; maxmem: number }, Buffer>(scrypt);
const COST = { N: 2 ** 15, maxmem: 64 * 1024 * 1024 };
const MAX_WRONG_TRIES = 5;
const LOCK_MS = 15 * 60_000;

/** What is stored of a password. */
export async function hashPassword(password: string): Promise<string> {
  const length = [...password].length;
  if (length < 8 || length > 128) throw new CloudError("weak_password");
  return hashSecret(password);
}

/** The same for a secret with rules of its own. */
export async function hashSecret(password: string): Promise<string> {
  const salt = randomBytes(16);
  return `${salt.toString("base64url")}.${(await derive(password, salt, 32, COST)).toString("base64url")}`;
}

/** Compared with where there is no account: that must take as long as with a real password. */
const nobodysPassword = `${randomBytes(16).toString("base64url")}.${randomBytes(32).toString("base64url")}`;

/** Compares passwords, and stops who guesses them. */
export class PasswordCheck {
  readonly #database: CloudDatabase;
  readonly #now: () => number;

  constructor(database: CloudDatabase, now: () => number) {
    this.#database = database;
    this.#now = now;
    database.create(`CREATE TABLE IF NOT EXISTS wrong_passwords (
      who TEXT PRIMARY KEY, tries INTEGER NOT NULL, last_at INTEGER NOT NULL) STRICT`);
  }

  /**
   * Refuses a wrong password. `who` is the account or, when there is none, whatever was typed: both are locked alike,
   * so nobody learns which it was. `read` answers what is stored of the right one, and null where there is none.
   */
  async check(who: string, read: () => string | null, password: string): Promise<void> {
    const stored = read();
    const now = this.#now();
    this.#database.run`DELETE FROM wrong_passwords WHERE last_at <= ${now - LOCK_MS} OR last_at > ${now}`;
    const known = this.#database.one<{ tries: number; last_at: number }>`
      SELECT tries, last_at FROM wrong_passwords WHERE who = ${who}`;
    if (known && known.tries >= MAX_WRONG_TRIES) {
      throw new CloudError("login_locked", { retryAfterSeconds: Math.ceil((known.last_at + LOCK_MS - now) / 1000) });
    }
    // Counted as wrong until it is known to be right: many at once get no more tries than one after the other.
    this.#database.run`INSERT INTO wrong_passwords (who, tries, last_at) VALUES (${who}, 1, ${now})
      ON CONFLICT DO UPDATE SET tries = tries + 1, last_at = ${now}`;
    const [salt = "", hash = ""] = (stored ?? nobodysPassword).split(".");
    const derived = await derive(password, Buffer.from(salt, "base64url"), 32, COST);
    const isRight = timingSafeEqual(derived, Buffer.from(hash, "base64url"));
    // Whoever has just replaced it has signed out all who know the old one: nobody may come in behind them.
    if (!isRight || read() !== stored) throw new CloudError("invalid_credentials");
    this.forget(who);
  }

  /** Whoever has proved to be themselves in another way may try again. */
  forget(who: string): void {
    this.#database.run`DELETE FROM wrong_passwords WHERE who = ${who}`;
  }
}
