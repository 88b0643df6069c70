import { NetFetchFailure, type NetFetchHandle, type NetWorker } from "../data/net-worker.ts";
import { sha256Hex } from "../formats/hashes.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import type { BrandFeedSnapshot } from "./brand-feed-snapshot.ts";
import type { FeedImage } from "./feed-item.ts";

const TIMEOUT_MS = 15_000;
const MAX_FILES = 150;
/** A poster has some 50 KB; a server that never stops must not fill the memory. */
const MAX_BYTES = 16 * 1024 * 1024;

/** Names the file of a picture, in the cache and in what ships with the brand. */
export function feedImageCacheKey(address: string): string {
  return sha256Hex(address);
}

/** One load, for all who want the same picture at the same time. */
interface SharedImageLoad {
  readonly bytes: Promise<Uint8Array | null>;
  consumers: number;
  /** Ends the request; there is none before it has begun. */
  abort: (() => void) | null;
}

export interface FeedImageRequest {
  /** Null when there is no picture to be had, or after `cancel`. */
  readonly bytes: Promise<Uint8Array | null>;
  cancel(): void;
}

/**
 * Gets the bytes of the feed's pictures: from what ships with the brand, from the files of the cache, or from
 * their server. A load ends early when nobody waits for it any more.
 */
export class FeedImageLoader {
  readonly #netWorker: Pick<NetWorker, "get">;
  readonly #directory: string | null;
  readonly #loads = new Map<string, SharedImageLoad>();

  /** Without a `directory` no picture is kept. */
  constructor(netWorker: Pick<NetWorker, "get">, directory: string | null = null) {
    this.#netWorker = netWorker;
    this.#directory = directory;
  }

  request(image: FeedImage, snapshot: BrandFeedSnapshot | null): FeedImageRequest {
    const key = feedImageCacheKey(image.urlText);
    const load = this.#loads.get(key) ?? this.#startLoad(image.urlText, key, snapshot);
    load.consumers++;
    const { promise, resolve, reject } = Promise.withResolvers<Uint8Array | null>();
    // Whoever only asks ahead doesn't await the bytes, and hears of no failure.
    promise.catch(() => {});
    let isWaiting = true;
    const settle = (finish: () => void) => {
      if (isWaiting) finish();
      isWaiting = false;
    };
    load.bytes.then(
      (bytes) => settle(() => resolve(bytes)),
      (error) => settle(() => reject(error)),
    );
    const cancel = () => {
      if (!isWaiting) return;
      settle(() => resolve(null));
      if (--load.consumers > 0) return;
      if (this.#loads.get(key) === load) this.#loads.delete(key);
      load.abort?.();
    };
    return { bytes: promise, cancel };
  }

  #startLoad(address: string, key: string, snapshot: BrandFeedSnapshot | null): SharedImageLoad {
    const { promise, resolve, reject } = Promise.withResolvers<Uint8Array | null>();
    const load: SharedImageLoad = { bytes: promise, consumers: 0, abort: null };
    this.#loads.set(key, load);
    promise.catch(() => {});
    // A microtask later: by then the first consumer has been counted.
    void Promise.resolve()
      .then(() => this.#fetch(load, address, key, snapshot))
      .finally(() => {
        if (this.#loads.get(key) === load) this.#loads.delete(key);
      })
      .then(resolve, reject);
    return load;
  }

  async #fetch(
    load: SharedImageLoad,
    url: string,
    key: string,
    snapshot: BrandFeedSnapshot | null,
  ): Promise<Uint8Array | null> {
    const shipped = await snapshot?.picture(key);
    if (shipped) return shipped;
    if (load.consumers === 0) return null;
    const cache = this.#directory === null ? null : { directory: this.#directory, fileName: key, maxFiles: MAX_FILES };
    const request: NetFetchHandle = this.#netWorker.get({ url, timeoutMs: TIMEOUT_MS, byteLimit: MAX_BYTES, cache });
    load.abort = () => request.cancel();
    try {
      const { status, body } = await request.result;
      return status === 200 && body.length > 0 ? body : null;
    } catch (error) {
      if (error instanceof NetFetchFailure) return null;
      throw error;
    }
  }
}

/** A picture of the feed for the kit's components. The same one at the same size is decoded once. */
export class FeedImageProvider implements PictureSource {
  readonly key: string;
  readonly #image: FeedImage;
  readonly #loader: FeedImageLoader;
  readonly #snapshot: BrandFeedSnapshot | null;

  constructor(image: FeedImage, loader: FeedImageLoader, snapshot: BrandFeedSnapshot | null) {
    this.key = image.urlText;
    this.#image = image;
    this.#loader = loader;
    this.#snapshot = snapshot;
  }

  async read(signal: AbortSignal): Promise<Blob> {
    const request = this.#loader.request(this.#image, this.#snapshot);
    signal.addEventListener("abort", () => request.cancel());
    const bytes = await request.bytes;
    if (!bytes) throw new Error(`feed image unavailable: ${this.key}`);
    return new Blob([bytes as Uint8Array<ArrayBuffer>]);
  }
}
