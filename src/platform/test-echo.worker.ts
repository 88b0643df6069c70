import { open } from "node:fs";
import type { WorkerMain } from "./background-workers.node.ts";
import { NodeFiles } from "./files.node.ts";
import { NodeHttpClient } from "./http.node.ts";
import { serveService } from "./remote-service.ts";

/** The calls that the tests of the workers make to their worker. */
export interface EchoCalls {
  reply(bytes: Uint8Array): Promise<Uint8Array>;
  download(url: string, file: string): Promise<void>;
  /** Fails after its answer, where nobody catches it. */
  failLater(): Promise<void>;
  die(): Promise<void>;
  /** Opens a named pipe, which keeps a thread of the system busy until the pipe has a writer. */
  waitForWriter(pipe: string): Promise<void>;
}

const main: WorkerMain = ({ messenger, options, http, onStop }) => {
  const { failure, lastWords } = (options ?? {}) as { failure?: string; lastWords?: string };
  if (failure) throw new Error(failure);
  const files = new NodeFiles();
  const client = new NodeHttpClient(http);
  if (lastWords) onStop(() => files.writeAtomic(lastWords, "done"));
  serveService<EchoCalls>(messenger, "echo", {
    reply: async (bytes) => bytes,
    async download(url, file) {
      const response = await client.send({ method: "GET", url });
      await files.writeAtomic(file, await response.bytes());
    },
    async failLater() {
      setImmediate(() => {
        throw new Error("nobody catches this");
      });
    },
    async die() {
      process.exit(5);
    },
    async waitForWriter(pipe) {
      open(pipe, "r", () => {});
    },
  });
};

export default main;
