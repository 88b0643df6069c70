import { type FeedClient, languageQuery } from "../../feed/feed-client.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { parseFeedPage } from "../../feed/feed-page.ts";

/** Titles that match what somebody is typing, each once; none for adults, and none when they can't be had. */
export async function relatedTitlesFor(
  client: Pick<FeedClient, "getJson">,
  query: string,
  language: string,
): Promise<readonly FeedItem[]> {
  const text = query.trim();
  if (text === "") return [];
  try {
    const reply = await client.getJson("search", { q: text, limit: "10", ...languageQuery(language) });
    const items = parseFeedPage(reply).items.filter(({ adult }) => !adult);
    return [...new Map(items.map((item) => [item.id, item])).values()];
  } catch {
    return [];
  }
}
