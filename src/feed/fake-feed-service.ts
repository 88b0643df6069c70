import { parseUri, queryParametersOf } from "../formats/uri.ts";
import type { HttpClient, HttpRequest, HttpResponse } from "../platform/http.ts";
import type { Clock } from "../toolkit/clock.ts";
import { FeedClient } from "./feed-client.ts";

/** What a path answers: JSON, its text, a status that refuses, or a promise of one of these. */
type Answer = unknown;

/** A feed service for tests, which answers as they say. */
export class FakeFeedService implements Pick<HttpClient, "send"> {
  /** Path and query of every request: "items?channel=films&limit=18&lang=en". */
  readonly requests: string[] = [];
  /** By path; those without an answer refuse. */
  readonly answers = new Map<string, (query: ReadonlyMap<string, string>) => Answer>();

  clientFor(clock: Clock): FeedClient {
    const baseAddress = parseUri("https://feed.example/v1/")!;
    return new FeedClient({ http: this, clock, baseAddress, platform: "android" });
  }

  async send({ url }: HttpRequest): Promise<HttpResponse> {
    const path = url.slice("https://feed.example/v1/".length);
    this.requests.push(path);
    const answer = await this.answers.get(path.split("?")[0]!)?.(queryParametersOf(parseUri(url)!));
    const status = answer === undefined ? 503 : typeof answer === "number" ? answer : 200;
    const text = typeof answer === "string" ? answer : JSON.stringify(answer);
    return { status, reason: "", headers: [], text: async () => text, close() {} } as unknown as HttpResponse;
  }
}

export function feedPage(ids: readonly string[], nextCursor: string | null = null): Readonly<Record<string, unknown>> {
  return { items: ids.map((id) => ({ id, title: `Title ${id}`, kind: "movie" })), next_cursor: nextCursor };
}
