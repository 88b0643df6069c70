/*
 * Sets up the objects that share one SQL connection and serves them over the messenger under fixed
 * names. The connection's callback passes each reported subject to the speed dial and the live
 * queries, and the live queries send new results to the "watches" service at the other end.
 * Settings can also be held in memory; those reach the table when the worker stops.
 */
import type { WorkerMain } from "../platform/background-workers.node.ts";
import { remoteService, serveService } from "../platform/remote-service.ts";
import { systemClock } from "../toolkit/clock.ts";
import { BookmarksTable } from "./bookmarks-table.node.ts";
import type {
  BookmarkCalls,
  DatabaseOptions,
  HistoryCalls,
  SettingsCalls,
  SpeedDialCalls,
  WatchCalls,
  WatchListener,
} from "./database-calls.ts";
import { openDatabaseFile } from "./database-file.node.ts";
import { HistoryTable } from "./history-table.node.ts";
import { LiveQueries } from "./live-queries.node.ts";
import { SessionThumbs } from "./session-thumbs.node.ts";
import { SESSION_THUMBS_DIRECTORY, type SessionThumbCalls } from "./session-thumbs.ts";
import { readSetting, writeSetting } from "./settings-table.node.ts";
import { SpeedDial } from "./speed-dial.node.ts";
import { SqlConnection } from "./sql-connection.node.ts";

/** All SQL of the app runs here, one call after another, in the order in which the calls arrive. */
const main: WorkerMain = ({ messenger, options, onStop }) => {
  const { path, temporaryDirectory } = options as DatabaseOptions;
  const database = openDatabaseFile(path, temporaryDirectory);
  const held = new Map<string, string>();
  // The callback uses `sql` and `thumbs`, which are declared further down, so it must not run
  // before this function has got there. Closing comes last, and also happens when a write or
  // `thumbs.end()` throws.
  onStop(async () => {
    try {
      for (const [key, value] of held) writeSetting(sql, key, value);
      await thumbs.end();
    } finally {
      database.close();
    }
  });

  // `speedDial` and `live` can only be created after `sql`, so a call of this callback before then
  // would throw. `live.changed` marks watches as stale and leaves their queries for a later turn
  // of the event loop, so none of them runs inside the write.
  const sql = new SqlConnection(database, (subject) => {
    speedDial.changed(subject);
    live.changed(subject);
  });
  const history = new HistoryTable(sql, systemClock);
  const bookmarks = new BookmarksTable(sql, systemClock);
  const speedDial = new SpeedDial(sql);
  const live = new LiveQueries(
    {
      history: { reads: ["history_entries"], run: (text, limit) => history.search(text, limit) },
      bookmarks: { reads: ["bookmarks"], run: (owner) => bookmarks.list(owner) },
      bookmarkSearch: { reads: ["bookmarks"], run: (owner, text, limit) => bookmarks.search(owner, text, limit) },
      isBookmarked: { reads: ["bookmarks"], run: (url, owner) => bookmarks.isBookmarked(url, owner) },
      speedDial: { reads: SpeedDial.reads, run: () => speedDial.load() },
    },
    remoteService<WatchListener>(messenger, "watches"),
  );

  serveService<SettingsCalls>(messenger, "settings", {
    get: async (key) => held.get(key) ?? readSetting(sql, key),
    set: async (key, value) => {
      writeSetting(sql, key, value);
      // After `hold("a", "1")` and `set("a", "2")`, a value left in `held` would hide "2" from
      // `get` and replace it on stop.
      held.delete(key);
    },
    hold: async (key, value) => void held.set(key, value),
  });
  const thumbs = new SessionThumbs(sql, `${temporaryDirectory}/${SESSION_THUMBS_DIRECTORY}`);
  serveService<SessionThumbCalls>(messenger, "sessionThumbs", thumbs);
  serveService<HistoryCalls>(messenger, "history", history);
  serveService<BookmarkCalls>(messenger, "bookmarks", bookmarks);
  serveService<SpeedDialCalls>(messenger, "speedDial", speedDial);
  serveService<WatchCalls>(messenger, "live", live);
};

export default main;
