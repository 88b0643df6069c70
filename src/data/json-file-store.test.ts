/*
 * Checks when the JSON store writes, in which order, and what it does with files and documents
 * that fail. Most tests write to a real folder while a fake clock drives the timers, so `pass` has
 * to wait for both. `supply` notes the moment at which a write asks for its document, which is how
 * the tests count and time the writes.
 */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { Files } from "../platform/files.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { JsonFileStore, readJsonFile } from "./json-file-store.ts";

function openStore(t: TestContext) {
  const { files, folder } = openTestPlatform(t);
  const path = `${folder}/state/list.json`;
  const clock = new FakeClock();
  const lifecycle = new AppLifecycle();
  const errors: unknown[] = [];
  /** When each write took its document, in seconds. */
  const writes: number[] = [];
  let running: Promise<void> | null = null;
  const watched: Pick<Files, "writeAtomic"> = {
    async writeAtomic(path, content) {
      // Overlapping writes are only ruled out while the app is visible; a hidden one hands over
      // its last write without waiting for the earlier one.
      if (lifecycle.isVisible) assert.equal(running, null, "two writes at once");
      running = files.writeAtomic(path, content);
      await running.finally(() => (running = null));
    },
  };
  /** Moves the clock, and waits for the real disk whenever a write runs. */
  async function pass(seconds: number) {
    // Steps of 100 ms let a write that a timer started finish before the clock moves on.
    for (let i = 0; i < seconds * 10; i++) {
      await clock.advance(100);
      await running;
    }
  }
  const store = new JsonFileStore(path, { files: watched, clock, lifecycle, onError: (error) => errors.push(error) });
  const supply = (value: unknown) => () => {
    writes.push(clock.elapsed() / 1000);
    return value;
  };
  const read = () => readJsonFile(files, path);
  return { store, pass, lifecycle, errors, writes, supply, read, path };
}

/**
 * The burst is written 2 s after its last change, at 1 + 2 = 3. Changes every 1.5 s keep
 * restarting the 2 s timer, so the 10 s limit writes at 10; the change at 10.5 then starts anew
 * and is written at 12.5.
 */
const cases: [what: string, changes: number[], writes: number[]][] = [
  ["a burst", [0, 0.1, 0.5, 1], [3]],
  ["changes that don't stop", [0, 1.5, 3, 4.5, 6, 7.5, 9, 10.5], [10, 12.5]],
  ["separate changes", [0, 5], [2, 7]],
];
for (const [what, changes, expected] of cases) {
  test(`${what}: written ${expected.join(" and ")} s after the first change`, async (t) => {
    const { store, pass, writes, supply, read } = openStore(t);
    for (const [index, at] of changes.entries()) {
      await pass(at - (changes[index - 1] ?? 0));
      store.schedule(supply({ index }));
    }
    await pass(15);
    assert.deepEqual(writes, expected);
    // A supplier that answers null writes nothing, but `flush` still waits for all earlier writes,
    // so the file is complete when it is read.
    await store.flush(() => null);
    assert.deepEqual(await read(), { index: changes.length - 1 });
  });
}

test("a pause writes what waits, in order, and nothing twice", async (t) => {
  const { store, pass, lifecycle, writes, supply, read } = openStore(t);
  store.schedule(supply({ id: 7212345678901234567n, list: [1] }));
  // `flush` has taken its supplier when it returns, so the next `schedule` doesn't replace the
  // first document.
  void store.flush();
  store.schedule(supply([2]));
  await lifecycle.pause();
  assert.deepEqual(await read(), [2]);
  await lifecycle.resume();
  // The write has removed its pause listener, so a second pause finds nothing to do.
  await lifecycle.pause();
  store.schedule(supply([3]));
  store.cancelTimers();
  await pass(15);
  assert.equal(writes.length, 2);
});

test("an app that ends doesn't wait for its earlier write before it hands over the last one", async () => {
  const handedOver: unknown[] = [];
  const lifecycle = new AppLifecycle();
  const files = {
    writeAtomic(_: string, content: unknown) {
      handedOver.push(content);
      // Never settles, so the second document can only arrive if its write doesn't wait for the
      // end of the first. For the same reason the pause isn't awaited below.
      return new Promise<void>(() => {});
    },
  };
  const store = new JsonFileStore("list.json", { files, clock: new FakeClock(), lifecycle });
  store.schedule(() => [1]);
  void store.flush();
  store.schedule(() => [2]);
  void lifecycle.pause();
  await setImmediate();
  assert.deepEqual(handedOver, ["[1]", "[2]"]);
});

test("a damaged file is put aside before the next save, and one that can't be read stays", async (t) => {
  const { store, errors, read, path } = openStore(t);
  await store.flush(() => [1]);
  writeFileSync(path, '{"list": [1, 2');
  // Reading is what renames the damaged file; the next `flush` then writes to a free path.
  assert.equal(await read(), null);
  await store.flush(() => [2]);
  assert.deepEqual([await read(), readFileSync(`${path}.damaged`, "utf8")], [[2], '{"list": [1, 2']);

  const brokenDisk = { readText: () => Promise.reject(new Error("input/output error")) } as unknown as Files;
  // A failed read notes the path in a set that all stores of the module share. The next `flush`
  // therefore reports an error and leaves "[2]" in place.
  assert.equal(await readJsonFile(brokenDisk, path), null);
  await store.flush(() => [3]);
  assert.deepEqual([errors.length, readFileSync(path, "utf8")], [1, "[2]"]);
});

test("a write that fails is reported, keeps the file and doesn't stop the next one", async (t) => {
  const { store, errors, read, path } = openStore(t);
  // Nothing was scheduled, so there is no supplier and neither a write nor an error.
  await store.flush();
  await store.flush(() => ({ good: true }));
  const circle: unknown[] = [];
  circle.push(circle);
  // The circle fails while it is turned into text, before the file is touched.
  await store.flush(() => circle);
  // A directory with this name makes `writeAtomic` fail, the second of the two errors.
  mkdirSync(`${path}.tmp`);
  await store.flush(() => ({ good: false }));
  assert.equal(errors.length, 2);
  assert.deepEqual(await read(), { good: true });
});
