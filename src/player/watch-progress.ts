import { recordOf } from "../base/record.ts";

/** Where the progress of a title is kept: for a series by its episode's number. */
export function watchProgressKey(contentId: string, episode: number | null = null): string {
  return `c:${contentId}#${episode ?? ""}`;
}

interface WatchProgressFields {
  readonly key: string;
  /** Milliseconds, as `duration` is. */
  readonly position: number;
  /** 0 while nobody knows it. */
  readonly duration: number;
  /** Milliseconds since 1970. */
  readonly updatedAt: number;
  /** The title that was watched; null for files and pages. */
  readonly showId: string | null;
  readonly episode: number | null;
  readonly title: string | null;
  readonly finished: boolean;
}

/** How far somebody has watched one thing. */
export class WatchProgress extends recordOf<WatchProgressFields>() {
  /** 0 to 1. */
  get fraction(): number {
    const duration = Math.trunc(this.duration);
    return duration < 1 ? 0 : Math.min(Math.max(Math.trunc(this.position) / duration, 0), 1);
  }

  /** Takes JSON whose integers are `bigint`s. */
  static fromJson(json: unknown): WatchProgress | null {
    const { k: key, p: position, d: duration, t: at, c: showId, e: episode, n: title, f } = (json ?? {}) as Stored;
    if (typeof key !== "string" || typeof position !== "bigint" || position <= 0n) return null;
    if (typeof duration !== "bigint" || typeof at !== "bigint") return null;
    return new WatchProgress({
      key,
      position: Number(position),
      duration: Number(duration),
      updatedAt: Number(at),
      showId: typeof showId === "string" ? showId : null,
      episode: typeof episode === "bigint" ? Number(episode) : null,
      title: typeof title === "string" ? title : null,
      finished: f === 1n || f === 1,
    });
  }

  toJson(): unknown {
    return {
      k: this.key,
      p: Math.trunc(this.position),
      d: Math.trunc(this.duration),
      t: this.updatedAt,
      c: this.showId ?? undefined,
      e: this.episode ?? undefined,
      n: this.title ?? undefined,
      f: this.finished ? 1 : undefined,
    };
  }
}

type Stored = Readonly<Partial<Record<"k" | "p" | "d" | "t" | "c" | "e" | "n" | "f", unknown>>>;
