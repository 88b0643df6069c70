import { AgeGate, isAgeAttestationValid } from "../account/age-gate.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { NetWorker } from "../data/net-worker.ts";
import { parseUri } from "../formats/uri.ts";
import type { Platform } from "../platform/platform.ts";
import { EngineHost } from "../tabs/engine-host.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { ValueListenable } from "../toolkit/change-notifier.ts";
import type { Clock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import { BrandFeedSnapshot } from "./brand-feed-snapshot.ts";
import { ChannelFeedController } from "./channel-feed-controller.ts";
import { FeedCache } from "./feed-cache.ts";
import { FeedClient } from "./feed-client.ts";
import { FeedImageLoader, FeedImageProvider } from "./feed-image-loader.ts";
import type { FeedImage } from "./feed-item.ts";

/** What the screens of the content feed need of it. */
export interface Feed {
  readonly client: FeedClient;
  /** Null where the app has no directory for its files. */
  readonly cache: FeedCache | null;
  /** Whether the person may see what is for adults. */
  readonly adultAllowed: ValueListenable<boolean>;
  /**
   * A new controller of channels and titles, not started yet. One with a preferred channel stores nothing for the next
   * start, which begins with what the home page has shown.
   */
  openChannels(language: string, preferredChannel?: string | null): ChannelFeedController;
  picture(image: FeedImage | null): PictureSource | null;
}

export interface FeedOptions {
  readonly platform: Platform;
  readonly netWorker: NetWorker;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
  /** For the app's own files. */
  readonly filesDir: string | null;
  /** "zh-CN" or "en": what the first screen will want is asked for at once. */
  readonly language: string;
}

const adultAllowed: ValueListenable<boolean> = {
  get value() {
    return isAgeAttestationValid(AgeGate.instance);
  },
  subscribe: AgeGate.instance.subscribe,
};

/** Null when the brand has no feed. */
export function startFeed(options: FeedOptions): Feed | null {
  const { feedEndpoint, feedSnapshot } = BrandPack.current;
  const baseAddress = feedEndpoint && parseUri(feedEndpoint);
  if (!baseAddress) return null;
  const { platform, netWorker, clock, lifecycle, filesDir, language } = options;
  const client = new FeedClient({ http: platform.http, clock, baseAddress, platform: "android" });
  const files = { files: platform.files, netWorker, clock, lifecycle };
  const cache = filesDir === null ? null : new FeedCache(`${filesDir}/feed_cache.json`, files);
  const snapshot = feedSnapshot && new BrandFeedSnapshot(platform, feedSnapshot);
  const images = cache?.images ?? new FeedImageLoader(netWorker);
  logFailure(client.prefetchStart(language), "feed prefetch: ");
  // Reads the stored titles now, so that the first home page is drawn with them.
  void cache?.document;
  const save = async () => {
    client.flushEvents();
    await cache?.flush();
  };
  lifecycle.onPause(save);
  lifecycle.onDetach(save);
  return {
    client,
    cache,
    adultAllowed,
    openChannels: (wanted, preferredChannel = null) =>
      new ChannelFeedController({
        client,
        language: wanted,
        snapshot,
        cache: preferredChannel === null ? cache : null,
        clock,
        adultAllowed,
        network: EngineHost.instance,
        preferredChannel,
      }),
    picture: (image) => image && new FeedImageProvider(image, images, snapshot),
  };
}
