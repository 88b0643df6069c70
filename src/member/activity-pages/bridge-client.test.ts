/*
 * Tries out how `BridgeClient` queues, repeats and gives up calls, with a fake clock and a list in
 * place of the app. Requests land in `sent` in the order they go out, and the tests answer them by
 * their index there.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { BridgeClient, type BridgeError } from "./bridge-client.ts";

function openClient() {
  const clock = new FakeClock();
  const sent: { id: string; method: string }[] = [];
  const client = new BridgeClient((request) => void sent.push(request as (typeof sent)[number]), clock);
  // A request that is sent again keeps its id, so two indices can stand for one call.
  const answer = (i: number, reply: object) => client.receive(JSON.stringify({ id: sent[i]!.id, ...reply }));
  return { clock, client, sent, answer };
}

test("four calls go at a time, the others follow; signing in takes no place", async () => {
  const { client, sent, answer } = openClient();
  // Takes index 0, so the hub calls start at 1, and `answer(2)` belongs to `calls[1]`.
  void client.call("login");
  const calls = Array.from({ length: 6 }, () => client.call("getHub"));
  // One sign-in and four hub calls; the other two wait.
  assert.equal(sent.length, 5);
  answer(2, { ok: true, result: "a hub" });
  assert.equal(await calls[1], "a hub");
  assert.equal(sent.length, 6);
});

test("what was refused for haste is sent again, unless it may have been done", async () => {
  const { clock, client, sent, answer } = openClient();
  const call = client.call("getHub");
  answer(0, { ok: false, code: "rate_limited", message: "too many calls" });
  // The first pause is 1000 * 2 ** 0 = 1000 ms.
  await clock.advance(1000);
  assert.equal(sent.length, 2);
  answer(1, { ok: true, result: "a hub" });
  assert.equal(await call, "a hub");
  const retry = client.call("redeem", "an-item", "a-long-key", true, 150);
  // `unknown` rules out another try, although only one was made.
  answer(2, { ok: false, code: "rate_limited", message: "too many calls", unknown: true });
  await assert.rejects(retry, { code: "rate_limited", isDoubtful: true });
});

test("a call without an answer ends in doubt, and makes room", async () => {
  const { clock, client, sent, answer } = openClient();
  const silent = Array.from({ length: 4 }, () => client.call("checkin", "a-long-key"));
  const doubts = Promise.allSettled(silent);
  const next = client.call("getHub");
  // Giving up on the four frees their places, and `next` goes out as index 4.
  await clock.advance(150_000);
  for (const result of await doubts) assert.equal((result as { reason?: BridgeError }).reason?.isDoubtful, true);
  assert.equal(sent.length, 5);
  answer(4, { ok: true, result: "a hub" });
  assert.equal(await next, "a hub");
});
