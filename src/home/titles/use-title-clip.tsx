import { useEffect, useState } from "react";
import type { FeedClient } from "../../feed/feed-client.ts";
import type { FeedItem, FeedPreview } from "../../feed/feed-item.ts";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";

/** A title's short clip, which the service is asked for where the title came without; undefined until that is known. */
export function useTitleClip(client: FeedClient, item: FeedItem, language: string): FeedPreview | null | undefined {
  const [clip, setClip] = useState<FeedPreview | null | undefined>(item.preview ?? undefined);
  useEffect(() => {
    if (item.preview) return;
    let isHere = true;
    client
      .preview(item, language)
      .catch((error: unknown) => {
        debugPrint(`feed detail ${item.id}: preview none (${errorText(error)})`);
        return null;
      })
      .then((found) => isHere && setClip(found));
    return () => {
      isHere = false;
    };
  }, [client, item, language]);
  return clip;
}
