/*
 * Runs the transfers against a test backend and a clock moved by hand, so that polling can be
 * checked to the millisecond. Each test changes what the backend answers, advances the clock,
 * waits for a notification and then compares state and request counts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestBackend, type Reply, refusal } from "../backend/test-backend.node.ts";
import { DriveApi } from "./drive-api.ts";
import { ServerTransfers } from "./server-transfers.ts";

const job = { id: "j", action: "move", state: "running", total: 9, processed: 1, failed: 0, poll_after_ms: 700 };

test("a job is asked for until the server says that it has ended", async (t) => {
  let answer: Reply = { body: job };
  const { client, clock, received } = await openTestBackend(t, () => answer);
  const api = new DriveApi(client);
  const transfers = new ServerTransfers(api, clock);
  const changed = () => new Promise<void>((resolve) => transfers.subscribe(resolve));
  transfers.addJob(await api.startJob({ isMove: true }));
  // A server error and an answer with a malformed total leave the known job as it was, so it is
  // asked for again. Not found ends it as failed, which counts as finished.
  const steps: [answer: Reply, state: string, finished: number][] = [
    [{ body: { ...job, processed: 5 } }, "running", 0],
    [refusal(500, "internal_error"), "running", 0],
    [{ body: { ...job, total: "many" } }, "running", 0],
    [refusal(404, "not_found"), "failed", 1],
  ];
  for (const [next, state, finished] of steps) {
    answer = next;
    const change = changed();
    // One millisecond before the 700 of the job nothing may have been sent; the next one brings
    // exactly one request.
    await clock.advance(699);
    const asked = received.length;
    await clock.advance(1);
    await change;
    assert.equal(received.length, asked + 1);
    assert.deepEqual([transfers.jobs[0]!.state, transfers.jobs[0]!.total], [state, 9]);
    assert.equal(transfers.finishedCount, finished);
  }
  await clock.advance(10_000);
  // One request started the job and four polled it; an ended job has no timer left.
  assert.equal(received.length, 5);

  // A job that is already done when added counts at once, without a poll.
  answer = { body: { ...job, state: "done" } };
  transfers.addJob(await api.startJob({ isMove: true }));
  assert.equal(transfers.finishedCount, 2);
});

test("cloud downloads are followed while one of them is on its way", async (t) => {
  let state = "running";
  const { client, clock, received } = await openTestBackend(t, () => ({
    body: {
      items: [
        { id: "a", url: "https://x.example/a", state },
        { id: "b", url: "https://x.example/b", state: "done" },
      ],
    },
  }));
  const transfers = new ServerTransfers(new DriveApi(client), clock);
  await transfers.refreshCloudDownloads();
  assert.equal(transfers.finishedCount, 0);
  state = "done";
  const change = new Promise<void>((resolve) => transfers.subscribe(resolve));
  await clock.advance(3000);
  await change;
  // Just "a" counts: "b" was done when first seen, so it is no news.
  assert.deepEqual([transfers.cloudDownloads[0]!.state, transfers.finishedCount], ["done", 1]);
  await clock.advance(60_000);
  assert.equal(received.length, 2);
});
