import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { mkdir, open, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Files } from "./files.ts";
import { PlatformCallError } from "./platform-call-error.ts";
import type { SecureStore } from "./secure-store.ts";

/** Each entry is a file of its own: a damaged one costs no other. */
export class NodeSecureStore implements SecureStore {
  readonly #files: Files;
  readonly #directory: string;
  readonly #keyFile: string;

  constructor(options: { files: Files; directory: string; keyFile: string }) {
    this.#files = options.files;
    this.#directory = options.directory;
    this.#keyFile = options.keyFile;
  }

  async read(name: string): Promise<string | null> {
    const path = this.#pathOf(name);
    if (!(await this.#files.info(path))) return null;
    const sealed = await this.#files.read(path);
    const decipher = createDecipheriv("aes-256-gcm", await this.#key(), sealed.subarray(0, 12));
    decipher.setAAD(Buffer.from(name));
    decipher.setAuthTag(sealed.subarray(12, 28));
    return Buffer.concat([decipher.update(sealed.subarray(28)), decipher.final()]).toString();
  }

  async write(name: string, value: string): Promise<void> {
    const nonce = randomBytes(12);
    const cipher = createCipheriv("aes-256-gcm", await this.#key(), nonce);
    cipher.setAAD(Buffer.from(name));
    const text = Buffer.concat([cipher.update(value, "utf8"), cipher.final()]);
    await this.#files.writeAtomic(this.#pathOf(name), Buffer.concat([nonce, cipher.getAuthTag(), text]));
  }

  async remove(name: string): Promise<void> {
    await this.#files.remove(this.#pathOf(name));
  }

  #pathOf(name: string): string {
    return join(this.#directory, Buffer.from(name).toString("hex"));
  }

  async #key(): Promise<Buffer> {
    try {
      await mkdir(dirname(this.#keyFile), { recursive: true, mode: 0o700 });
      const file = await open(this.#keyFile, "wx", 0o600).catch(() => null);
      if (file) {
        await file.writeFile(randomBytes(32));
        await file.sync();
        await file.close();
      }
      return await readFile(this.#keyFile);
    } catch (error) {
      throw new PlatformCallError("unavailable", (error as Error).message);
    }
  }
}
