import assert from "node:assert/strict";
import { test } from "node:test";
import { decodedSize, PictureCache, type PictureSource } from "./picture-cache.ts";

class FakePicture {
  readonly width = 10;
  readonly height = 10;
  readonly name: string;
  closed = false;

  constructor(name: string) {
    this.name = name;
  }

  close(): void {
    this.closed = true;
  }
}

/** A cache with room for two pictures, whose decodings end when the test says so. */
function openCache() {
  const decodings: { source: PictureSource; end: (picture: FakePicture | null) => Promise<void> }[] = [];
  const cache = new PictureCache<FakePicture>((source) => {
    const { promise, resolve, reject } = Promise.withResolvers<FakePicture>();
    decodings.push({
      source,
      async end(picture) {
        if (picture) resolve(picture);
        else reject(new Error("damaged"));
        for (let i = 0; i < 5; i++) await Promise.resolve();
      },
    });
    return promise;
  }, 800);
  return { cache, decodings };
}

const source = (key: string, width = 1): PictureSource => ({
  key,
  read: async () => new Blob(),
  cover: { width, height: 1 },
});

const sizes: [what: string, natural: [number, number], cover: [number, number], expected: [number, number]][] = [
  ["makes a large picture just cover the box", [2000, 3000], [384, 544], [384, 576]],
  ["never enlarges", [1000, 500], [384, 544], [1000, 500]],
];
for (const [what, [w, h], [cw, ch], [width, height]] of sizes) {
  test(`decoding ${what}`, () => {
    assert.deepEqual(decodedSize({ width: w, height: h }, { width: cw, height: ch }), { width, height });
  });
}

test("one decoding serves all who want the same size, and is there at once afterwards", async () => {
  const { cache, decodings } = openCache();
  const seen: (FakePicture | null)[] = [];
  cache.hold(source("a"), (picture) => seen.push(picture))();
  const releases = [1, 2].map(() => cache.hold(source("a"), (picture) => seen.push(picture)));
  cache.hold(source("a", 2), () => {});
  assert.equal(decodings.length, 2);
  const picture = new FakePicture("a");
  await decodings[0]!.end(picture);
  for (const release of releases) release();
  cache.hold(source("a"), (found) => seen.push(found));
  assert.deepEqual(seen, [picture, picture, picture]);
});

test("over the budget the longest unused goes, never one that is held", async () => {
  const { cache, decodings } = openCache();
  const all = ["held", "old", "new", "newest"].map((name) => new FakePicture(name));
  for (const [at, picture] of all.entries()) {
    const release = cache.hold(source(picture.name), () => {});
    await decodings[at]!.end(picture);
    if (picture.name !== "held") release();
  }
  assert.deepEqual(
    all.filter((picture) => picture.closed).map((picture) => picture.name),
    ["old"],
  );
});

test("an evicted picture is read again, and the old one stays open for who still draws it", async () => {
  const { cache, decodings } = openCache();
  const old = new FakePicture("old");
  const release = cache.hold(source("a"), () => {});
  await decodings[0]!.end(old);
  cache.evict("a");
  assert.equal(old.closed, false);
  release();
  assert.equal(old.closed, true);
  cache.hold(source("a"), () => {});
  assert.equal(decodings.length, 2);
});

test("a failure is told and not kept, and few pictures are decoded together", async () => {
  const { cache, decodings } = openCache();
  const seen: (FakePicture | null)[] = [];
  const releases = ["a", "b", "c", "d", "e", "f"].map((key) =>
    cache.hold(source(key), (picture) => seen.push(picture)),
  );
  assert.equal(decodings.length, 4);
  // Scrolled away before its turn.
  releases[4]!();
  await decodings[0]!.end(null);
  assert.deepEqual(seen, [null]);
  assert.equal(decodings[4]!.source.key, "f");
  await decodings[4]!.end(null);
  cache.hold(source("a"), () => {});
  assert.equal(decodings[5]!.source.key, "a");
});
