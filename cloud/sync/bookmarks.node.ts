import { CloudError } from "../cloud-error.ts";
import { JsonFields } from "../json-fields.ts";
import type { Subject } from "../subject.node.ts";

interface BookmarkRow {
  readonly id: string;
  readonly version: number;
  readonly deleted: 0 | 1;
  readonly parent_id: string;
  readonly is_folder: 0 | 1;
  readonly title: string;
  readonly url: string;
  readonly sort: number;
  readonly created_at: string;
  readonly updated_at: number;
}

const MAX_PAGE = 1000;
const MAX_BATCH = 500;
const MAX_BOOKMARKS = 10_000;
const ID = /^[A-Za-z0-9_-]{1,64}$/;

/**
 * The bookmarks of each account as a list of changes: every row once, in its latest state, by version.
 *
 * A device ignores what isn't above the version that it has. So versions only rise, even when everything stored here was
 * lost meanwhile: they begin with the time. What is deleted leaves a row behind, since a device may come back after a year.
 */
export const bookmarks: Subject = ({ database, now }) => {
  database.create(`
    CREATE TABLE IF NOT EXISTS bookmarks (
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, id TEXT NOT NULL, version INTEGER NOT NULL,
      deleted INTEGER NOT NULL, parent_id TEXT NOT NULL DEFAULT '', is_folder INTEGER NOT NULL DEFAULT 0,
      title TEXT NOT NULL DEFAULT '', url TEXT NOT NULL DEFAULT '', sort INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL DEFAULT '', updated_at INTEGER NOT NULL,
      PRIMARY KEY (account, id)
    ) STRICT, WITHOUT ROWID;
    CREATE UNIQUE INDEX IF NOT EXISTS bookmark_versions ON bookmarks (account, version);
  `);

  const lastVersionOf = (account: string) =>
    database.one<{ version: number }>`
      SELECT coalesce(max(version), 0) AS version FROM bookmarks WHERE account = ${account}`!.version;

  return {
    "GET /api/v1/sync/bookmarks/changes": ({ session, query }) => {
      const { account } = session;
      const cursor = query.get("cursor") || "0";
      if (!/^\d{1,15}$/.test(cursor) || Number(cursor) > lastVersionOf(account)) throw new CloudError("bad_request");
      const limit = Math.min(Math.max(Math.trunc(Number(query.get("limit"))) || MAX_PAGE, 1), MAX_PAGE);
      const rows = database.all<BookmarkRow>`
        SELECT id, version, deleted, parent_id, is_folder, title, url, sort, created_at, updated_at FROM bookmarks
        WHERE account = ${account} AND version > ${Number(cursor)} ORDER BY version LIMIT ${limit + 1}`;
      const page = rows.slice(0, limit);
      return {
        cursor: String(page.at(-1)?.version ?? cursor),
        has_more: rows.length > limit,
        items: page.map(({ deleted, is_folder, updated_at, ...row }) =>
          deleted
            ? { id: row.id, version: row.version, deleted: true }
            : { ...row, is_folder: is_folder === 1, updated_at: new Date(updated_at).toISOString() },
        ),
      };
    },

    "POST /api/v1/sync/bookmarks/batch": async (request) => {
      const fields = await request.json();
      const { account } = request.session;
      const deletes = fields.has("deletes") ? fields.list("deletes") : null;
      const upserts = deletes ? [] : fields.list("upserts").map((row) => readBookmark(new JsonFields(row)));
      if ((deletes ?? upserts).length > MAX_BATCH) throw new CloudError("bad_request");

      database.transaction(() => {
        const time = now();
        let version = Math.max(time, lastVersionOf(account) + 1);
        for (const id of deletes ?? []) {
          if (typeof id !== "string") throw new CloudError("bad_request");
          // Unknown ones would come again for ever if they were refused.
          version += database.run`
            UPDATE bookmarks SET version = ${version}, deleted = 1, updated_at = ${time}, title = '', url = ''
            WHERE account = ${account} AND id = ${id} AND deleted = 0`;
        }
        for (const { id, parentId, isFolder, title, url, sort, createdAt } of upserts) {
          database.run`DELETE FROM bookmarks WHERE account = ${account} AND id = ${id}`;
          database.run`
            INSERT INTO bookmarks
              (account, id, version, deleted, parent_id, is_folder, title, url, sort, created_at, updated_at)
            VALUES (${account}, ${id}, ${version}, 0, ${parentId}, ${isFolder ? 1 : 0}, ${title}, ${url}, ${sort},
              ${createdAt}, ${time})`;
          version++;
        }
        if (upserts.length === 0) return;
        const { live } = database.one<{ live: number }>`
          SELECT count(*) AS live FROM bookmarks WHERE account = ${account} AND deleted = 0`!;
        if (live > MAX_BOOKMARKS) throw new CloudError("bookmark_limit");
      });
    },
  };
};

function readBookmark(row: JsonFields) {
  const bookmark = {
    id: row.text("id"),
    parentId: row.text("parent_id"),
    isFolder: row.boolean("is_folder"),
    title: row.text("title", 1024),
    url: row.text("url"),
    sort: row.integer("sort"),
    createdAt: row.text("created_at", 40),
  };
  const { id, parentId, isFolder, title, url } = bookmark;
  const isValid =
    ID.test(id) &&
    (parentId === "" || ID.test(parentId)) &&
    parentId !== id &&
    (isFolder || url !== "") &&
    Buffer.byteLength(url) <= 8192 &&
    !`${url}${title}`.includes("\0");
  if (!isValid) throw new CloudError("bad_request");
  return bookmark;
}
