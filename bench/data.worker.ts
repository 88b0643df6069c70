import { openDatabaseFile } from "../src/data/database-file.node.ts";
import { HistoryTable } from "../src/data/history-table.node.ts";
import { readSetting } from "../src/data/settings-table.node.ts";
import { SqlConnection } from "../src/data/sql-connection.node.ts";
import type { WorkerMain } from "../src/platform/background-workers.node.ts";
import { serveService } from "../src/platform/remote-service.ts";
import { systemClock } from "../src/toolkit/clock.ts";

/** Runs the statements alone and answers how many milliseconds they took. */
export interface StatementCalls {
  getSetting(key: string): Promise<number>;
  searchHistory(text: string): Promise<number>;
}

const main: WorkerMain = ({ messenger, options, onStop }) => {
  const { path, temporaryDirectory } = options as { path: string; temporaryDirectory: string };
  const database = openDatabaseFile(path, temporaryDirectory);
  onStop(() => database.close());
  const sql = new SqlConnection(database, () => {});
  const history = new HistoryTable(sql, systemClock);
  const timed = async (read: () => unknown) => {
    const start = performance.now();
    read();
    return performance.now() - start;
  };
  serveService<StatementCalls>(messenger, "statements", {
    getSetting: (key) => timed(() => readSetting(sql, key)),
    searchHistory: (text) => timed(() => history.search(text, 8)),
  });
};

export default main;
