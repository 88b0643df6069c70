import { createCipheriv, createHmac, randomBytes } from "node:crypto";
import { CloudError } from "../cloud-error.ts";
import { readJsonBody } from "../cloud-request.node.ts";
import { CloudReply, type Subject } from "../subject.node.ts";
import { type ReportKeys, reportKeysOf } from "./report-keys.node.ts";

const MAX_BODY_BYTES = 5 * 1024 * 1024;
const usual = { reportDays: 30, reports: 200_000 };
const DAY_MS = 86_400_000;

/** The app leaves out every event that isn't named here. */
const wantedEvents = [
  "ad_click",
  "ad_impression",
  "video_event",
  "recommend_list_click",
  "recommend_list_view",
  "keyword_click",
  "keyword_search",
  "navigation",
  "app_pageitem_exposure",
  "app_pageitem_click",
  "app_page_view",
  "app_install",
  "sdk_init",
  "app_lifecycle",
  "network_state_change",
  "app_session_summary",
];

type ReportedEvent = Readonly<Record<string, unknown>>;

/** What apps report of their use, and where they learn how to. */
export const reports: Subject = ({ database, now, limits }) => {
  const keys = reportKeysOf(database);
  const limit = limits(usual);
  database.create(`
    CREATE TABLE IF NOT EXISTS reports (
      event_id TEXT PRIMARY KEY, received_at INTEGER NOT NULL, event TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS reports_by_age ON reports (received_at);
  `);
  const forgetOld = () => {
    database.run`DELETE FROM reports WHERE received_at < ${now() - limit.reportDays * DAY_MS}`;
    // Row numbers grow by one.
    database.run`DELETE FROM reports WHERE rowid <= (SELECT MAX(rowid) FROM reports) - ${limit.reports}`;
  };
  forgetOld();
  return {
    "GET /partner/analytics/config": ({ headers }) => {
      const config = {
        domainList: [`https://${headers.host}/reports`],
        eventList: wantedEvents,
        signKey: keys.signKey,
        signVersion: "2.0.0",
      };
      return encrypt(JSON.stringify(config), keys.configKey);
    },
    "GET /reports": () => ({}),
    "POST /reports/api/eventTracking/batchReport.json": async ({ incoming }) => {
      const events = await readJsonBody(incoming, MAX_BODY_BYTES);
      if (!Array.isArray(events)) throw new CloudError("bad_request");
      database.transaction(() => {
        for (const event of events.filter((event) => isValid(event, keys))) {
          // The same one comes again when its answer was lost.
          database.run`INSERT OR IGNORE INTO reports VALUES (${String(event.event_id)}, ${now()}, ${JSON.stringify(event)})`;
        }
        forgetOld();
      });
      // Also when some were refused: apps would send those for ever, and nothing behind them.
      return {};
    },
  };
};

/** As the app reads it: the initialisation vector, the text, and the tag that proves it. */
function encrypt(text: string, key: string) {
  const iv = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", Buffer.from(key, "base64"), iv);
  const bytes = Buffer.concat([iv, cipher.update(text), cipher.final(), cipher.getAuthTag()]);
  return new CloudReply(200, { headers: { "Content-Type": "text/plain" }, body: bytes.toString("base64url") });
}

function isValid(event: unknown, { appId, signKey }: ReportKeys): event is ReportedEvent {
  if (typeof event !== "object" || event === null) return false;
  const { event_id: id, app_id: app, event_sig: signature } = event as ReportedEvent;
  if (typeof id !== "string" || !/^[A-Za-z0-9]{1,32}$/.test(id) || app !== appId) return false;
  // An app that couldn't get its configuration has no key.
  if (signature === undefined) return true;
  const signed = ["event", "event_id", "app_id", "client_ts", "device_fingerprint"];
  const text = signed.map((key) => String((event as ReportedEvent)[key] ?? "")).join("|");
  return signature === createHmac("sha256", signKey).update(text).digest("hex");
}
