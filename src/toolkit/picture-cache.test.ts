/*
 * Checks how the picture cache shares, keeps, drops and abandons its work, without real images or
 * a network. A fake source yields its key as bytes, the fake decoder records that text and then
 * waits, and the test ends each decoding by its index. Because reading and decoding go on in
 * promises, the helpers let pending work settle before the next assertion looks at the outcome.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodedSize, PictureCache, type PictureSource } from "./picture-cache.ts";

/**
 * The cache counts four bytes a pixel, so each of these takes 10 * 10 * 4 = 400 and a budget of
 * 800 fits two.
 */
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

/** Lets all work that waits for nothing else run to its end. */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/** A cache with room for two pictures, whose decodings end when the test says so. */
function openCache() {
  const decodings: { name: string; end: (picture: FakePicture | null) => Promise<unknown> }[] = [];
  // The record is pushed only after the bytes have been read as text, so `decodings` is in the
  // order in which decoding began, not that of the holds.
  const cache = new PictureCache<FakePicture>(async (bytes) => {
    const { promise, resolve, reject } = Promise.withResolvers<FakePicture>();
    decodings.push({
      name: await bytes.text(),
      end(picture) {
        if (picture) resolve(picture);
        else reject(new Error("damaged"));
        return settled();
      },
    });
    return promise;
  }, 800);
  // A different `width` makes another cache entry for the same key. The release comes back even
  // while the picture is still undecoded.
  const hold = async (source: PictureSource, listener: (picture: FakePicture | null) => void = () => {}, width = 1) => {
    const release = cache.hold(source, { width, height: 1 }, listener);
    await settled();
    return release;
  };
  return { cache, decodings, hold };
}

const source = (key: string): PictureSource => ({ key, read: async () => new Blob([key]) });

/**
 * The larger factor wins: 384 / 2000 = 0.192 beats 544 / 3000, and 3000 * 0.192 = 576. In the
 * second row 544 / 500 is above 1, so the natural size stays.
 */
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
  const { cache, decodings, hold } = openCache();
  const seen: (FakePicture | null)[] = [];
  const see = (picture: FakePicture | null) => void seen.push(picture);
  const releases = [await hold(source("a"), see), await hold(source("a"), see)];
  await hold(source("a"), () => {}, 2);
  assert.equal(decodings.length, 2);
  const picture = new FakePicture("a");
  await decodings[0]!.end(picture);
  for (const release of releases) release();
  // Calls the cache directly, without settling: the third entry in `seen` proves that a ready
  // picture is handed over synchronously.
  cache.hold(source("a"), { width: 1, height: 1 }, see);
  assert.deepEqual(seen, [picture, picture, picture]);
});

// Counted from the newest, "newest" and "new" fill the 800 bytes, "old" brings 1200 and goes, and
// "held" is over the budget too but has a holder.
test("over the budget the longest unused goes, never one that is held", async () => {
  const { decodings, hold } = openCache();
  const all = ["held", "old", "new", "newest"].map((name) => new FakePicture(name));
  for (const [at, picture] of all.entries()) {
    const release = await hold(source(picture.name));
    await decodings[at]!.end(picture);
    if (picture.name !== "held") release();
  }
  assert.deepEqual(
    all.filter((picture) => picture.closed).map((picture) => picture.name),
    ["old"],
  );
});

test("an evicted picture is read again, and the old one stays open for who still draws it", async () => {
  const { cache, decodings, hold } = openCache();
  const old = new FakePicture("old");
  const release = await hold(source("a"));
  await decodings[0]!.end(old);
  cache.evict("a");
  assert.equal(old.closed, false);
  release();
  assert.equal(old.closed, true);
  await hold(source("a"));
  assert.equal(decodings.length, 2);
});

test("a failure is told and not kept, and few pictures are decoded together", async () => {
  const { decodings, hold } = openCache();
  const seen: (FakePicture | null)[] = [];
  const releases: (() => void)[] = [];
  for (const key of ["a", "b", "c", "d", "e", "f"]) {
    releases.push(await hold(source(key), (picture) => seen.push(picture)));
  }
  // All six are read, but "e" and "f" wait for one of the four decoding places.
  assert.equal(decodings.length, 4);
  // The picture "e" is given up before its turn, as when it is scrolled away.
  releases[4]!();
  await decodings[0]!.end(null);
  assert.deepEqual(seen, [null]);
  assert.equal(decodings[4]!.name, "f");
  // Frees a place: "b", "c" and "d" still keep theirs, and "a" needs the fourth to be decoded
  // anew.
  await decodings[4]!.end(null);
  await hold(source("a"));
  assert.equal(decodings[5]!.name, "a");
});

test("slow pictures hold up no others, and end when their last viewer has gone", async () => {
  /** A source as others build theirs: a class that needs its own fields. */
  class SlowSource implements PictureSource {
    readonly key: string;
    /**
     * A private field isn't carried over by copying, so `read` works only when called on the
     * source object itself.
     */
    readonly #signals: AbortSignal[] = [];
    constructor(key: string) {
      this.key = key;
    }
    get aborted(): readonly boolean[] {
      return this.#signals.map(({ aborted }) => aborted);
    }
    read(signal: AbortSignal): Promise<Blob> {
      this.#signals.push(signal);
      return new Promise(() => {});
    }
  }
  const { decodings, hold } = openCache();
  // Twelve endless reads are more than the four decoding places but fewer than the 32 reading
  // places, so "icon" still gets through.
  const posters = Array.from({ length: 12 }, (_, at) => new SlowSource(`poster ${at}`));
  const releases: (() => void)[] = [];
  for (const poster of posters) releases.push(await hold(poster));
  const second = await hold(posters[0]!);
  await hold(source("icon"));
  assert.deepEqual(
    decodings.map(({ name }) => name),
    ["icon"],
  );

  for (const release of releases) release();
  // The second hold joined the first read of poster 0, hence one signal, still live; poster 1 lost
  // its only holder.
  assert.deepEqual([posters[0]!.aborted, posters[1]!.aborted], [[false], [true]]);
  second();
  await hold(posters[0]!);
  assert.deepEqual(posters[0]!.aborted, [true, false]);
});
