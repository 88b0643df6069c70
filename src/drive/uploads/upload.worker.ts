/*
 * Runs in the worker and answers the transport's calls. Each send gets an `AbortController`, kept
 * in `running` under the caller's number until the send has ended, so that a stop call or the end
 * of the worker can reach it. Progress goes back under the same number.
 */
import type { WorkerMain } from "../../platform/background-workers.node.ts";
import { NodeHttpClient } from "../../platform/http.node.ts";
import { remoteService, serveService } from "../../platform/remote-service.ts";
import { errorText } from "../../toolkit/error-reporter.ts";
import { sendFileRange } from "./send-file-range.node.ts";
import type { SendEnd, UploadCalls, UploadNews } from "./upload-calls.ts";
import { UploadException } from "./upload-exception.ts";

/** Sends the bytes of uploads from the host's disk. */
const main: WorkerMain = ({ messenger, http, onStop }) => {
  const client = new NodeHttpClient(http);
  const news = remoteService<UploadNews>(messenger, "uploads");
  const running = new Map<number, AbortController>();
  serveService<UploadCalls>(messenger, "transport", {
    async send(id, range): Promise<SendEnd> {
      const abort = new AbortController();
      running.set(id, abort);
      // A report fails only when the app's page is about to end, and then nobody misses it.
      const onProgress = (sent: number, length: number) => void news.progress(id, sent, length).catch(() => {});
      try {
        return { type: "sent", headers: await sendFileRange(client, range, { signal: abort.signal, onProgress }) };
      } catch (error) {
        // Failures are returned, not thrown, so the kind and the status reach the caller as plain
        // fields. An error of another class counts as "network" with a null code.
        const { failure, message, code } =
          error instanceof UploadException ? error : new UploadException("network", errorText(error));
        return { type: "failed", failure, message, code };
      } finally {
        running.delete(id);
      }
    },
    // A number that has already ended is no longer in the map, so a late stop does nothing.
    stop: async (id) => running.get(id)?.abort(),
  });
  onStop(async () => {
    for (const abort of running.values()) abort.abort();
    await client.close();
  });
};

export default main;
