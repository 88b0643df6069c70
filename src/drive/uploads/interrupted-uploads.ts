/*
 * Keeps lists of file names by account in one JSON file. It is read once, at construction, and
 * from then on `add` and `take` work on the map in memory: both wait for that reading, change the
 * map and write it out whole. Neither waits for the writing; its outcome goes to `logFailure`.
 */
import { fileInDir } from "../../base/file-in-dir.ts";
import { readJsonFile } from "../../data/json-file-store.ts";
import type { Files } from "../../platform/files.ts";
import { logFailure } from "../../toolkit/error-reporter.ts";

/** The names of files that were to be uploaded and never will be, until somebody has told their account. */
export class InterruptedUploads {
  readonly #files: Files;
  readonly #path: string;
  /** By account. */
  readonly #names: Promise<Map<string, readonly string[]>>;

  constructor(files: Files, directory: string) {
    this.#files = files;
    this.#path = fileInDir(directory, "interrupted-uploads.json");
    this.#names = readJsonFile(files, this.#path).then(namesIn);
  }

  async add(account: string, names: readonly string[]): Promise<void> {
    if (names.length === 0) return;
    const all = await this.#names;
    all.set(account, [...(all.get(account) ?? []), ...names]);
    this.#save(all);
  }

  async take(account: string): Promise<readonly string[]> {
    const all = await this.#names;
    const names = all.get(account) ?? [];
    // `delete` answers false for an account without an entry, so asking in vain writes nothing.
    if (all.delete(account)) this.#save(all);
    return names;
  }

  #save(names: ReadonlyMap<string, readonly string[]>): void {
    const saved = this.#files.writeAtomic(this.#path, JSON.stringify(Object.fromEntries(names)));
    logFailure(saved, "interrupted uploads not written down: ");
  }
}

function namesIn(json: unknown): Map<string, readonly string[]> {
  const isNames = (value: unknown) => Array.isArray(value) && value.every((name) => typeof name === "string");
  // An entry that isn't a list of strings is dropped alone, and null gives an empty map.
  return new Map(Object.entries(json ?? {}).filter(([, names]) => isNames(names)));
}
