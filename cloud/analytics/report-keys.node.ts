import { randomBytes, randomInt } from "node:crypto";
import type { CloudDatabase } from "../cloud-database.node.ts";

/** What makes the reports of this cloud's apps its own. */
export interface ReportKeys {
  readonly appId: string;
  /** 32 bytes as base64: only the app can read its configuration. */
  readonly configKey: string;
  /** Signs events. */
  readonly signKey: string;
}

/** Made at the first start, and the same ever after. */
export function reportKeysOf(database: CloudDatabase): ReportKeys {
  database.create(`CREATE TABLE IF NOT EXISTS report_keys (
    id INTEGER PRIMARY KEY CHECK (id = 1), appId TEXT NOT NULL, configKey TEXT NOT NULL, signKey TEXT NOT NULL
  ) STRICT`);
  const letters = Array.from({ length: 4 }, () => String.fromCharCode(65 + randomInt(26))).join("");
  const appId = `${letters}-${String(randomInt(1000)).padStart(3, "0")}`;
  const [configKey, signKey] = [32, 32].map((length) => randomBytes(length).toString("base64").replace(/=+$/, ""));
  database.run`INSERT OR IGNORE INTO report_keys VALUES (1, ${appId}, ${configKey!}, ${signKey!})`;
  return database.one<ReportKeys>`SELECT appId, configKey, signKey FROM report_keys`!;
}
