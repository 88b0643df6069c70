/*
 * Checks that a relayed worker's handlers leave the shared messenger when the worker ends, and
 * that registering one afterwards has no effect.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Messenger } from "./messenger.ts";
import { serveService } from "./remote-service.ts";
import { RelayedWorkers } from "./worker-relay.ts";

test("nothing is kept of who has listened to a worker that has ended", async () => {
  const handled = new Set<string>();
  const messenger: Messenger = {
    send: async () => null,
    setHandler: (channel, handler) => void (handler ? handled.add(channel) : handled.delete(channel)),
  };
  const { promise: ended, resolve: end } = Promise.withResolvers<string | null>();
  const workers = new RelayedWorkers(messenger, { start: async () => 7, ended: () => ended, stop: async () => {} });
  const worker = await workers.start("player");
  const listen = () => serveService(worker.messenger, "listener", { hear: async () => {} });
  listen();
  assert.deepEqual([...handled], ["worker/7/listener"]);
  end(null);
  // The relayed messenger attached its own reaction to this promise earlier, so its clean-up has
  // run by the time this await goes on.
  await worker.ended;
  listen();
  assert.deepEqual([...handled], []);
});
