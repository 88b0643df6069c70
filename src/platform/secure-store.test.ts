/*
 * Runs the store on real files in a temporary folder and checks what it leaves on the disk as well
 * as what it answers. The tests put the store into its bad states by hand: they move the key file
 * away or overwrite an entry, then call the store again.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { NodeSecureStore } from "./secure-store.node.ts";
import { openTestPlatform } from "./test-platform.node.ts";

/**
 * `reopen` makes another store on the same paths, with its own queue and nothing remembered, as
 * after a restart.
 */
function openStore(t: TestContext) {
  const { files, folder } = openTestPlatform(t);
  const places = { directory: join(folder, "secure"), keyFile: join(folder, "keys", "key") };
  const reopen = () => new NodeSecureStore({ files, ...places });
  return { store: reopen(), reopen, ...places };
}

test("secrets come back after a restart and can't be read from the disk", async (t) => {
  const { store, reopen, directory, keyFile } = openStore(t);
  assert.equal(await store.read("tokens"), null);
  // The second store has a queue of its own, so both may make a key at once, and `link` lets just
  // one stay. The other name becomes `..%2Fother.sealed` and so stays in the folder.
  await Promise.all([store.write("tokens", "old"), reopen().write("../other", "🦊"), store.write("tokens", "secret")]);
  assert.deepEqual([await reopen().read("tokens"), await reopen().read("../other")], ["secret", "🦊"]);
  for (const name of readdirSync(directory)) assert.ok(!readFileSync(join(directory, name)).includes("secret"));
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);
  await store.remove("tokens");
  assert.equal(await store.read("tokens"), null);
});

test("while the key is away nothing is absent, lost or locked anew", async (t) => {
  const { store, directory, keyFile } = openStore(t);
  const lines: string[] = [];
  const lineSink = setLineSink((line) => lines.push(line));
  t.after(() => setLineSink(lineSink));
  await store.write("tokens", "secret");
  renameSync(keyFile, `${keyFile}.away`);
  const calls = [store.read("tokens"), store.read("absent"), store.write("new", "1"), store.remove("tokens")];
  await Promise.all(calls.map((call) => assert.rejects(call, { code: "unavailable" })));
  // The first line holds the system's own error text. Four failed calls print just two lines.
  assert.deepEqual(lines.slice(1), [`If you don't have that key any more, delete ${directory} and ${keyFile}`]);
  renameSync(`${keyFile}.away`, keyFile);
  assert.equal(await store.read("tokens"), "secret");
});

test("a damaged entry is reported and kept beside its new value", async (t) => {
  const { store, directory } = openStore(t);
  await store.write("tokens", "secret");
  await store.write("other", "well");
  const file = join(directory, "tokens.sealed");
  const swapped = readFileSync(join(directory, "other.sealed"));
  // The first content is whole and has the right key, but its tag covers the name "other". The
  // second is shorter than a nonce.
  for (const content of [swapped, Buffer.alloc(5)]) {
    writeFileSync(file, content);
    await assert.rejects(store.read("tokens"), { code: "damaged" });
  }
  assert.equal(await store.read("other"), "well");
  await store.write("tokens", "again");
  assert.equal(await store.read("tokens"), "again");
  // Five bytes are what the last round of the loop left there.
  assert.equal(readFileSync(`${file}.damaged`).length, 5);
});
