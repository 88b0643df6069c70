import { open } from "node:fs/promises";
import { endingForMimeType, mimeTypeForFileName } from "../../src/formats/mime-types.ts";
import { parseUri, resolveUri } from "../../src/formats/uri.ts";
import { lastPathSegment, parseOrigin } from "../../src/formats/web-addresses.ts";
import { NodeHttpClient } from "../../src/platform/http.node.ts";
import { headerOf } from "../../src/platform/http.ts";
import type { NodeHttpResponse } from "../../src/platform/http-exchange.node.ts";
import { headersForRest, isRestOfOther, readRestAnswer, validatorOf } from "../../src/platform/http-ranges.ts";
import { hasCode } from "../../src/platform/platform-call-error.ts";
import { systemClock } from "../../src/toolkit/clock.ts";
import { reportError } from "../../src/toolkit/error-reporter.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { CloudServices, Routes } from "../subject.node.ts";
import type { DriveServices } from "./drive-services.node.ts";
import { newId, possibleName, topLevel } from "./entries.node.ts";

interface Download {
  /** Also the name of the file with its bytes. */
  readonly id: string;
  readonly account: string;
  readonly url: string;
  readonly title: string | null;
  readonly state: "queued" | "running" | "done" | "failed" | "cancelled";
  readonly error: string | null;
  readonly received: number;
  readonly total: number | null;
  readonly entry: string | null;
  readonly created: number;
  /** How often it was interrupted. */
  readonly tries: number;
  /** Tells whether the server still has the file that the received bytes belong to. */
  readonly validator: string | null;
}

const RUNNING = 3;
const REDIRECTS = 10;
const HEAD_LIMIT_MS = 30_000;
const SILENCE_LIMIT_MS = 60_000;
/** Each time that so many bytes have come, the download's progress is stored for the app. */
const REPORT_BYTES = 1024 * 1024;

/** Why a download can't be had, in the words that the app has texts for. */
class Refused extends Error {
  readonly code: "needs_login" | "too_large" | "quota" | "unreachable" | "blocked" | "unsupported";

  constructor(code: Refused["code"]) {
    super(code);
    this.code = code;
  }
}

/** Gets files from the web into drives while nobody waits for them. */
export class CloudDownloads {
  readonly #drive: DriveServices;
  readonly #http: NodeHttpClient;
  /** The one server of this cloud that web pages may know. */
  readonly #ownMedia: string;
  readonly #running = new Map<string, AbortController>();
  #isOver = false;

  constructor(drive: DriveServices, { place, mediaAddress, onEnd }: CloudServices) {
    this.#drive = drive;
    this.#http = new NodeHttpClient({ cloud: place });
    this.#ownMedia = parseUri(mediaAddress("/"))!.host;
    drive.database.create(`
      CREATE TABLE IF NOT EXISTS drive_downloads (
        id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, url TEXT NOT NULL, title TEXT,
        state TEXT NOT NULL, error TEXT, received INTEGER NOT NULL DEFAULT 0, total INTEGER, entry TEXT,
        created INTEGER NOT NULL, tries INTEGER NOT NULL DEFAULT 0, validator TEXT
      ) STRICT;
      UPDATE drive_downloads SET state = 'queued' WHERE state = 'running';
      CREATE TRIGGER IF NOT EXISTS drive_private_downloads AFTER UPDATE OF private ON drive_entries
        WHEN NEW.private = 1 BEGIN
        DELETE FROM drive_downloads WHERE account = NEW.account AND entry = NEW.id;
      END;
      DELETE FROM drive_downloads WHERE entry IN (SELECT id FROM drive_entries WHERE private = 1);
    `);
    onEnd(async () => {
      this.#isOver = true;
      for (const abort of this.#running.values()) abort.abort();
      await this.#http.close();
    });
  }

  routes(): Routes {
    const { database, limits, now } = this.#drive;
    return {
      "GET /api/v1/drive/offline": (request) => {
        const rows = database.all<Download>`
          SELECT * FROM drive_downloads WHERE account = ${this.#drive.callerOf(request).account}
          ORDER BY created DESC, rowid DESC`;
        return { items: rows.map(downloadJson) };
      },
      "POST /api/v1/drive/offline": async (request) => {
        const fields = await request.json();
        const { account } = this.#drive.callerOf(request);
        const url = fields.text("url", 8192);
        const title = fields.optionalText("title", 1000);
        if (parseOrigin(url) === null || /\.(m3u8|mpd)$/i.test(parseUri(url)!.path)) {
          throw new CloudError("offline_unsupported");
        }
        const { count } = database.one<{ count: number }>`
          SELECT count(*) AS count FROM drive_downloads
          WHERE account = ${account} AND state IN ('queued', 'running')`!;
        if (count >= limits.cloudDownloads) throw new CloudError("offline_too_many");
        this.#drive.ensureRoom(account, 1);
        const id = newId();
        database.run`INSERT INTO drive_downloads (id, account, url, title, state, created)
          VALUES (${id}, ${account}, ${url}, ${title}, 'queued', ${now()})`;
        return this.#answer(id);
      },
      "POST /api/v1/drive/offline/:id/retry": (request) => {
        const { id, state } = this.#find(request);
        if (state === "failed" || state === "cancelled") {
          database.run`UPDATE drive_downloads SET state = 'queued', error = NULL, tries = 0 WHERE id = ${id}`;
        }
        return this.#answer(id);
      },
      "POST /api/v1/drive/offline/:id/cancel": (request) => {
        const { id } = this.#find(request);
        database.run`
          UPDATE drive_downloads SET state = 'cancelled', error = NULL, received = 0, total = NULL, validator = NULL
          WHERE id = ${id} AND state IN ('queued', 'running')`;
        this.#running.get(id)?.abort();
        return this.#answer(id);
      },
    };
  }

  endExpired(): void {
    const { database, limits, now } = this.#drive;
    database.run`DELETE FROM drive_downloads
      WHERE state NOT IN ('queued', 'running') AND created <= ${now() - limits.cloudDownloadLifeMs}`;
  }

  /** Starts waiting downloads until `RUNNING` of them run. */
  pump(): void {
    while (!this.#isOver && this.#running.size < RUNNING) {
      const waiting = this.#drive.database.all<Download>`
        SELECT * FROM drive_downloads WHERE state = 'queued' ORDER BY tries, created LIMIT ${RUNNING * 2}`;
      const next = waiting.find(({ id }) => !this.#running.has(id));
      if (!next) return;
      void this.#run(next);
    }
  }

  async #run(download: Download): Promise<void> {
    const { database, contents, limits } = this.#drive;
    const { id, tries } = download;
    const abort = new AbortController();
    this.#running.set(id, abort);
    database.run`UPDATE drive_downloads SET state = 'running', error = NULL WHERE id = ${id}`;
    const end = (state: Download["state"], error: string | null) =>
      database.run`UPDATE drive_downloads SET state = ${state}, error = ${error}, tries = tries + 1
        WHERE id = ${id} AND state = 'running'`;
    try {
      await this.#fetch(download, abort.signal);
    } catch (error) {
      if (this.#isOver) return;
      if (error instanceof Refused) end("failed", error.code);
      else if (error instanceof CloudError) end("failed", "quota");
      else if (tries + 1 >= limits.cloudDownloadTries) end("failed", "unreachable");
      else {
        end("queued", "unreachable");
        // Tried again after a pause, in which it keeps its place among the running ones.
        await new Promise<void>((resolve) => systemClock.after(limits.cloudDownloadRetryMs, resolve));
      }
    } finally {
      this.#running.delete(id);
    }
    if (this.#isOver) return;
    contents.releaseSoon([id]);
    this.pump();
  }

  async #fetch(download: Download, signal: AbortSignal): Promise<void> {
    const { id, account, title, validator } = download;
    const { database, contents, entries } = this.#drive;
    await using file = await open(contents.file(id), "a+", 0o600);
    const have = validator === null ? 0 : (await file.stat()).size;
    const { response, url } = await this.#request(download.url, have, validator, signal);
    try {
      const answer = readRestAnswer(response, have);
      const rest = isRestOfOther(answer, response.headers, download) ? "misfit" : answer;
      if (rest === null || rest === "misfit" || rest === "complete") {
        database.run`UPDATE drive_downloads SET validator = NULL WHERE id = ${id}`;
        if (rest !== null) throw new Error("the file isn't the same any more");
        throw new Refused([401, 403].includes(response.status) ? "needs_login" : "unreachable");
      }
      const type = (headerOf(response.headers, "content-type") ?? "").replace(/;.*/, "").trim().toLowerCase();
      const isPacked = !/^(identity)?$/.test(headerOf(response.headers, "content-encoding") ?? "");
      if (isPacked || /html|mpegurl|dash\+xml/.test(type)) throw new Refused("unsupported");
      this.#checkSize(account, rest.total ?? 0);
      await file.truncate(rest.start);
      database.run`UPDATE drive_downloads SET received = ${rest.start}, total = ${rest.total},
        validator = ${validatorOf(response.headers)} WHERE id = ${id}`;
      const size = await this.#write(download, response, file, rest.start);
      if (rest.total !== null && size !== rest.total) throw new Error(`${size} of ${rest.total} bytes came`);
      const name = nameOf(url, title, type);
      const fileType = mimeTypeForFileName(name) ?? (type || "application/octet-stream");
      await contents.noteWhenTaken(id, fileType);
      database.transaction(() => {
        const isWanted = database.run`UPDATE drive_downloads SET state = 'done', received = ${size}, total = ${size}
          WHERE id = ${id} AND state = 'running'`;
        if (isWanted === 0) return;
        const entry = entries.addFile({ account, device: null, name, size, type: fileType, content: id }, topLevel);
        database.run`UPDATE drive_downloads SET entry = ${entry.id} WHERE id = ${id}`;
      });
    } finally {
      response.close();
    }
  }

  /** Follows redirects, each of which could lead to this machine or its network. */
  async #request(start: string, have: number, validator: string | null, signal: AbortSignal) {
    const headers = [
      ["User-Agent", "Mozilla/5.0 (compatible; Nimbrel Drive)"],
      ["Accept", "*/*"],
      ["Accept-Encoding", "identity"],
      ...(have > 0 ? headersForRest(have, validator) : []),
    ] as const;
    let url = start;
    for (let hop = 0; hop <= REDIRECTS; hop++) {
      const limits = { headTimeoutMs: HEAD_LIMIT_MS, idleTimeoutMs: SILENCE_LIMIT_MS };
      const way = this.#isFree(url) ? {} : { network: "public" as const };
      const response = await this.#http
        .send({ method: "GET", url, headers, ...limits, ...way }, signal)
        .catch((error) => {
          throw new Refused(hasCode(error, "refused") ? "blocked" : "unreachable");
        });
      const location = [301, 302, 303, 307, 308].includes(response.status)
        ? headerOf(response.headers, "location")
        : null;
      if (location === null) return { response, url };
      response.close();
      url = resolveUri(url, location)?.text ?? "";
    }
    throw new Refused("unreachable");
  }

  /** Whether an address may also lead to this machine and its network. */
  #isFree(url: string): boolean {
    if (parseOrigin(url) === null) throw new Refused("blocked");
    return parseUri(url)?.host.toLowerCase() === this.#ownMedia || this.#drive.limits.cloudDownloadsFromHere > 0;
  }

  async #write(
    { id, account }: Download,
    response: NodeHttpResponse,
    file: Awaited<ReturnType<typeof open>>,
    start: number,
  ): Promise<number> {
    let size = start;
    let reported = start;
    await response.forEachPiece(async (piece) => {
      if (size === 0 && isTextForPrograms(piece)) throw new Refused("unsupported");
      await file.appendFile(piece);
      size += piece.length;
      if (size - reported < REPORT_BYTES) return;
      reported = size;
      this.#checkSize(account, size);
      this.#drive.database.run`UPDATE drive_downloads SET received = ${size} WHERE id = ${id} AND state = 'running'`;
    });
    await file.datasync();
    return size;
  }

  #checkSize(account: string, size: number): void {
    if (size > this.#drive.limits.cloudDownloadBytes) throw new Refused("too_large");
    this.#drive.ensureRoom(account, size);
  }

  #find(request: CloudRequest): Download {
    const { account } = this.#drive.callerOf(request);
    const download = this.#drive.database.one<Download>`
      SELECT * FROM drive_downloads WHERE id = ${request.params.id!} AND account = ${account}`;
    if (!download) throw new CloudError("not_found");
    return download;
  }

  #answer(id: string) {
    const download = this.#drive.database.one<Download>`SELECT * FROM drive_downloads WHERE id = ${id}`!;
    // After the answer: it says "queued".
    setImmediate(() => {
      try {
        this.pump();
      } catch (error) {
        if (!this.#isOver) reportError(error, "cloud downloads");
      }
    });
    return downloadJson(download);
  }
}

/** Playlists and pages whose servers call them something else. */
function isTextForPrograms(beginning: Uint8Array): boolean {
  return /^\s*(#EXTM3U|<!doctype html|<html|(<\?xml[^>]*>\s*)?<MPD)/i.test(
    new TextDecoder().decode(beginning.subarray(0, 200)),
  );
}

/** The file's name: the title that the person gave, with the ending for its type; else the end of the address. */
function nameOf(url: string, title: string | null, type: string): string {
  const last = possibleName(lastPathSegment(parseUri(url)));
  const told = title === null ? "" : title.trim();
  if (told === "") return last;
  const ending = endingForMimeType(type) ?? /\.(\w{1,8})$/.exec(last)?.[1] ?? null;
  const hasEnding = ending === null || told.toLowerCase().endsWith(`.${ending}`) || mimeTypeForFileName(told) === type;
  return possibleName(hasEnding ? told : `${told}.${ending}`);
}

function downloadJson({ id, url, title, state, error, received, total, entry }: Download) {
  const counted = total !== null || received > 0;
  return { id, url, title, state, error, bytes_done: counted ? received : null, bytes_total: total, file_id: entry };
}
