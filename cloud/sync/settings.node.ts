/*
 * Keeps JSON values by account and key, and guards each write with a version. A device sends the
 * version that its change is based on, and the write succeeds only while that is still the stored
 * one. Otherwise the refusal carries the current value and version, from which the device can go
 * on.
 */
import { CloudError } from "../cloud-error.ts";
import type { Subject } from "../subject.node.ts";

interface StoredSetting {
  readonly key: string;
  /** As JSON. */
  readonly value: string;
  readonly version: number;
}

const MAX_VALUE_LENGTH = 1024 * 1024;
const MAX_KEYS = 20;

/** The settings that an account takes along. What they mean is the app's business. */
export const settings: Subject = ({ database }) => {
  database.create(`
    CREATE TABLE IF NOT EXISTS synced_settings (
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, key TEXT NOT NULL,
      value TEXT NOT NULL, version INTEGER NOT NULL,
      PRIMARY KEY (account, key)
    ) STRICT, WITHOUT ROWID;
  `);

  const find = (account: string, key: string) =>
    database.one<StoredSetting>`
      SELECT key, value, version FROM synced_settings WHERE account = ${account} AND key = ${key}`;

  return {
    "GET /api/v1/sync/settings": ({ session, query }) => {
      const keys = (query.get("keys") ?? "").split(",");
      if (keys.length > MAX_KEYS) throw new CloudError("bad_request");
      // Keys that aren't stored are left out, not answered with null.
      const found = keys.flatMap((key) => find(session.account, key) ?? []);
      return { items: found.map(({ value, ...item }) => ({ ...item, value: JSON.parse(value) })) };
    },

    "PUT /api/v1/sync/settings/:key": async (request) => {
      const fields = await request.json();
      const { account } = request.session;
      const key = request.params.key!;
      const value = JSON.stringify(fields.value("value"));
      if (!/^[\w.-]{1,64}$/.test(key) || value === "null" || value.length > MAX_VALUE_LENGTH) {
        throw new CloudError("bad_request");
      }
      // Nothing is awaited from here to the write, so no other request to this process can change
      // the version in between.
      const stored = find(account, key);
      // A key that isn't stored counts as version 0: the first write must say 0 and gets 1, the
      // next must say 1 and gets 2.
      if (fields.integer("base_version") !== (stored?.version ?? 0)) {
        const current = stored && { value: JSON.parse(stored.value), version: stored.version };
        throw new CloudError("version_conflict", current ? { current } : {});
      }
      const version = (stored?.version ?? 0) + 1;
      database.run`INSERT OR REPLACE INTO synced_settings (account, key, value, version)
        VALUES (${account}, ${key}, ${value}, ${version})`;
      return { version };
    },
  };
};
