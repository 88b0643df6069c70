/*
 * Runs the statements for settings and history search directly on a database file, in a worker. On
 * start it opens the file from its options and puts one connection on it, which all the calls
 * share. The calls are then answered under the name "statements", which the caller has to use too.
 */
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import type { HistoryRow } from "../src/data/history-entry.ts";
import { HistoryTable } from "../src/data/history-table.node.ts";
import { readSetting, writeSetting } from "../src/data/settings-table.node.ts";
import { SqlConnection } from "../src/data/sql-connection.node.ts";
import type { WorkerMain } from "../src/platform/background-workers.node.ts";
import { serveService } from "../src/platform/remote-service.ts";
import { systemClock } from "../src/toolkit/clock.ts";

/** The same statements as in the app, with nothing around them. */
export interface StatementCalls {
  getSetting(key: string): Promise<string | null>;
  setSetting(key: string, value: string): Promise<void>;
  searchHistory(text: string): Promise<HistoryRow[]>;
  /** For the time that a call alone takes. */
  doNothing(): Promise<void>;
}

const main: WorkerMain = ({ messenger, options, onStop }) => {
  const { path, temporaryDirectory } = options as { path: string; temporaryDirectory: string };
  const database = openDatabaseFile(path, temporaryDirectory);
  onStop(() => database.close());
  const sql = new SqlConnection(database, () => {});
  const history = new HistoryTable(sql, systemClock);
  serveService<StatementCalls>(messenger, "statements", {
    getSetting: async (key) => readSetting(sql, key),
    setSetting: async (key, value) => writeSetting(sql, key, value),
    // The limit of 8 has to stay the one that the bench passes to the app's search, or the two
    // would no longer do the same work.
    searchHistory: async (text) => history.search(text, 8),
    doNothing: async () => {},
  });
};

export default main;
