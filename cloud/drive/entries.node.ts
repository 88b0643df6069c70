import { randomBytes } from "node:crypto";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { DriveLimits } from "./drive-limits.ts";

/** A file or a folder, as it is stored. */
export interface Entry {
  readonly id: string;
  readonly account: string;
  /** The folder that holds it: "" is the drive's top level, and the private space has an id for its own. */
  readonly parent: string;
  readonly folder: 0 | 1;
  readonly name: string;
  readonly size: number;
  readonly type: string;
  /** "" for folders. */
  readonly category: Category | "";
  readonly added: number;
  readonly starred: 0 | 1;
  readonly private: 0 | 1;
  /** The entry with which it went into the trash, perhaps itself; null for all that can be seen. */
  readonly trash: string | null;
  readonly trashed: number | null;
  /** The name of the file with its bytes. Copies share one. */
  readonly content: string | null;
  /** The device that it came from. */
  readonly device: string | null;
}

/** Whoever sends a request. */
export interface Caller {
  readonly account: string;
  readonly device: string;
  /** The session in which their private space is open; null while it is locked. */
  readonly vaultSession: string | null;
}

export interface Folder {
  /** "" for the drive's top level. */
  readonly id: string;
  readonly private: 0 | 1;
}

export type NewFile = Pick<Entry, "account" | "name" | "size" | "type" | "content" | "device">;

export const topLevel: Folder = { id: "", private: 0 };

export const categories = ["image", "video", "audio", "document", "other"] as const;
export type Category = (typeof categories)[number];

function categoryOf(type: string): Category {
  const [, medium] = /^(image|video|audio)\//.exec(type) ?? [];
  if (medium) return medium as Category;
  const isDocument = /^text\/|pdf|document|spreadsheet|presentation|msword|ms-excel|ms-powerpoint/.test(type);
  return isDocument ? "document" : "other";
}

/** The form in which names and searches are compared. */
export function searchable(text: string): string {
  return text.normalize("NFKC").toLowerCase();
}

export function newId(): string {
  return randomBytes(16).toString("base64url");
}

/**
 * The tree of each account's drive.
 *
 * What lies in the trash keeps its place in the tree, marked on every level, so that it comes back as it went. The
 * private space is a tree beside the ordinary one whose top level has an id of its own.
 *
 * The trees are walked with CROSS JOIN: a plain one lets the database begin with all entries of the account.
 */
export class Entries {
  readonly #database: CloudDatabase;
  readonly #limits: DriveLimits;
  readonly #now: () => number;
  readonly #listeners: ((account: string, folder: string) => void)[] = [];

  constructor(database: CloudDatabase, limits: DriveLimits, now: () => number) {
    this.#database = database;
    this.#limits = limits;
    this.#now = now;
    database.create(`
      CREATE TABLE IF NOT EXISTS drive_entries (
        id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
        parent TEXT NOT NULL, folder INTEGER NOT NULL, name TEXT NOT NULL, searchable TEXT NOT NULL,
        size INTEGER NOT NULL, type TEXT NOT NULL, category TEXT NOT NULL, added INTEGER NOT NULL,
        starred INTEGER NOT NULL DEFAULT 0, private INTEGER NOT NULL, trash TEXT, trashed INTEGER, content TEXT, device TEXT
      ) STRICT;
      CREATE UNIQUE INDEX IF NOT EXISTS drive_names ON drive_entries (account, parent, name) WHERE trash IS NULL;
      CREATE INDEX IF NOT EXISTS drive_children ON drive_entries (account, parent);
      CREATE INDEX IF NOT EXISTS drive_newest ON drive_entries (account, added, id);
      CREATE INDEX IF NOT EXISTS drive_trash ON drive_entries (account, trashed) WHERE trashed IS NOT NULL;
      CREATE INDEX IF NOT EXISTS drive_gone_with ON drive_entries (trash) WHERE trash IS NOT NULL;
      CREATE INDEX IF NOT EXISTS drive_contents ON drive_entries (content) WHERE content IS NOT NULL;
      CREATE TABLE IF NOT EXISTS drive_vaults (
        account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, root TEXT NOT NULL, password TEXT NOT NULL
      ) STRICT;
    `);
  }

  /** Calls the listener with each folder whose list has changed. */
  onChange(listener: (account: string, folder: string) => void): void {
    this.#listeners.push(listener);
  }

  /** An entry that can be seen; refuses private ones while their space is locked. */
  find({ account, vaultSession }: Caller, id: string): Entry {
    const entry = this.findAnywhere(account, id);
    if (!entry || entry.trash !== null) throw new CloudError("not_found");
    if (entry.private && vaultSession === null) throw new CloudError("vault_locked");
    return entry;
  }

  /** An entry wherever it is: also in the trash and in the private space. */
  findAnywhere(account: string, id: string): Entry | null {
    return this.#database.one<Entry>`SELECT * FROM drive_entries WHERE id = ${id} AND account = ${account}`;
  }

  /** A folder that can be looked into and filled; null is the drive's top level. */
  folder(caller: Caller, id: string | null): Folder {
    if (id === null || id === "") return topLevel;
    if (id === this.privateRoot(caller.account)) {
      if (caller.vaultSession === null) throw new CloudError("vault_locked");
      return { id, private: 1 };
    }
    const entry = this.find(caller, id);
    if (!entry.folder) throw new CloudError("not_found");
    return entry;
  }

  privateRoot(account: string): string | null {
    return this.#database.one<{ root: string }>`SELECT root FROM drive_vaults WHERE account = ${account}`?.root ?? null;
  }

  /** The folders that hold an entry, from the top level down, itself included. */
  pathOf({ account, id }: Pick<Entry, "account" | "id">): Entry[] {
    return this.#database.all<Entry>`
      WITH RECURSIVE above (id, parent, level) AS (
        SELECT id, parent, 0 FROM drive_entries WHERE id = ${id} AND account = ${account}
        UNION ALL
        SELECT e.id, e.parent, level + 1 FROM above CROSS JOIN drive_entries e ON e.id = above.parent
      )
      SELECT e.* FROM above CROSS JOIN drive_entries e ON e.id = above.id ORDER BY level DESC`;
  }

  createFolder(caller: Caller, name: string, parent: Folder): Entry {
    const { account } = caller;
    return this.#change(account, [parent.id], () => {
      this.#ensureFree(account, parent.id, name);
      if (this.#depthOf(account, parent.id) >= this.#limits.depth) throw new CloudError("too_deep");
      return this.#insert({ account, name, size: 0, type: "inode/directory", content: null, device: null }, parent, 1);
    });
  }

  /** Puts a file where nobody has chosen its name: when it is taken, the file gets a similar one. */
  addFile(file: NewFile, parent: Folder): Entry {
    return this.#change(file.account, [parent.id], () =>
      this.#insert({ ...file, name: this.#freeName(file.account, parent.id, file.name) }, parent, 0),
    );
  }

  rename(entry: Entry, name: string): Entry {
    if (name === entry.name) return entry;
    return this.#change(entry.account, [entry.parent], () => {
      this.#ensureFree(entry.account, entry.parent, name);
      this.#database
        .run`UPDATE drive_entries SET name = ${name}, searchable = ${searchable(name)} WHERE id = ${entry.id}`;
      return { ...entry, name };
    });
  }

  star(entry: Entry, starred: boolean): Entry {
    const value = starred ? 1 : 0;
    this.#database.run`UPDATE drive_entries SET starred = ${value} WHERE id = ${entry.id}`;
    return { ...entry, starred: value };
  }

  move(entry: Entry, target: Folder): Entry {
    const { account, id } = entry;
    if (entry.parent === target.id) return entry;
    return this.#change(account, [entry.parent, target.id], () => {
      if (this.pathOf({ account, id: target.id }).some((folder) => folder.id === id)) {
        throw new CloudError("move_into_self");
      }
      this.#ensureFree(account, target.id, entry.name);
      if (entry.folder && this.#depthOf(account, target.id) + this.#heightOf(entry) > this.#limits.depth) {
        throw new CloudError("too_deep");
      }
      if (entry.private !== target.private) this.#crossBorder(entry, target.private);
      this.#database.run`UPDATE drive_entries SET parent = ${target.id} WHERE id = ${id}`;
      return { ...entry, parent: target.id, private: target.private };
    });
  }

  trash(entry: Entry): void {
    const { account, id } = entry;
    this.#change(account, [entry.parent], () => {
      this.#database.run`
        WITH RECURSIVE below (id) AS (
          VALUES (${id})
          UNION ALL
          SELECT e.id FROM below CROSS JOIN drive_entries e
            ON e.account = ${account} AND e.parent = below.id AND e.trash IS NULL
        )
        UPDATE drive_entries SET trash = ${id} WHERE id IN (SELECT id FROM below)`;
      this.#database.run`UPDATE drive_entries SET trashed = ${this.#now()} WHERE id = ${id}`;
    });
  }

  /** Brings an entry of the trash back to its folder, or to the top level when that is gone. */
  restore(entry: Entry): Entry {
    const { account, id } = entry;
    const parent = this.#oldFolderOf(entry);
    return this.#change(account, [parent], () => {
      const name = this.#freeName(account, parent, entry.name);
      this.#database.run`
        UPDATE drive_entries SET parent = ${parent}, name = ${name}, searchable = ${searchable(name)}, trashed = NULL
        WHERE id = ${id}`;
      this.#database.run`UPDATE drive_entries SET trash = NULL WHERE account = ${account} AND trash = ${id}`;
      return { ...entry, parent, name, trash: null, trashed: null };
    });
  }

  /** Deletes an entry of the trash for good, with all that went there with it. Answers the contents. */
  purge({ account, id }: Pick<Entry, "account" | "id">): string[] {
    const gone = this.#database.all<{ content: string | null }>`
      DELETE FROM drive_entries WHERE account = ${account} AND trash = ${id} RETURNING content`;
    return gone.flatMap(({ content }) => content ?? []);
  }

  /** Everything that takes up room: the trash and the private space as well. */
  usedBytes(account: string): number {
    return this.#database.one<{ bytes: number }>`
      SELECT coalesce(sum(size), 0) AS bytes FROM drive_entries WHERE account = ${account}`!.bytes;
  }

  ensureRoomForOne(account: string): void {
    const { count } = this.#database.one<{ count: number }>`
      SELECT count(*) AS count FROM drive_entries WHERE account = ${account}`!;
    if (count >= this.#limits.entries) throw new CloudError("too_many_items");
  }

  #insert(fields: NewFile, parent: Folder, folder: 0 | 1): Entry {
    const { account, name, size, type, content, device } = fields;
    this.ensureRoomForOne(account);
    const entry: Entry = {
      ...fields,
      id: newId(),
      parent: parent.id,
      private: parent.private,
      folder,
      added: this.#now(),
      category: folder ? "" : categoryOf(type),
      starred: 0,
      trash: null,
      trashed: null,
    };
    this.#database.run`
      INSERT INTO drive_entries
        (id, account, parent, folder, name, searchable, size, type, category, added, private, content, device)
      VALUES (${entry.id}, ${account}, ${parent.id}, ${folder}, ${name}, ${searchable(name)}, ${size}, ${type},
        ${entry.category}, ${entry.added}, ${parent.private}, ${content}, ${device})`;
    return entry;
  }

  /** Marks an entry and all below it as private, or as private no more. */
  #crossBorder(entry: Entry, isPrivate: 0 | 1): void {
    const { account, id } = entry;
    const { largest } = this.#database.one<{ largest: number }>`
      WITH RECURSIVE below (id, size) AS (
        VALUES (${id}, ${entry.size})
        UNION ALL
        SELECT e.id, e.size FROM below CROSS JOIN drive_entries e
          ON e.account = ${account} AND e.parent = below.id AND e.trash IS NULL
      )
      SELECT max(size) AS largest FROM below`!;
    if (largest > this.#limits.privateMoveBytes) throw new CloudError("vault_file_too_large");
    // What was deleted from it hides with it, too, but never comes out with it.
    this.#database.run`
      WITH RECURSIVE below (id) AS (
        VALUES (${id})
        UNION ALL
        SELECT e.id FROM below CROSS JOIN drive_entries e
          ON e.account = ${account} AND e.parent = below.id AND (e.trash IS NULL OR ${isPrivate} = 1)
      )
      UPDATE drive_entries SET private = ${isPrivate} WHERE id IN (SELECT id FROM below)`;
  }

  #oldFolderOf({ account, parent, private: isPrivate, folder, id }: Entry): string {
    const root = isPrivate ? this.privateRoot(account)! : "";
    const old = parent === root ? null : this.findAnywhere(account, parent);
    if (!old || old.trash !== null || old.private !== isPrivate) return root;
    // The old folder may lie deeper by now.
    const levels = folder ? this.#heightOf({ account, id }) : 0;
    return this.#depthOf(account, old.id) + levels > this.#limits.depth ? root : old.id;
  }

  /** How deep a folder lies: 0 for the top level itself, 1 for a folder in it. */
  #depthOf(account: string, id: string): number {
    return this.pathOf({ account, id }).length;
  }

  /** How many levels of folders a folder has, itself included. */
  #heightOf({ account, id }: Pick<Entry, "account" | "id">): number {
    return this.#database.one<{ height: number }>`
      WITH RECURSIVE below (id, level) AS (
        VALUES (${id}, 1)
        UNION ALL
        SELECT e.id, level + 1 FROM below CROSS JOIN drive_entries e
          ON e.account = ${account} AND e.parent = below.id AND e.folder = 1
      )
      SELECT max(level) AS height FROM below`!.height;
  }

  #isTaken(account: string, parent: string, name: string): boolean {
    return (
      this.#database.one`SELECT 1 FROM drive_entries
        WHERE account = ${account} AND parent = ${parent} AND name = ${name} AND trash IS NULL` !== null
    );
  }

  #ensureFree(account: string, parent: string, name: string): void {
    if (this.#isTaken(account, parent, name)) throw new CloudError("name_conflict");
  }

  /** "film (2).mp4" when there is a "film.mp4". */
  #freeName(account: string, parent: string, name: string): string {
    if (!this.#isTaken(account, parent, name)) return name;
    const [, stem = "", ending = ""] = /^(.+?)(\.[^.]{1,16})?$/su.exec(name)!;
    const numbered = (number: number) => {
      const addition = ` (${number})${ending}`;
      return [...stem].slice(0, MAX_NAME - addition.length).join("") + addition;
    };
    // Thousands may have the same name: first far enough, then back to where the free ones begin.
    let taken = 1;
    let free = 2;
    while (this.#isTaken(account, parent, numbered(free))) [taken, free] = [free, free * 2];
    while (free - taken > 1) {
      const middle = Math.floor((taken + free) / 2);
      if (this.#isTaken(account, parent, numbered(middle))) taken = middle;
      else free = middle;
    }
    return numbered(free);
  }

  /** All of a change or nothing; then tells which folders look different now. Refusals come before the first write. */
  #change<T>(account: string, folders: readonly string[], change: () => T): T {
    const result = this.#database.transaction(change);
    for (const folder of folders) for (const listener of this.#listeners) listener(account, folder);
    return result;
  }
}

const MAX_NAME = 255;

/** A name that somebody has chosen, or a refusal. */
export function checkName(text: string): string {
  const name = text.toWellFormed().trim();
  const isValid = name !== "" && [...name].length <= MAX_NAME && !/[/\p{Cc}]/u.test(name);
  if (!isValid) throw new CloudError("bad_request");
  return name;
}

/** The nearest name that is possible, for what can't be refused because of it. */
export function possibleName(text: string): string {
  const name = [
    ...text
      .toWellFormed()
      .replace(/[/\p{Cc}]+/gu, "_")
      .trim(),
  ];
  if (name.length <= MAX_NAME) return name.join("") || "file";
  const ending = /\.[^.]{1,16}$/u.exec(name.join(""))?.[0] ?? "";
  return (
    name
      .slice(0, MAX_NAME - [...ending].length)
      .join("")
      .trim() + ending
  );
}
