/*
 * Turns the ads of two home page placements into inserts for the list of titles, each with a fixed
 * position and height. Every row watches its own visibility and reports its ad to the shared
 * AdHostState, which also takes the taps and closes.
 */
import { useEffect, useRef } from "react";
import { FeedAdCard } from "../feed/ads/ad-cards.tsx";
import type { PlacementItem } from "../feed/ads/placement.ts";
import type { Feed } from "../feed/feed.ts";
import { FeedImage } from "../feed/feed-item.ts";
import type { AdHostState } from "./ad-host-state.ts";
import type { FeedInsert } from "./titles/feed-list.tsx";

const HEIGHT = 96;
/** How many rows of titles come first. */
const ROWS_BEFORE = { "home.feed": 3, "home.banner": 8 } as const;

/** The ads that stand among the titles. */
export function adRows(ads: AdHostState, feed: Feed): readonly FeedInsert[] {
  // The slot is part of the key, so one ad id in both placements still gives two different keys.
  return (["home.feed", "home.banner"] as const).flatMap((slot) =>
    ads.itemsFor(slot).map((item) => ({
      key: `${slot} ${item.id}`,
      afterRows: ROWS_BEFORE[slot],
      height: HEIGHT,
      render: () => <AdRow ads={ads} feed={feed} item={item} />,
    })),
  );
}

function AdRow({ ads, feed, item }: { ads: AdHostState; feed: Feed; item: PlacementItem }) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Rows are drawn long before they can be seen.
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (!entry!.isIntersecting) return;
        // One sighting is enough. A row that mounts again may call once more, but
        // scheduleImpression skips an ad it has already reported.
        observer.disconnect();
        ads.scheduleImpression(item);
      },
      { threshold: 0.5 },
    );
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [ads, item]);
  return (
    <div ref={element}>
      <FeedAdCard
        title={item.title}
        image={feed.picture(FeedImage.fromJson({ url: item.imageUrl }))}
        onTap={() => ads.clickAd(item)}
        onClose={() => ads.closeAd(item)}
      />
    </div>
  );
}
