/*
 * Checks, with room for one job, that an abort rejects a waiting job at once.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { JobLimit } from "./job-limit.ts";

test("an aborted job doesn't wait for its turn, and the others go on", async () => {
  const limit = new JobLimit(1);
  const { promise: released, resolve: release } = Promise.withResolvers<string>();
  const running = limit.run(() => released);
  const abort = new AbortController();
  const waiting = limit.run(async () => assert.fail("aborted"), abort.signal);
  abort.abort();
  await assert.rejects(waiting, { name: "AbortError" });
  await assert.rejects(
    limit.run(async () => assert.fail("aborted before"), abort.signal),
    { name: "AbortError" },
  );
  // Joins the line behind the aborted job's former place. Were that entry still there, the
  // released turn would go to it and this job would never start.
  const last = limit.run(async () => "last");
  release("first");
  assert.deepEqual(await Promise.all([running, last]), ["first", "last"]);
});
