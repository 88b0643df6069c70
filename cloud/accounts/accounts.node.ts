import { randomUUID } from "node:crypto";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { Identity } from "./addresses.ts";

export interface Account {
  readonly id: string;
  readonly username: string | null;
  readonly email: string | null;
  readonly phone: string | null;
  readonly displayName: string | null;
  /** The answer of `hashPassword`; null for an account without a password. */
  readonly password: string | null;
  /** Whether it is another one than at the beginning. */
  readonly isPasswordNew: 0 | 1;
}

const HOUR_MS = 60 * 60_000;
const MAX_NEW_FROM_DEVICE = 10;
/** For all devices together: one that creates accounts without end can claim to be another each time. */
const MAX_NEW = 100;

/** The accounts themselves. What else belongs to one refers to its id, and is deleted with it. */
export class Accounts {
  readonly #database: CloudDatabase;
  readonly #now: () => number;

  constructor(database: CloudDatabase, now: () => number) {
    this.#database = database;
    this.#now = now;
    database.create(`
      CREATE TABLE IF NOT EXISTS accounts (
        id TEXT PRIMARY KEY, username TEXT UNIQUE COLLATE NOCASE, email TEXT UNIQUE, phone TEXT UNIQUE,
        display_name TEXT, password TEXT, birthday TEXT, attested_at INTEGER, attested_terms TEXT, attested_birthday TEXT
      ) STRICT;
      CREATE TABLE IF NOT EXISTS new_passwords (account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE) STRICT;
      CREATE TABLE IF NOT EXISTS sign_ups (device TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
    `);
  }

  /** The account of somebody who is signed in. Refuses them when it has just been deleted. */
  byId(id: string): Account {
    const account = this.#database.one<Account>`
      SELECT id, username, email, phone, display_name AS displayName, password,
        EXISTS (SELECT 1 FROM new_passwords WHERE account = accounts.id) AS isPasswordNew
      FROM accounts WHERE id = ${id}`;
    if (!account) throw new CloudError("unauthorized");
    return account;
  }

  find({ kind, value }: Identity): Account | null {
    const found =
      kind === "username"
        ? this.#database.one<{ id: string }>`SELECT id FROM accounts WHERE username = ${value}`
        : kind === "email"
          ? this.#database.one<{ id: string }>`SELECT id FROM accounts WHERE email = ${value}`
          : this.#database.one<{ id: string }>`SELECT id FROM accounts WHERE phone = ${value}`;
    return found && this.byId(found.id);
  }

  /** Refuses a device that creates accounts without end. */
  create(identity: Identity, password: string | null, device: string): Account {
    const now = this.#now();
    const id = `u_${randomUUID().replaceAll("-", "")}`;
    const { kind, value } = identity;
    return this.#database.transaction(() => {
      this.#database.run`DELETE FROM sign_ups WHERE at <= ${now - HOUR_MS} OR at > ${now}`;
      const { own, all } = this.#database.one<{ own: number; all: number }>`
        SELECT count(*) AS "all", count(*) FILTER (WHERE device = ${device}) AS own FROM sign_ups`!;
      if (own >= MAX_NEW_FROM_DEVICE || all >= MAX_NEW) throw new CloudError("signup_too_frequent");
      this.#database.run`INSERT INTO sign_ups (device, at) VALUES (${device}, ${now})`;
      this.#database.run`INSERT INTO accounts (id, username, email, phone, password) VALUES (
        ${id}, ${kind === "username" ? value : null}, ${kind === "email" ? value : null},
        ${kind === "phone" ? value : null}, ${password})`;
      return this.byId(id);
    });
  }

  setPassword(id: string, password: string): void {
    this.#database.transaction(() => {
      this.#database.run`UPDATE accounts SET password = ${password} WHERE id = ${id}`;
      this.#database.run`INSERT OR IGNORE INTO new_passwords (account) VALUES (${id})`;
    });
  }

  setDisplayName(id: string, name: string | null): void {
    this.#database.run`UPDATE accounts SET display_name = ${name} WHERE id = ${id}`;
  }

  setAddress(id: string, kind: "email" | "phone", value: string | null): void {
    if (kind === "email") this.#database.run`UPDATE accounts SET email = ${value} WHERE id = ${id}`;
    else this.#database.run`UPDATE accounts SET phone = ${value} WHERE id = ${id}`;
  }

  delete(id: string): void {
    this.#database.run`DELETE FROM accounts WHERE id = ${id}`;
  }
}

/** How the app sees an account. */
export function profileOf({ id, username, email, phone, displayName, password, isPasswordNew }: Account): object {
  const passwordFacts = { has_password: password !== null, password_changed: isPasswordNew === 1 };
  return { id, username, email, phone, display_name: displayName, ...passwordFacts };
}
