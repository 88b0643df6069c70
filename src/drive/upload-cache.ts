import { fileInDir } from "../base/file-in-dir.ts";
import type { Files } from "../platform/files.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { logFailure } from "../toolkit/error-reporter.ts";

/** So much stays free for what the app itself has to save. */
const RESERVE_BYTES = 256 * 1024 * 1024;
const PIECE_BYTES = 4 * 1024 * 1024;

/** The longest name that file systems take, in bytes. */
const LONGEST_NAME = 255;

/**
 * Copies of picked files, which a browser hands over without saying where they are.
 *
 * Each lies in a folder of its own, is deleted when its upload has come to an end, and never outlives the app.
 */
export class UploadCache {
  readonly #files: Files;
  readonly #directory: string;
  /** A copy made before it would be deleted with those of the last run. */
  readonly #emptied: Promise<unknown>;

  constructor(files: Files, temporaryDirectory: string) {
    this.#files = files;
    this.#directory = fileInDir(temporaryDirectory, "upload-cache");
    const emptied = files.remove(this.#directory);
    logFailure(emptied, "upload cache not emptied: ");
    this.#emptied = emptied.catch(() => {});
  }

  /** Fails with the code "noSpace" when the device has no room for so much. */
  async ensureRoom(bytes: number): Promise<void> {
    await this.#emptied;
    await this.#files.createDirectory(this.#directory);
    const free = await this.#files.freeBytes(this.#directory);
    if (free < bytes + RESERVE_BYTES) throw new PlatformCallError("noSpace", "no room for the picked files");
  }

  /** Answers where the copy is; null when it was stopped, and then nothing is left of it. */
  async copy(file: Blob & { readonly name: string }, stop: AbortSignal, onPiece: (bytes: number) => void) {
    await this.#emptied;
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

  /** Deletes a copy with its folder; files that lie anywhere else belong to somebody and stay. Never fails. */
  async release(path: string): Promise<void> {
    const [folder, name, ...rest] = path.startsWith(`${this.#directory}/`)
      ? path.slice(this.#directory.length + 1).split(/[/\\]/)
      : [];
    if (!folder || !name || rest.length > 0 || folder === ".." || name === "..") return;
    await this.#files.remove(`${this.#directory}/${folder}`).catch(() => {});
  }
}

/** The last part of a name that may pretend to be a path. */
function copyNameOf(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!.replaceAll("\0", "").toWellFormed();
  if (["", ".", ".."].includes(last)) return "file";
  // Where it is from, other names may be possible than here.
  return new TextEncoder().encode(last).length <= LONGEST_NAME ? last : "file";
}
