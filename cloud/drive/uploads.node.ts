import { constants } from "node:fs";
import { open, statfs } from "node:fs/promises";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { mimeTypeForFileName } from "../../src/formats/mime-types.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { DriveServices } from "./drive-services.node.ts";
import { type Entry, type Folder, newId, possibleName, topLevel } from "./entries.node.ts";

interface Upload {
  /** Also the name of the file with its bytes. */
  readonly id: string;
  readonly account: string;
  readonly device: string;
  readonly name: string;
  readonly size: number;
  readonly type: string;
  readonly parent: string;
  /** As its folder is, or was when that had to go. */
  readonly private: 0 | 1;
  readonly part_size: number;
  /** When it was last heard of. */
  readonly touched: number;
  /** The entry that it has become. */
  readonly entry: string | null;
}

/**
 * Files on their way into the drive.
 *
 * Their bytes are written to their place in the final file at once, so completing one takes no time however large it
 * is. An app may never come back to its uploads: those that nobody asks about end by themselves.
 */
export class Uploads {
  readonly #drive: DriveServices;
  /** The parts that are being written. */
  readonly #writing = new Map<string, AbortController>();

  constructor(drive: DriveServices) {
    this.#drive = drive;
    drive.database.create(`
      CREATE TABLE IF NOT EXISTS drive_uploads (
        id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, device TEXT NOT NULL,
        name TEXT NOT NULL, size INTEGER NOT NULL, type TEXT NOT NULL, parent TEXT NOT NULL, private INTEGER NOT NULL,
        part_size INTEGER NOT NULL, touched INTEGER NOT NULL, entry TEXT
      ) STRICT;
      CREATE INDEX IF NOT EXISTS drive_uploads_of ON drive_uploads (account);
      CREATE TABLE IF NOT EXISTS drive_parts (
        upload TEXT NOT NULL REFERENCES drive_uploads ON DELETE CASCADE, number INTEGER NOT NULL,
        PRIMARY KEY (upload, number)
      ) STRICT, WITHOUT ROWID;
      CREATE TRIGGER IF NOT EXISTS drive_private_uploads AFTER UPDATE OF private ON drive_entries BEGIN
        UPDATE drive_uploads SET private = NEW.private WHERE account = NEW.account AND parent = NEW.id;
      END;
    `);
  }

  routes(): Routes {
    const { limits } = this.#drive;
    return {
      "POST /api/v1/drive/uploads": async (request) => {
        const upload = await this.#announce(request, Number.POSITIVE_INFINITY);
        return { upload_id: upload.id, ...this.#targetOf(upload, 1) };
      },
      "POST /api/v1/drive/uploads/multipart": async (request) => {
        const upload = await this.#announce(request, limits.partBytes);
        return { upload_id: upload.id, part_count: partCountOf(upload) };
      },
      "GET /api/v1/drive/uploads/:id/parts": (request) => {
        const upload = this.#unfinished(request);
        const parts = this.#partsOf(upload).map((number) => ({ number, size: placeOf(upload, number).length }));
        return { parts };
      },
      "POST /api/v1/drive/uploads/:id/parts/:number/url": (request) => {
        const upload = this.#unfinished(request);
        const number = partNumber(request, upload);
        return { ...this.#targetOf(upload, number), ...placeOf(upload, number) };
      },
      "POST /api/v1/drive/uploads/:id/complete": async (request) => {
        const { id, type, entry } = this.#find(request);
        if (entry === null) await this.#drive.contents.noteWhenTaken(id, type);
        return this.#complete(request);
      },
      "DELETE /api/v1/drive/uploads/:id": async (request) => {
        const { id, entry } = this.#find(request);
        if (entry === null) await this.#end([id]);
      },
      "PUT /media/drive/uploads/:id/:number": (request) => this.#receive(request),
    };
  }

  /** The announced bytes of an account's unfinished uploads. */
  reservedBytes(account: string): number {
    return this.#drive.database.one<{ bytes: number }>`
      SELECT coalesce(sum(size), 0) AS bytes FROM drive_uploads WHERE account = ${account} AND entry IS NULL`!.bytes;
  }

  async endExpired(): Promise<void> {
    const { database, limits, now } = this.#drive;
    // Complete uploads are kept longer: an app that was closed before the answer came may still ask about them.
    const expired = database.all<{ id: string }>`
      SELECT id FROM drive_uploads WHERE touched <= ${now() - limits.uploadLifeMs}
        AND (entry IS NULL OR touched <= ${now() - limits.completeUploadLifeMs})`;
    await this.#end(expired.map(({ id }) => id));
  }

  async #end(ids: readonly string[]): Promise<void> {
    for (const id of ids) this.#drive.database.run`DELETE FROM drive_uploads WHERE id = ${id}`;
    await this.#drive.contents.release(ids);
  }

  async #announce(request: CloudRequest, partBytes: number): Promise<Upload> {
    const { database, limits, now, entries, contents } = this.#drive;
    const fields = await request.json();
    const size = fields.integer("size");
    const { bavail, bsize } = await statfs(contents.folder);
    const caller = this.#drive.callerOf(request);
    const parent = entries.folder(caller, fields.optionalText("parent_id"));
    if (size < 0) throw new CloudError("bad_request");
    if (size > limits.fileBytes) throw new CloudError("file_too_large");
    entries.ensureRoomForOne(caller.account);
    // The account may have more room than this machine's disk.
    if (size > bavail * bsize) throw new CloudError("quota_exceeded");
    this.#drive.ensureRoom(caller.account, size);
    const { running } = database.one<{ running: number }>`
      SELECT count(*) AS running FROM drive_uploads WHERE account = ${caller.account} AND entry IS NULL`!;
    if (running >= limits.uploads) throw new CloudError("too_many_uploads");
    const name = possibleName(fields.text("name", 4096));
    const upload: Upload = {
      id: newId(),
      account: caller.account,
      device: caller.device,
      name,
      size,
      type: typeOf(name, fields.optionalText("content_type")),
      entry: null,
      touched: now(),
      parent: parent.id,
      private: parent.private,
      part_size: Math.max(Math.min(partBytes, size), 1),
    };
    database.run`
      INSERT INTO drive_uploads (id, account, device, name, size, type, parent, private, part_size, touched)
      VALUES (${upload.id}, ${upload.account}, ${upload.device}, ${name}, ${size}, ${upload.type}, ${parent.id},
        ${parent.private}, ${upload.part_size}, ${upload.touched})`;
    return upload;
  }

  /** These calls need no private space: it may have been locked since the file was announced. */
  #find(request: CloudRequest): Upload {
    const { database, now } = this.#drive;
    const { account } = this.#drive.callerOf(request);
    const upload = database.one<Upload>`
      SELECT * FROM drive_uploads WHERE id = ${request.params.id!} AND account = ${account}`;
    if (!upload) throw new CloudError("not_found");
    this.#ensureAlive(upload);
    database.run`UPDATE drive_uploads SET touched = ${now()} WHERE id = ${upload.id}`;
    return upload;
  }

  #ensureAlive({ touched, entry }: Upload): void {
    if (entry === null && touched <= this.#drive.now() - this.#drive.limits.uploadLifeMs)
      throw new CloudError("upload_expired");
  }

  #unfinished(request: CloudRequest): Upload {
    const upload = this.#find(request);
    if (upload.entry !== null) throw new CloudError("not_found");
    return upload;
  }

  #partsOf({ id }: Upload): number[] {
    const rows = this.#drive.database.all<{ number: number }>`
      SELECT number FROM drive_parts WHERE upload = ${id} ORDER BY number`;
    return rows.map(({ number }) => number);
  }

  #targetOf({ id }: Upload, number: number) {
    return { method: "PUT", url: this.#drive.contents.sign(`/media/drive/uploads/${id}/${number}`), headers: {} };
  }

  #complete(request: CloudRequest): object {
    const { database, entries, now } = this.#drive;
    const upload = this.#find(request);
    const known = upload.entry === null ? null : entries.findAnywhere(upload.account, upload.entry);
    // The first answer may have been lost.
    if (known) return this.#drive.fileFor(request, known);
    if (upload.entry !== null) throw new CloudError("not_found");
    // A file without bytes needs no part.
    if (upload.size > 0 && this.#partsOf(upload).length < partCountOf(upload))
      throw new CloudError("upload_incomplete");
    const { id, account, device, name, size, type } = upload;
    const entry = database.transaction(() => {
      const file = entries.addFile({ account, device, name, size, type, content: id }, this.#folderOf(upload));
      database.run`UPDATE drive_uploads SET entry = ${file.id}, touched = ${now()} WHERE id = ${id}`;
      return file;
    });
    return this.#drive.fileFor(request, entry);
  }

  /** The folder may have gone since the file was announced: nothing that was sent gets lost because of that. */
  #folderOf({ account, parent, private: isPrivate }: Upload): Folder {
    const root = isPrivate ? { id: this.#drive.entries.privateRoot(account)!, private: isPrivate } : topLevel;
    const folder: Entry | null = parent === root.id ? null : this.#drive.entries.findAnywhere(account, parent);
    return folder?.trash === null ? folder : root;
  }

  async #receive(request: CloudRequest): Promise<void> {
    const { database, contents, now } = this.#drive;
    contents.checkAddress(request);
    const find = () => database.one<Upload>`SELECT * FROM drive_uploads WHERE id = ${request.params.id!}`;
    const upload = find();
    // What is complete never changes again.
    if (!upload || upload.entry !== null) throw new CloudError("not_found");
    this.#ensureAlive(upload);
    const number = partNumber(request, upload);
    const { offset, length } = placeOf(upload, number);
    if (Number(request.headers["content-length"]) !== length) throw new CloudError("size_mismatch");
    database.run`DELETE FROM drive_parts WHERE upload = ${upload.id} AND number = ${number}`;
    await this.#write(`${upload.id}/${number}`, contents.file(upload.id), request.incoming, offset);
    if (find()?.entry !== null) return contents.release([upload.id]);
    database.run`INSERT OR IGNORE INTO drive_parts (upload, number) VALUES (${upload.id}, ${number})`;
    database.run`UPDATE drive_uploads SET touched = ${now()} WHERE id = ${upload.id}`;
  }

  /** Who sends a part again has given up the last try, which may hang for long. */
  async #write(key: string, path: string, bytes: Readable, start: number): Promise<void> {
    this.#writing.get(key)?.abort();
    const abort = new AbortController();
    this.#writing.set(key, abort);
    try {
      const file = await open(path, constants.O_WRONLY | constants.O_CREAT, 0o600);
      const output = file.createWriteStream({ start, flush: true, highWaterMark: 1024 * 1024 });
      await pipeline(bytes, output, { signal: abort.signal });
    } finally {
      if (this.#writing.get(key) === abort) this.#writing.delete(key);
    }
  }
}

/** A type goes into the head of answers, so it must look like one. */
function typeOf(name: string, told: string | null): string {
  if (told !== null && /^[\w!#$&^.+-]{1,100}\/[\w!#$&^.+-]{1,100}$/.test(told)) return told;
  return mimeTypeForFileName(name) ?? "application/octet-stream";
}

function partCountOf({ size, part_size }: Upload): number {
  return Math.max(Math.ceil(size / part_size), 1);
}

function partNumber({ params }: CloudRequest, upload: Upload): number {
  const number = /^\d{1,6}$/.test(params.number!) ? Number(params.number) : 0;
  if (number < 1 || number > partCountOf(upload)) throw new CloudError("not_found");
  return number;
}

/** Where the bytes of a part belong. */
function placeOf({ size, part_size }: Upload, number: number): { offset: number; length: number } {
  const offset = (number - 1) * part_size;
  return { offset, length: Math.min(part_size, size - offset) };
}
