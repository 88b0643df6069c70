import { once } from "node:events";
import { rm } from "node:fs/promises";
import { createServer, type Server, type Socket } from "node:net";
import { lifelineIn } from "../src/platform/cloud-place.node.ts";

/**
 * The socket that every copy of the app keeps open while it runs. So the cloud knows when nobody needs it any more, and
 * what it has to say gets to all their terminals.
 */
export class Lifeline {
  readonly #server: Server;
  readonly #copies = new Set<Socket>();
  #onUnused: () => void = () => {};

  constructor() {
    this.#server = createServer((socket) => {
      this.#copies.add(socket);
      // The first line tells that there is a cloud.
      socket.write("\n");
      socket.on("error", () => socket.destroy());
      socket.on("close", () => {
        this.#copies.delete(socket);
        if (this.#copies.size === 0) this.#onUnused();
      });
      socket.resume();
    });
  }

  async open(folder: string): Promise<void> {
    const socketPath = lifelineIn(folder);
    await rm(socketPath, { force: true });
    this.#server.listen(socketPath);
    await once(this.#server, "listening");
  }

  /** Settles when the last copy has ended, or when none came within the time. */
  unused(patienceMs: number): Promise<void> {
    return new Promise((resolve) => {
      this.#onUnused = resolve;
      setTimeout(() => this.#copies.size === 0 && resolve(), patienceMs).unref();
    });
  }

  tell(line: string): void {
    // What somebody typed must not give orders to a terminal.
    const harmless = line.replace(/\p{C}/gu, "");
    for (const copy of this.#copies) copy.write(`${harmless}\n`);
  }

  close(): void {
    this.#onUnused = () => {};
    this.#server.close();
    for (const copy of this.#copies) copy.destroy();
  }
}
