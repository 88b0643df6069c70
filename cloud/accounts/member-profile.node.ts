/*
 * Keeps a member's birthday and age confirmation in the accounts table, and tells what the account
 * is entitled to. Setting a birthday and confirming both go through isAdult and answer with
 * profileOf, which reads the row again after the change. A birthday that doesn't make its owner an
 * adult also withdraws the confirmation.
 */
import { AD_FREE_USERNAME } from "../ads.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { Routes } from "../subject.node.ts";
import type { AccountServices } from "./account-services.node.ts";

interface MemberRow {
  readonly birthday: string | null;
  readonly attested_at: number | null;
  readonly attested_terms: string | null;
  readonly attested_birthday: string | null;
}

/** An older confirmation is worth nothing to the app. */
const ATTESTATION_LIFE_MS = 90 * 24 * 60 * 60_000;
/** Somewhere it is tomorrow already, and people come of age by their own date. */
const EARLIEST_ZONE_MS = 14 * 60 * 60_000;

/** Birthday, the confirmation to be of age, and what the membership includes. */
export function memberRoutes({ cloud, accounts }: AccountServices): Routes {
  const { database, now, entitlements } = cloud;

  const isAdult = (birthday: string | null) => {
    // At noon UTC on 2024-06-30 it is already 2024-07-01 with the 14 hours added, so the limit is
    // 2006-07-01 and someone born that day passes. Dates as YYYY-MM-DD compare correctly as text.
    const today = new Date(now() + EARLIEST_ZONE_MS).toISOString().slice(0, 10);
    const limit = `${Number(today.slice(0, 4)) - 18}${today.slice(4)}`;
    return birthday !== null && birthday <= limit;
  };

  const profileOf = (account: string) => {
    // Throws for an account that is gone, so the row read next is there.
    accounts.byId(account);
    const row = database.one<MemberRow>`
      SELECT birthday, attested_at, attested_terms, attested_birthday FROM accounts WHERE id = ${account}`!;
    const isFresh = row.attested_at !== null && now() - row.attested_at <= ATTESTATION_LIFE_MS;
    return {
      birthday: row.birthday,
      age_attest: isFresh
        ? {
            at: new Date(row.attested_at!).toISOString(),
            terms_version: row.attested_terms,
            birthday: row.attested_birthday,
          }
        : null,
    };
  };

  const withdraw = (account: string) => database.run`UPDATE accounts
    SET attested_at = NULL, attested_terms = NULL, attested_birthday = NULL WHERE id = ${account}`;

  return {
    "GET /api/v1/member/profile": ({ session }) => profileOf(session.account),

    "PUT /api/v1/member/profile": async (request) => {
      const birthday = (await request.json()).optionalText("birthday");
      if (birthday !== null && !isDate(birthday)) throw new CloudError("bad_request");
      const { account } = request.session;
      database.run`UPDATE accounts SET birthday = ${birthday} WHERE id = ${account}`;
      // Clearing the birthday also lands here, since isAdult is false for null.
      if (!isAdult(birthday)) withdraw(account);
      return profileOf(account);
    },

    "POST /api/v1/member/profile/age-attest": async (request) => {
      const terms = (await request.json()).text("terms_version", 64);
      const { account } = request.session;
      const { birthday } = profileOf(account);
      if (!isAdult(birthday)) throw new CloudError("underage");
      // Copies the birthday column within the same statement, so a later change to another adult's
      // birthday leaves on record what was confirmed.
      database.run`UPDATE accounts SET attested_at = ${now()}, attested_terms = ${terms}, attested_birthday = birthday
        WHERE id = ${account}`;
      return profileOf(account);
    },

    "DELETE /api/v1/member/profile/age-attest": ({ session }) => {
      withdraw(session.account);
    },

    "GET /api/v1/benefit/entitlements": ({ session }) => {
      const { account } = session;
      const { noAdsUntil, vipUntil, storageBytes } = entitlements.of(account);
      const isAdFree = accounts.byId(account).username === AD_FREE_USERNAME;
      // The storage entry carries vipUntil because a VIP's extra storage ends then.
      return {
        ...entitlements.tierOf(account),
        effective: [
          entitlementJson("drive.storage_bytes", storageBytes, vipUntil),
          ...(isAdFree || noAdsUntil !== null ? [entitlementJson("no_ads", true, isAdFree ? null : noAdsUntil)] : []),
        ],
      };
    },
  };
}

/** `until` is when the value changes; null is never. */
function entitlementJson(key: string, value: unknown, until: number | null): object {
  // Spreading false adds nothing, so expires_at is left out altogether.
  return { entitlement_key: key, value, ...(until !== null && { expires_at: new Date(until).toISOString() }) };
}

function isDate(text: string): boolean {
  const date = new Date(`${text}T00:00:00Z`);
  // A day that doesn't exist may roll over when parsed: 1990-02-30 can become 1990-03-02, which no
  // longer starts with the text that came in. The NaN test has to come before toISOString, which
  // throws on an invalid date.
  return /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text);
}
