/*
 * Turns the player's snapshots into brand events, and the first start of a source into a member
 * event. `follow` reports changes of status and notes what has begun; `seek` and `leave` depend on
 * those notes. The content comes from a callback that is asked anew for each event, so `leave` has
 * to be called before that callback answers with the next source, or the closing pause would name
 * the wrong one.
 */
import { recordMemberEvent } from "../base/member-events.ts";
import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import type { FeedEpisode } from "../feed/feed-page.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { type BrandEventType, emitBrandEvent } from "../reporting/brand-events.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { PlaybackSource } from "./playback-source.ts";
import type { PlayerSnapshot, PlayerStatus } from "./player-snapshot.ts";

interface PlayedContent {
  readonly source: PlaybackSource;
  readonly episode: FeedEpisode | null;
  /** The title to which the episode belongs. */
  readonly seriesId: string | null;
}

interface ContentEvent {
  readonly progress?: number;
  readonly extra?: Readonly<Record<string, unknown>>;
}

/**
 * Other statuses don't replace `#lastStatus`: playing, idle and playing again makes one
 * `contentPlay`, not two.
 */
const lasting: readonly PlayerStatus[] = ["playing", "paused", "ended", "error"];

/** Reports what is played: its beginning, its pauses, its end. */
export class ContentReports {
  readonly #content: () => PlayedContent;
  readonly #clock: Clock;
  #hasStarted = false;
  #lastStatus: PlayerStatus | null = null;
  /** Whether the playback was begun in incognito: then nothing that follows is reported either. */
  #wasSuppressed = false;

  constructor(content: () => PlayedContent, clock: Clock) {
    this.#content = content;
    this.#clock = clock;
  }

  follow(snapshot: PlayerSnapshot): void {
    const { status, error } = snapshot;
    if (status === this.#lastStatus) return;
    if (status === "playing") {
      if (!this.#hasStarted) this.#recordMediaPlayed();
      this.#hasStarted = true;
      // Read again at each reported `playing`, so a resume after a pause decides anew for the
      // events that follow it.
      this.#wasSuppressed = isReportingSuppressed();
      this.#report("contentPlay", snapshot);
    } else if (status === "error") {
      this.#report("contentError", snapshot, { extra: { error: error?.kind ?? "unknown" } });
    } else if (this.#hasStarted && status === "paused") this.#report("contentPause", snapshot);
    else if (this.#hasStarted && status === "ended") this.#report("contentComplete", snapshot);
    if (lasting.includes(status)) this.#lastStatus = status;
  }

  seek(snapshot: PlayerSnapshot, target: number): void {
    const { position } = snapshot;
    if (!this.#hasStarted || target === position) return;
    // The snapshot must be from before the jump. Going from 1500.7 to 3000.2 gives 1500 and 3000
    // here, while `progress` keeps 3000.2.
    const extra = { from_ms: Math.trunc(position), to_ms: Math.trunc(target) };
    this.#report("contentSeek", snapshot, { progress: target, extra });
  }

  /** Called when this source isn't watched any longer. The next one begins anew. */
  leave(snapshot: PlayerSnapshot): void {
    // Closes a `contentPlay` that is still open. A snapshot already in error gets no pause, even
    // if `follow` hasn't seen it.
    if (this.#lastStatus === "playing" && snapshot.status !== "error") this.#report("contentPause", snapshot);
    this.#hasStarted = false;
    this.#lastStatus = null;
  }

  /** One title counts once a day. */
  #recordMediaPlayed(): void {
    const { showId } = this.#content().source;
    if (!showId || isReportingSuppressed()) return;
    // Nothing here looks for repeats: a second start on the same day just gives the same key.
    recordMemberEvent("media_played", `${showId}_${formatIsoDate(this.#clock.now(), "date")}`);
  }

  #report(type: BrandEventType, { duration, position }: PlayerSnapshot, event: ContentEvent = {}): void {
    const incognito = type !== "contentPlay" && this.#wasSuppressed;
    const build = () => {
      const { source, episode, seriesId } = this.#content();
      const number = source.episode ?? episode?.number ?? null;
      // A clip of 60,000 that ends at 59,800 reports 60,000. With an unknown duration of 0 the
      // position is used.
      const atEnd = type === "contentComplete" && duration > 0;
      return {
        type,
        page: "player",
        contentId: source.showId,
        contentType: source.kind,
        duration: duration > 0 ? duration : null,
        progress: event.progress ?? (atEnd ? duration : position),
        episode: number,
        extra: {
          ...event.extra,
          ...(seriesId !== null && number !== null && { series_id: seriesId }),
          ...(number !== null && { episode: number }),
        },
      };
    };
    emitBrandEvent(build, { incognito });
  }
}
