import { fileInDir } from "../../base/file-in-dir.ts";
import type { Files } from "../../platform/files.ts";
import { PlatformCallError } from "../../platform/platform-call-error.ts";
import { debugPrint, errorText, logFailure } from "../../toolkit/error-reporter.ts";
import { byTimeOfAdding, type FoundUpload, type KeptUpload, parseKeptUpload } from "./kept-upload.ts";

/** How much stays free for what the app itself has to save. */
const RESERVE_BYTES = 256 * 1024 * 1024;
const PIECE_BYTES = 4 * 1024 * 1024;

/** The longest name that file systems take, in bytes. */
const LONGEST_NAME = 255;

/**
 * Copies of picked files, which a browser hands over without saying where they are.
 *
 * Each lies in a folder of its own and is deleted when its upload has come to an end. Beside it stands what the next
 * start of the app needs to go on with it; copies without that are deleted then.
 */
export class UploadCache {
  readonly #files: Files;
  readonly #directory: string;
  /** The uploads that the last run of the app hasn't finished, in the order in which they were added. */
  readonly leftovers: Promise<readonly FoundUpload[]>;

  constructor(files: Files, supportDirectory: string) {
    this.#files = files;
    this.#directory = fileInDir(supportDirectory, "upload-cache");
    this.leftovers = this.#findLeftovers().catch((error: unknown) => {
      debugPrint(`uploads of the last run not found: ${errorText(error)}`);
      return [];
    });
  }

  async #findLeftovers(): Promise<readonly FoundUpload[]> {
    if ((await this.#files.info(this.#directory)) === null) return [];
    const entries = await this.#files.list(this.#directory);
    const ids = new Set(entries.map(({ name }) => name.replace(/\..*/, "")));
    const find = (id: string) =>
      this.#findLeftover(id).catch((error: unknown) => {
        // The upload waits for the next start.
        debugPrint(`upload of the last run not read: ${errorText(error)}`);
        return null;
      });
    const found = await Promise.all([...ids].map(find));
    return found.filter((upload) => upload !== null).sort(byTimeOfAdding);
  }

  async #findLeftover(id: string): Promise<FoundUpload | null> {
    const folder = `${this.#directory}/${id}`;
    const upload = parseKeptUpload((await this.#files.readText(`${folder}.json`)) ?? "");
    if (upload) {
      const { name, size, contentType } = upload;
      const path = `${folder}/${copyNameOf(name)}`;
      if ((await this.#files.info(path))?.size === size) {
        return { upload, source: { path, name, size, contentType } };
      }
    }
    await this.#remove(id);
    return upload && { upload, source: null };
  }

  /** Writes down what a copy is for. */
  keep(path: string, upload: KeptUpload): void {
    const id = this.#idOf(path);
    if (id === null) return;
    const written = this.#files.writeAtomic(`${this.#directory}/${id}.json`, JSON.stringify(upload));
    logFailure(written, "upload not written down: ");
  }

  /** The copy stays, but only for as long as the app runs. */
  forget(path: string): void {
    const id = this.#idOf(path);
    if (id !== null) logFailure(this.#files.remove(`${this.#directory}/${id}.json`), "upload not forgotten: ");
  }

  /** Fails with the code "noSpace" when the device has no room for so much. */
  async ensureRoom(bytes: number): Promise<void> {
    await this.leftovers;
    await this.#files.createDirectory(this.#directory);
    const free = await this.#files.freeBytes(this.#directory);
    if (free < bytes + RESERVE_BYTES) throw new PlatformCallError("noSpace", "no room for the picked files");
  }

  /** Answers where the copy is; null when it was stopped, and then nothing is left of it. */
  async copy(file: Blob & { readonly name: string }, stop: AbortSignal, onPiece: (bytes: number) => void) {
    await this.leftovers;
    const path = `${this.#directory}/${crypto.randomUUID()}/${copyNameOf(file.name)}`;
    try {
      for (let start = 0; start === 0 || start < file.size; start += PIECE_BYTES) {
        if (stop.aborted) break;
        const piece = new Uint8Array(await file.slice(start, start + PIECE_BYTES).arrayBuffer());
        await this.#files.append(path, piece);
        onPiece(piece.length);
      }
      if (!stop.aborted) return path;
    } catch (error) {
      await this.release(path);
      throw error;
    }
    await this.release(path);
    return null;
  }

  /** Deletes a copy and what is written of it; files that lie anywhere else belong to somebody and stay. Never fails. */
  async release(path: string): Promise<void> {
    const id = this.#idOf(path);
    if (id !== null) await this.#remove(id);
  }

  async #remove(id: string): Promise<void> {
    const places = [`${this.#directory}/${id}.json`, `${this.#directory}/${id}`];
    await Promise.all(places.map((place) => this.#files.remove(place).catch(() => {})));
  }

  /** The name of a copy's folder; null for any other file. */
  #idOf(path: string): string | null {
    const [folder, name, ...rest] = path.startsWith(`${this.#directory}/`)
      ? path.slice(this.#directory.length + 1).split(/[/\\]/)
      : [];
    return !folder || !name || rest.length > 0 || folder === ".." || name === ".." ? null : folder;
  }
}

/** The last part of a name that may pretend to be a path. */
function copyNameOf(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!.replaceAll("\0", "").toWellFormed();
  if (["", ".", ".."].includes(last)) return "file";
  // The system that the file comes from may allow longer names than this one.
  return new TextEncoder().encode(last).length <= LONGEST_NAME ? last : "file";
}
