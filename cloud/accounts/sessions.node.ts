import { createHash, randomBytes } from "node:crypto";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { Session } from "../cloud-request.node.ts";

/** The device on which somebody signs in, as the app describes it. */
export interface Device {
  readonly id: string;
  readonly name: string;
  readonly platform: string;
}

export interface SignedInDevice extends Device {
  readonly seenAt: number;
}

const ACCESS_MS = 60 * 60_000;
const REFRESH_MS = 60 * 24 * 60 * 60_000;
/** How exactly it is stored when a device was last seen: each change is a write. */
const SEEN_STEP_MS = 60_000;

/**
 * Who is signed in where. Each session is one account on one device, with pairs of tokens that follow each other.
 *
 * A refresh token stays good until something of a later pair is used: the answer with the new pair may have got lost,
 * and then the app comes back with the old one.
 */
export class Sessions {
  readonly #database: CloudDatabase;
  readonly #now: () => number;

  constructor(database: CloudDatabase, now: () => number) {
    this.#database = database;
    this.#now = now;
    database.create(`
      CREATE TABLE IF NOT EXISTS sessions (
        id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
        device TEXT NOT NULL, device_name TEXT NOT NULL, platform TEXT NOT NULL,
        seen_at INTEGER NOT NULL, last_pair INTEGER NOT NULL DEFAULT 0, used_pair INTEGER NOT NULL DEFAULT 0,
        UNIQUE (account, device)
      ) STRICT;
      CREATE TABLE IF NOT EXISTS tokens (
        hash TEXT PRIMARY KEY, session TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
        kind TEXT NOT NULL, pair INTEGER NOT NULL, expires_at INTEGER NOT NULL
      ) STRICT;
      CREATE INDEX IF NOT EXISTS tokens_of_session ON tokens (session);
    `);
  }

  /** Signs an account in and answers its tokens. What it had on that device before ends. */
  open(account: string, device: Device): Record<string, string> {
    const id = randomBytes(16).toString("hex");
    return this.#database.transaction(() => {
      this.#database.run`DELETE FROM sessions WHERE account = ${account} AND device = ${device.id}`;
      this.#database.run`INSERT INTO sessions (id, account, device, device_name, platform, seen_at)
        VALUES (${id}, ${account}, ${device.id}, ${device.name}, ${device.platform}, ${this.#now()})`;
      return this.#issue(id);
    });
  }

  /** Exchanges a refresh token for a new pair. */
  refresh(refreshToken: string): Record<string, string> & { account: string } {
    const session = this.#use(refreshToken, "refresh");
    if (!session) throw new CloudError("invalid_refresh_token");
    return { ...this.#database.transaction(() => this.#issue(session.id)), account: session.account };
  }

  /** Null when the access token has expired, or its session has ended. */
  find(accessToken: string): Session | null {
    return this.#use(accessToken, "access");
  }

  end({ id }: Session): void {
    this.#database.run`DELETE FROM sessions WHERE id = ${id}`;
  }

  endOthers({ id, account }: Session): void {
    this.#database.run`DELETE FROM sessions WHERE account = ${account} AND id <> ${id}`;
  }

  endAll(account: string): void {
    this.#database.run`DELETE FROM sessions WHERE account = ${account}`;
  }

  endDevice(account: string, device: string): void {
    this.#database.run`DELETE FROM sessions WHERE account = ${account} AND device = ${device}`;
  }

  /** The last seen first. A device stays until somebody signs it out, also when its tokens have run out. */
  devices(account: string): SignedInDevice[] {
    return this.#database.all`SELECT device AS id, device_name AS name, platform, seen_at AS seenAt
      FROM sessions WHERE account = ${account} ORDER BY seen_at DESC`;
  }

  #issue(session: string): Record<string, string> {
    const now = this.#now();
    this.#database.run`DELETE FROM tokens WHERE session = ${session} AND expires_at <= ${now}`;
    this.#database.run`UPDATE sessions SET last_pair = last_pair + 1 WHERE id = ${session}`;
    const create = (kind: string, expiresAt: number) => {
      const token = randomBytes(32).toString("base64url");
      this.#database.run`INSERT INTO tokens (hash, session, kind, pair, expires_at)
        SELECT ${hashOfToken(token)}, id, ${kind}, last_pair, ${expiresAt} FROM sessions WHERE id = ${session}`;
      return { [`${kind}_token`]: token, [`${kind}_expires_at`]: new Date(expiresAt).toISOString() };
    };
    return { ...create("access", now + ACCESS_MS), ...create("refresh", now + REFRESH_MS) };
  }

  #use(token: string, kind: "access" | "refresh"): Session | null {
    const now = this.#now();
    const found = this.#database.one<Session & { pair: number; usedPair: number; seenAt: number }>`
      SELECT sessions.id, account, device, pair, used_pair AS usedPair, seen_at AS seenAt
      FROM tokens JOIN sessions ON sessions.id = session
      WHERE hash = ${hashOfToken(token)} AND kind = ${kind} AND expires_at > ${now}`;
    if (!found) return null;
    const { id, account, device, pair, usedPair, seenAt } = found;
    if (pair > usedPair) {
      this.#database.transaction(() => {
        this.#database.run`UPDATE sessions SET used_pair = ${pair} WHERE id = ${id}`;
        // Access tokens may still be on their way with other requests. They end by themselves.
        this.#database.run`DELETE FROM tokens WHERE session = ${id} AND kind = 'refresh' AND pair < ${pair}`;
      });
    }
    if (Math.abs(now - seenAt) > SEEN_STEP_MS) {
      this.#database.run`UPDATE sessions SET seen_at = ${now} WHERE id = ${id}`;
    }
    return { id, account, device };
  }
}

/** Only hashes of tokens are stored: whoever reads the database can't sign in with them. */
export function hashOfToken(token: string): string {
  return createHash("sha256").update(token).digest("base64url");
}
