import { fork } from "node:child_process";
import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { readdir, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { debugPrint, errorText, logFailure } from "../../src/toolkit/error-reporter.ts";
import { JobLimit } from "../../src/toolkit/job-limit.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import { sendFile } from "../send-file.node.ts";
import type { CloudServices, Routes } from "../subject.node.ts";
import type { DriveLimits } from "./drive-limits.ts";
import type { Entry } from "./entries.node.ts";
import type { FilmPicture } from "./film-picture.node.ts";
import type { PrivateSpace } from "./private-space.node.ts";
import { whenTaken } from "./when-taken.node.ts";

/** The longer side of a thumbnail: sharp in a grid on every phone. */
const THUMBNAIL_PIXELS = 512;
/** A small file can hold a picture that fills the memory. */
const LARGEST_PICTURE = 200_000_000;
/** Photos tell local time, which may be ahead of the cloud's by less than this. */
const DAY_MS = 24 * 60 * 60_000;

/**
 * The bytes of the drive: a file for each content on disk, which copies share.
 *
 * They are sent and taken under addresses that carry their own proof, so that players and downloads need no token. Those
 * of private files name the session in which their space was opened, and end with it.
 */
export class Contents {
  readonly #cloud: CloudServices;
  readonly #limits: DriveLimits;
  readonly #privateSpace: PrivateSpace;
  readonly folder: string;
  readonly #thumbnails: string;
  readonly #key: Buffer;
  readonly #painters = new JobLimit(2);
  /** The contents whose thumbnail wasn't done in time. */
  readonly #slow = new Set<string>();
  #isOver = false;

  constructor(cloud: CloudServices, limits: DriveLimits, privateSpace: PrivateSpace) {
    this.#cloud = cloud;
    this.#limits = limits;
    this.#privateSpace = privateSpace;
    this.folder = cloud.folder("drive");
    this.#thumbnails = cloud.folder("drive-thumbnails");
    cloud.onEnd(() => {
      this.#isOver = true;
    });
    const { database } = cloud;
    // Downloads that were paused go on with their old addresses, also after a restart.
    database.create("CREATE TABLE IF NOT EXISTS drive_key (id INTEGER PRIMARY KEY, key TEXT NOT NULL) STRICT");
    database.create("CREATE TABLE IF NOT EXISTS drive_taken (content TEXT PRIMARY KEY, taken INTEGER NOT NULL) STRICT");
    database.run`INSERT OR IGNORE INTO drive_key VALUES (1, ${randomBytes(32).toString("base64url")})`;
    this.#key = Buffer.from(database.one<{ key: string }>`SELECT key FROM drive_key`!.key, "base64url");
  }

  routes(): Routes {
    return {
      "GET /media/drive/files/:id": (request) => {
        const { type, content } = this.#entryOf(request);
        return sendFile(request, { path: this.file(content), type });
      },
      "GET /media/drive/thumbnails/:id": async (request) => {
        const file = await this.#thumbnailOf(this.#entryOf(request));
        if ((await stat(file)).size === 0) throw new CloudError("not_found");
        return sendFile(request, { path: file, type: "image/webp" });
      },
    };
  }

  /** Where the bytes of a content are. */
  file(content: string): string {
    return path.join(this.folder, content);
  }

  addressOf(entry: Entry, vaultSession: string | null): string {
    return this.sign(`/media/drive/files/${entry.id}`, entry.private ? vaultSession : null);
  }

  /** Null for what has no picture, or none to be seen now. */
  thumbnailAddressOf(entry: Entry, vaultSession: string | null): string | null {
    const { id, category } = entry;
    if ((category !== "image" && category !== "video") || (entry.private && vaultSession === null)) return null;
    return this.sign(`/media/drive/thumbnails/${id}`, entry.private ? vaultSession : null);
  }

  /** Makes a full address of a path. Whoever has it may use it, until it expires. */
  sign(place: string, vaultSession: string | null = null): string {
    const until = this.#cloud.now() + this.#limits.linkLifeMs;
    const vault = vaultSession === null ? "" : `&vault=${vaultSession}`;
    return `${this.#cloud.mediaAddress(place)}?until=${until}${vault}&proof=${this.#proofOf(place, until, vaultSession)}`;
  }

  /** Refuses whoever hasn't got the address from `sign`. */
  checkAddress({ incoming, query }: CloudRequest): void {
    const [place = ""] = incoming.url!.split("?");
    const until = Number(query.get("until"));
    const given = Buffer.from(query.get("proof") ?? "");
    const right = Buffer.from(this.#proofOf(place, until, query.get("vault")));
    const isRight = given.length === right.length && timingSafeEqual(given, right);
    if (!isRight || !(until > this.#cloud.now())) throw new CloudError("link_expired");
  }

  /** Keeps when a photo that has just arrived was taken: that is where people look for it. */
  async noteWhenTaken(content: string, type: string): Promise<void> {
    if (!type.startsWith("image/")) return;
    const taken = await whenTaken(this.file(content)).catch((error: unknown) => {
      // The photo is there all the same.
      debugPrint(`drive: photo not read: ${errorText(error)}`);
      return null;
    });
    if (taken === null || taken > this.#cloud.now() + DAY_MS) return;
    this.#cloud.database.run`INSERT OR REPLACE INTO drive_taken VALUES (${content}, ${taken})`;
  }

  /** Deletes the contents that no entry, upload or download needs any more. */
  async release(contents: readonly string[]): Promise<void> {
    const { database } = this.#cloud;
    for (const content of contents) {
      // The next start goes on with it.
      if (this.#isOver) return;
      const isUsed =
        database.one`SELECT 1 FROM drive_entries WHERE content = ${content}
          UNION ALL SELECT 1 FROM drive_uploads WHERE id = ${content} AND entry IS NULL
          UNION ALL SELECT 1 FROM drive_downloads WHERE id = ${content} AND state IN ('queued', 'running')` !== null;
      if (isUsed) continue;
      database.run`DELETE FROM drive_taken WHERE content = ${content}`;
      await rm(this.file(content), { force: true });
      await rm(this.#thumbnailFile(content), { force: true });
    }
  }

  /** For those who needn't wait for the disk. */
  releaseSoon(contents: readonly string[]): void {
    logFailure(this.release(contents), "drive: contents not deleted: ");
  }

  /** Deletes what a crash or the end of an account has left behind. */
  async releaseUnused(): Promise<void> {
    await this.release(await readdir(this.folder));
  }

  #proofOf(place: string, until: number, vaultSession: string | null): string {
    const text = `${place}?${until}${vaultSession === null ? "" : `&${vaultSession}`}`;
    return createHmac("sha256", this.#key).update(text).digest("base64url");
  }

  #entryOf(request: CloudRequest): Entry & { content: string } {
    this.checkAddress(request);
    const entry = this.#cloud.database.one<Entry & { content: string }>`
      SELECT * FROM drive_entries WHERE id = ${request.params.id!} AND content IS NOT NULL`;
    if (!entry) throw new CloudError("not_found");
    const isOpen = !entry.private || this.#privateSpace.isOpen(entry.account, request.query.get("vault") ?? "");
    if (!isOpen) throw new CloudError("link_expired");
    return entry;
  }

  #thumbnailFile(content: string): string {
    return path.join(this.#thumbnails, `${content}.webp`);
  }

  async #thumbnailOf({ content, category }: Entry & { content: string }): Promise<string> {
    const file = this.#thumbnailFile(content);
    const isThere = () =>
      stat(file).then(
        () => true,
        () => false,
      );
    if (await isThere()) return file;
    return this.#painters.run(async () => {
      if (await isThere()) return file;
      const { thumbnailMs } = this.#limits;
      const begun = performance.now();
      const picture = await paintThumbnail(this.file(content), category === "video", thumbnailMs);
      if (picture.length === 0 && performance.now() - begun >= thumbnailMs && !this.#slow.has(content)) {
        // This machine may only have been busy: the file gets a second try.
        this.#slow.add(content);
        throw new CloudError("not_found");
      }
      await writeFile(file, picture);
      return file;
    });
  }
}

function drawFilm(file: string, timeout: number): Promise<FilmPicture> {
  const program = fork(path.join(import.meta.dirname, "film-picture.node.ts"), [file, String(THUMBNAIL_PIXELS)], {
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
    timeout,
    killSignal: "SIGKILL",
  });
  const { promise, resolve, reject } = Promise.withResolvers<FilmPicture>();
  program
    .on("message", resolve)
    .on("error", reject)
    .on("exit", () => reject(new Error("no film")));
  return promise;
}

/** No bytes for a file that can't be read as a picture: that is stored, too, since trying again wouldn't help. */
async function paintThumbnail(file: string, isFilm: boolean, limitMs: number): Promise<Uint8Array> {
  try {
    // Loaded only now: that takes a tenth of a second, for which no start has to wait.
    const { default: sharp } = await import("sharp");
    const film = isFilm ? await drawFilm(file, limitMs) : null;
    const picture = film
      ? sharp(film.pixels, { raw: { width: film.width, height: film.height, channels: 4 } })
      : sharp(file, { limitInputPixels: LARGEST_PICTURE });
    return await picture
      .timeout({ seconds: Math.ceil(limitMs / 1000) })
      .rotate()
      .resize(THUMBNAIL_PIXELS, THUMBNAIL_PIXELS, { fit: "inside", withoutEnlargement: true })
      .webp({ quality: 80 })
      .toBuffer();
  } catch {
    return new Uint8Array();
  }
}
