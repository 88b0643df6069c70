/*
 * Checks that callers who give up free no place among the look-ups under way but never start their
 * own, and that callers of one name share a look-up, with a replaced system function that answers
 * only on demand.
 */
import assert from "node:assert/strict";
import dns from "node:dns/promises";
import { syncBuiltinESMExports } from "node:module";
import { after, test } from "node:test";

const { lookup } = dns;
after(() => {
  dns.lookup = lookup;
  syncBuiltinESMExports();
});

test("names that the network loses hold up others only for as long as somebody wants them", async () => {
  const asked = new Map<string, (addresses: { address: string; family: number }[]) => void>();
  // Each name stays unanswered until the test calls the function kept here.
  dns.lookup = ((host: string) => new Promise((resolve) => asked.set(host, resolve))) as never;
  // Named imports of a built-in module see the replaced property only after this call.
  syncBuiltinESMExports();
  const { lookUp } = await import("./look-up.node.ts");
  const patience = new AbortController();
  const lose = (name: string) => assert.rejects(lookUp(name, patience.signal), { message: "enough" });
  const lost = Array.from({ length: 50 }, (_, index) => lose(`lost${index}`));
  const wanted = [1, 2].map(() => lookUp("wanted", new AbortController().signal));
  patience.abort(new Error("enough"));
  await Promise.all(lost);
  // lost0 to lost5 still hold all six places, though nobody waits for them.
  assert.ok(!asked.has("wanted"));
  // The system has given up the first one.
  asked.get("lost0")!([]);
  // The freed place reaches the waiting callers through several promise steps.
  while (!asked.has("wanted")) await new Promise(setImmediate);
  asked.get("wanted")!([{ address: "93.184.216.34", family: 4 }]);
  const [first, second] = await Promise.all(wanted);
  assert.deepEqual(first, [{ address: "93.184.216.34", family: 4 }]);
  assert.equal(second, first);
  // Seven here: lost0 to lost5 and "wanted"; the other 44 gave up while queued.
  assert.ok(asked.size < 10, `${asked.size} names were asked for`);
});
