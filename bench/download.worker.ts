import { open } from "node:fs/promises";
import type { WorkerMain } from "../src/platform/background-workers.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";
import { serveService } from "../src/platform/remote-service.ts";

export interface DownloadCalls {
  /** Answers with the number of bytes once they are in the file. */
  download(url: string, file: string): Promise<number>;
}

/** Downloads to files as the app's own workers do: with direct HTTP and files, piece by piece. */
const main: WorkerMain = ({ messenger, http }) => {
  const client = new NodeHttpClient(http);
  serveService<DownloadCalls>(messenger, "downloads", {
    async download(url, file) {
      const response = await client.send({ method: "GET", url });
      await using handle = await open(file, "w");
      let size = 0;
      await response.forEachPiece(async (piece) => {
        await handle.writeFile(piece);
        size += piece.length;
      });
      return size;
    },
  });
};

export default main;
