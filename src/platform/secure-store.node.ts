import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { link, mkdir, open, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { debugPrint } from "../toolkit/error-reporter.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import type { Files } from "./files.ts";
import { hasCode, PlatformCallError } from "./platform-call-error.ts";
import type { SecureStore } from "./secure-store.ts";

const KEY_LENGTH = 32;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

const ENDING = ".sealed";

/**
 * Keeps every entry in a file of its own, all encrypted with one key.
 *
 * The key is made with the first entry. A key that is missing later may come back, and a new one would lock
 * the entries for ever: so none is made while there are any.
 */
export class NodeSecureStore implements SecureStore {
  readonly #files: Files;
  readonly #directory: string;
  readonly #keyFile: string;
  readonly #changes = new JobLimit(1);
  #hasComplained = false;

  /** The key file belongs outside the data folder: a copy of the data alone then tells nothing. */
  constructor(options: { files: Files; directory: string; keyFile: string }) {
    this.#files = options.files;
    this.#directory = options.directory;
    this.#keyFile = options.keyFile;
  }

  async read(name: string): Promise<string | null> {
    const key = await this.#readKey();
    return key && this.#open(name, key);
  }

  write(name: string, value: string): Promise<void> {
    return this.#inTurn(async () => {
      const key = (await this.#readKey()) ?? (await this.#makeKey());
      const file = this.#fileOf(name);
      try {
        await this.#open(name, key);
      } catch (error) {
        if (!hasCode(error, "damaged")) throw error;
        // The damaged file is kept, so that its damage can be looked into.
        await this.#files.rename(file, `${file}.damaged`);
      }
      await this.#files.writeAtomic(file, seal(name, value, key));
    });
  }

  remove(name: string): Promise<void> {
    return this.#inTurn(async () => {
      await this.#readKey();
      await this.#files.remove(this.#fileOf(name));
      await this.#files.remove(`${this.#fileOf(name)}.damaged`);
    });
  }

  async #open(name: string, key: Uint8Array): Promise<string | null> {
    const file = this.#fileOf(name);
    if (!(await this.#files.info(file))) return null;
    return unseal(name, await this.#files.read(file), key);
  }

  #fileOf(name: string): string {
    return path.join(this.#directory, encodeURIComponent(name) + ENDING);
  }

  #inTurn<T>(change: () => Promise<T>): Promise<T> {
    return this.#changes.run(change);
  }

  /** Null before the first entry. */
  async #readKey(): Promise<Uint8Array | null> {
    let key: Uint8Array;
    try {
      key = await readFile(this.#keyFile);
    } catch (error) {
      const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
      if (isMissing && !(await this.#hasEntries())) return null;
      throw this.#withoutKey(`the secure store's key can't be read: ${(error as Error).message}`);
    }
    if (key.length === KEY_LENGTH) return key;
    throw this.#withoutKey(`this is no key of the secure store: ${this.#keyFile}`);
  }

  /** The app goes on without the store, and only a person can tell whether the key will come back. */
  #withoutKey(reason: string): PlatformCallError {
    if (!this.#hasComplained) {
      debugPrint(`People are signed out whenever the app ends, since ${reason}`);
      debugPrint(`If you don't have that key any more, delete ${this.#directory} and ${this.#keyFile}`);
    }
    this.#hasComplained = true;
    return new PlatformCallError("unavailable", reason);
  }

  async #hasEntries(): Promise<boolean> {
    if (!(await this.#files.info(this.#directory))) return false;
    return (await this.#files.list(this.#directory)).some(({ name }) => name.endsWith(ENDING));
  }

  async #makeKey(): Promise<Uint8Array> {
    const folder = path.dirname(this.#keyFile);
    const draft = `${this.#keyFile}.${randomBytes(8).toString("hex")}`;
    await mkdir(folder, { recursive: true, mode: 0o700 });
    try {
      await using handle = await open(draft, "wx", 0o600);
      await handle.writeFile(randomBytes(KEY_LENGTH));
      await handle.sync();
      // Unlike a move, this never replaces the key of another process that was faster.
      await link(draft, this.#keyFile).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== "EEXIST") throw error;
      });
    } finally {
      await rm(draft, { force: true });
    }
    await using handle = await open(folder);
    await handle.sync();
    return readFile(this.#keyFile);
  }
}

/** The nonce, the tag and the encrypted text. The name is part of what the tag covers: no entry can pass for another. */
function seal(name: string, value: string, key: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_LENGTH);
  const cipher = createCipheriv("aes-256-gcm", key, nonce).setAAD(Buffer.from(name));
  const text = Buffer.concat([cipher.update(value, "utf8"), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), text]);
}

function unseal(name: string, sealed: Uint8Array, key: Uint8Array): string {
  const [nonce, tag, text] = [
    sealed.subarray(0, NONCE_LENGTH),
    sealed.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH),
    sealed.subarray(NONCE_LENGTH + TAG_LENGTH),
  ];
  try {
    const decipher = createDecipheriv("aes-256-gcm", key, nonce, { authTagLength: TAG_LENGTH });
    decipher.setAAD(Buffer.from(name)).setAuthTag(tag);
    return Buffer.concat([decipher.update(text), decipher.final()]).toString();
  } catch {
    throw new PlatformCallError("damaged", `the secure store's entry "${name}" can't be decrypted`);
  }
}
