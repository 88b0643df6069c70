import type { CloudDatabase } from "../cloud-database.node.ts";
import type { CloudServices } from "../subject.node.ts";

/** What an account can be given: days without ads, days as VIP, or gigabytes for good. */
export type Benefit = "no_ads" | "vip" | "storage";

export interface Entitled {
  /** Null when there is nothing that could end. */
  readonly noAdsUntil: number | null;
  readonly vipUntil: number | null;
  readonly storageBytes: number;
}

const DAY_MS = 24 * 60 * 60_000;
const GIB = 1024 ** 3;

const storageLimits = {
  /** What every account has. */
  storageBytes: 100 * GIB,
  /** What a VIP has beside it. */
  vipStorageBytes: 50 * GIB,
};

/** What each account may have. All who limit something ask here, each time anew: it can end at any moment. */
export class Entitlements {
  readonly #database: CloudDatabase;
  readonly #now: () => number;
  readonly #limits: typeof storageLimits;

  constructor({ database, now, limits }: Pick<CloudServices, "database" | "now" | "limits">) {
    this.#database = database;
    this.#now = now;
    this.#limits = limits(storageLimits);
    database.create(`
      CREATE TABLE IF NOT EXISTS entitlements (
        account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
        no_ads_until INTEGER NOT NULL DEFAULT 0, vip_until INTEGER NOT NULL DEFAULT 0, storage INTEGER NOT NULL DEFAULT 0
      ) STRICT;
    `);
  }

  of(account: string): Entitled {
    const row = this.#database.one<{ noAds: number; vip: number; storage: number }>`
      SELECT no_ads_until AS noAds, vip_until AS vip, storage FROM entitlements WHERE account = ${account}`;
    const { noAds = 0, vip = 0, storage = 0 } = row ?? {};
    const now = this.#now();
    return {
      noAdsUntil: noAds > now ? noAds : null,
      vipUntil: vip > now ? vip : null,
      storageBytes: this.#limits.storageBytes + storage + (vip > now ? this.#limits.vipStorageBytes : 0),
    };
  }

  /** How the app learns whether an account is a VIP. */
  tierOf(account: string): { tier: string; tier_expires_at?: string } {
    const { vipUntil } = this.of(account);
    return vipUntil === null ? { tier: "free" } : { tier: "vip", tier_expires_at: new Date(vipUntil).toISOString() };
  }

  /** Adds to what the account has, and answers when that ends; null is never. */
  give(account: string, benefit: Benefit, amount: number): number | null {
    const now = this.#now();
    const days = benefit === "storage" ? 0 : amount * DAY_MS;
    this.#database.transaction(() => {
      this.#database.run`INSERT OR IGNORE INTO entitlements (account) VALUES (${account})`;
      // A VIP sees no ads either, so both go on together: days that were there before aren't lost.
      this.#database.run`UPDATE entitlements SET
        no_ads_until = max(no_ads_until, ${now}) + ${days},
        vip_until = max(vip_until, ${now}) + ${benefit === "vip" ? days : 0},
        storage = storage + ${benefit === "storage" ? amount * GIB : 0}
        WHERE account = ${account}`;
    });
    const { noAdsUntil, vipUntil } = this.of(account);
    return benefit === "storage" ? null : benefit === "vip" ? vipUntil : noAdsUntil;
  }
}
