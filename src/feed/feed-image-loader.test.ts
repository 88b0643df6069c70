/*
 * Checks how the image loader shares, cancels and avoids requests. The loader gets a fake network
 * that records each request and leaves it open until the test answers it, so a test chooses what
 * happens while a picture is still under way. A load begins a few microtasks after it is asked
 * for; tests therefore await started() before they look at the requests.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NetFetchFailure, type NetFetchRequest, type NetFetchResponse } from "../data/net-worker.ts";
import { BrandFeedSnapshot } from "./brand-feed-snapshot.ts";
import { FeedImageLoader, feedImageCacheKey } from "./feed-image-loader.ts";
import { FeedImage } from "./feed-item.ts";

const image = new FeedImage({ urlText: "https://a.example/A.webp", width: null, height: null });

/** A loader whose requests end when the test says so. */
function openLoader() {
  const requests: { request: NetFetchRequest; answer: (response: Partial<NetFetchResponse>) => void }[] = [];
  let cancelled = 0;
  const loader = new FeedImageLoader(
    {
      get(request) {
        const { promise, resolve, reject } = Promise.withResolvers<NetFetchResponse>();
        requests.push({ request, answer: (response) => resolve({ status: 200, ...response } as NetFetchResponse) });
        const cancel = () => {
          cancelled++;
          // This is the failure that the loader turns into null; another kind of error would
          // reject the bytes.
          reject(new NetFetchFailure("cancelled"));
        };
        return { result: promise, cancel };
      },
    },
    "/pictures",
  );
  return { loader, requests, cancelledCount: () => cancelled };
}
/**
 * setImmediate fires after the pending microtasks, and by then the loader has called get.
 */
const started = () => new Promise((resolve) => setImmediate(resolve));

test("all who want a picture share one request, which goes on while one of them waits", async () => {
  const { loader, requests, cancelledCount } = openLoader();
  const [first, second] = [loader.request(image, null), loader.request(image, null)];
  await started();
  // One of two consumers leaves, so the count falls from 2 to 1 and the request goes on.
  first.cancel();
  const body = new Uint8Array([1]);
  requests[0]!.answer({ body });
  assert.deepEqual([await first.bytes, await second.bytes], [null, body]);
  // The bytes have already been delivered, so this late cancel changes nothing and the count of
  // cancelled requests stays 0.
  second.cancel();
  assert.deepEqual([requests.length, cancelledCount()], [1, 0]);
  const { directory, fileName, maxFiles } = requests[0]!.request.cache!;
  assert.deepEqual([directory, fileName, maxFiles], ["/pictures", feedImageCacheKey(image.urlText), 150]);
  assert.match(fileName, /^[0-9a-f]{64}$/);
});

test("a request that nobody waits for any more ends, and the next one begins anew", async () => {
  const { loader, requests, cancelledCount } = openLoader();
  const both = [loader.request(image, null), loader.request(image, null)];
  await started();
  for (const request of both) request.cancel();
  // The second cancel removed the load from the loader's map at once, so this call can't join the
  // ended request.
  const again = loader.request(image, null);
  await started();
  assert.deepEqual([requests.length, cancelledCount()], [2, 1]);
  // A body that comes with a status other than 200 is no picture.
  requests[1]!.answer({ status: 404, body: new Uint8Array([1]) });
  assert.equal(await again.bytes, null);
  // Cancelled before the load has begun: it finds no consumers and returns without calling get, so
  // there are still two requests.
  loader.request(image, null).cancel();
  await started();
  assert.equal(requests.length, 2);
});

test("pictures that ship with the brand need no request, the best kind first", async () => {
  const { loader, requests } = openLoader();
  const key = feedImageCacheKey(image.urlText);
  // The png comes first in the map and the jpg is still chosen, so the order of the files doesn't
  // decide. The one in the subfolder isn't taken.
  const files = new Map([
    [`brand/feed/images/${key}.png`, new Uint8Array([1])],
    [`brand/feed/images/${key}.jpg`, new Uint8Array([2])],
    [`brand/feed/images/other/${key}.jpg`, new Uint8Array([3])],
  ]);
  const assets = {
    readAsset: async (name: string) => files.get(name) ?? null,
    listAssets: async () => [...files.keys()],
  };
  const snapshot = new BrandFeedSnapshot(assets, { dir: "feed", languages: ["en", "de"] });
  assert.deepEqual(await loader.request(image, snapshot).bytes, new Uint8Array([2]));
  assert.equal(requests.length, 0);
  assert.deepEqual(snapshot.languageCandidates("pt_BR", ["zh"]), ["pt-BR", "pt", "en", "zh"]);
  // A language that is both wanted and a fallback is listed once.
  assert.deepEqual(snapshot.languageCandidates("en", ["en"]), ["en"]);
  assert.equal(await snapshot.entryFor("en"), null);
});
