import type { SqlConnection } from "./sql-connection.node.ts";

/** Null for a key that was never written; an empty text is a value like any other. */
export function readSetting(sql: SqlConnection, key: string): string | null {
  const row = sql.first<[string]>("SELECT value FROM settings_entries WHERE key = ?", key);
  return row?.[0] ?? null;
}

export function writeSetting(sql: SqlConnection, key: string, value: string): void {
  sql.write(
    `setting:${key}`,
    "INSERT INTO settings_entries (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
    key,
    value,
  );
}
