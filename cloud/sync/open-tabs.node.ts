import { createHash } from "node:crypto";
import { CloudError } from "../cloud-error.ts";
import { CloudReply, type Subject } from "../subject.node.ts";

/** What each device of an account last said about its open tabs. */
export const openTabs: Subject = ({ database, now }) => {
  database.create(`
    CREATE TABLE IF NOT EXISTS tab_reports (
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, device TEXT NOT NULL,
      version INTEGER NOT NULL, report TEXT NOT NULL, reported_at INTEGER NOT NULL,
      PRIMARY KEY (account, device)
    ) STRICT, WITHOUT ROWID;
  `);

  return {
    "PUT /api/v1/sync/tabs/device": async (request) => {
      const fields = await request.json();
      const { account } = request.session;
      const [device, version] = [fields.text("device_id", 64), fields.integer("version")];
      const report = JSON.stringify({
        device_id: device,
        device_name: fields.text("device_name", 64),
        platform: fields.text("platform", 64),
        version,
        windows: fields.list("windows"),
      });
      const stored = database.run`
        INSERT INTO tab_reports (account, device, version, report, reported_at)
        VALUES (${account}, ${device}, ${version}, ${report}, ${now()})
        ON CONFLICT DO UPDATE SET version = excluded.version, report = excluded.report, reported_at = excluded.reported_at
        WHERE excluded.version > version`;
      if (stored === 0) throw new CloudError("stale_version");
      return { applied: true };
    },

    "GET /api/v1/sync/tabs": ({ session, query, headers }) => {
      const rows = database.all<{ report: string; reported_at: number }>`
        SELECT report, reported_at FROM tab_reports
        WHERE account = ${session.account} AND device <> ${query.get("exclude_device") ?? ""} ORDER BY reported_at DESC`;
      const devices = rows.map(({ report, reported_at }) => ({
        ...JSON.parse(report),
        reported_at: new Date(reported_at).toISOString(),
      }));
      const body = JSON.stringify({ devices });
      const tag = `"${createHash("sha256").update(body).digest("base64url")}"`;
      if (headers["if-none-match"] === tag) return new CloudReply(304, { headers: { ETag: tag } });
      return new CloudReply(200, { headers: { ETag: tag, "Content-Type": "application/json; charset=utf-8" }, body });
    },

    "DELETE /api/v1/sync/tabs/devices/:device": ({ session, params }) => {
      database.run`DELETE FROM tab_reports WHERE account = ${session.account} AND device = ${params.device!}`;
    },
  };
};
