import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import { type Clock, systemClock, type Timer } from "../../toolkit/clock.ts";
import type { DriveApi, PhotoMonth } from "../drive-api.ts";
import type { DriveFile } from "../drive-file.ts";

const PAGE = 200;
/** While photos arrive, the months are read again no more often than this. */
const NEWS_MS = 2_000;
/** How long it waits after a page that couldn't be read, and after many of them. */
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 15_000;

/** What is known of the photos of a month. */
interface MonthPhotos {
  readonly files: readonly DriveFile[];
  /** Where its next page begins; null after the last one. */
  readonly cursor: string | null;
  readonly state: "waiting" | "loading" | "failed";
}

const nothing: MonthPhotos = { files: [], cursor: null, state: "waiting" };

/** A place among the photos of a month, from 0. */
export interface PhotoPlace {
  readonly month: string;
  readonly index: number;
}

/**
 * All photos of the drive by the months in which they were taken. Which months there are is read at once, their photos
 * only when somebody looks at them.
 */
export class PhotoTimeline extends ChangeNotifier {
  readonly #api: Pick<DriveApi, "fetchPhotoTimeline" | "recentFiles">;
  #months: readonly PhotoMonth[] | null = null;
  #error: unknown = null;
  /** Whether the last load has failed. */
  #isOutOfDate = false;
  #run = 0;
  /** Months begin where the person was when they were read. */
  #timeZoneOffset = 0;
  /** A new map with each load: answers to an earlier load change only the old map. */
  #photos = new Map<string, MonthPhotos>();
  /** The photos of earlier loads, which are shown until the new ones are there. */
  #oldPhotos: ReadonlyMap<string, MonthPhotos> = this.#photos;
  #wanted: readonly PhotoPlace[] = [];
  readonly #clock: Clock;
  #nextTry: Timer | null = null;
  #nextPauseMs = FIRST_PAUSE_MS;
  #nextNews: Timer | null = null;

  constructor(api: Pick<DriveApi, "fetchPhotoTimeline" | "recentFiles">, clock: Clock = systemClock) {
    super();
    this.#api = api;
    this.#clock = clock;
    this.onDispose(() => {
      this.#nextTry?.cancel();
      this.#nextNews?.cancel();
    });
    void this.load();
  }

  /** Null until they have been read. */
  get months(): readonly PhotoMonth[] | null {
    return this.#months;
  }

  /** Why the last load failed; null when it didn't. */
  get error(): unknown {
    return this.#error;
  }

  /** Undefined while it isn't there. */
  photoAt({ month, index }: PhotoPlace): DriveFile | undefined {
    return this.#photos.get(month)?.files[index] ?? this.#oldPhotos.get(month)?.files[index];
  }

  /** Called when more photos have come: they appear in a moment. */
  expectNews(): void {
    this.#nextNews ??= this.#clock.after(NEWS_MS, () => {
      this.#nextNews = null;
      void this.load({ isQuiet: true });
    });
  }

  /** Reads everything anew. The old photos stay until the new ones are there. When a quiet load fails, nothing changes. */
  async load(options: { isQuiet?: boolean } = {}): Promise<void> {
    const run = ++this.#run;
    const isQuiet = (this.#months !== null || this.#error !== null) && options.isQuiet === true;
    if (!isQuiet) {
      this.#error = null;
      this.notify();
    }
    const timeZoneOffset = -new Date().getTimezoneOffset();
    try {
      const months = await this.#api.fetchPhotoTimeline(timeZoneOffset);
      if (run !== this.#run) return;
      this.#months = months;
      this.#error = null;
      this.#timeZoneOffset = timeZoneOffset;
      const read = this.#photos.entries().filter(([, { files }]) => files.length > 0);
      this.#oldPhotos = new Map([...this.#oldPhotos, ...read]);
      this.#photos = new Map();
      this.#isOutOfDate = false;
    } catch (error) {
      if (run !== this.#run) return;
      this.#isOutOfDate = true;
      this.#tryLater();
      if (isQuiet) return;
      this.#error = error ?? new Error("unknown error");
    }
    this.notify();
    this.#loadWanted();
  }

  /** Takes the last photo of each month that somebody looks at: the months are read up to there, page by page. */
  want(places: readonly PhotoPlace[]): void {
    this.#wanted = places;
    this.#loadWanted();
  }

  #loadWanted(): void {
    if (this.disposed) return;
    for (const { month, index } of this.#wanted) {
      const known = this.#photos.get(month);
      if (!known) void this.#loadPage(month, nothing);
      else if (index >= known.files.length && known.state === "waiting" && known.cursor !== null) {
        void this.#loadPage(month, known);
      }
    }
  }

  async #loadPage(month: string, known: MonthPhotos): Promise<void> {
    const photos = this.#photos;
    photos.set(month, { ...known, state: "loading" });
    try {
      const { items, nextCursor } = await this.#api.recentFiles({
        category: "image",
        month,
        timeZoneOffset: this.#timeZoneOffset,
        cursor: known.cursor,
        limit: PAGE,
      });
      // An empty page is the last one, whatever it says: there could be no end of them.
      const cursor = items.length > 0 ? nextCursor : null;
      photos.set(month, { files: [...known.files, ...items], cursor, state: "waiting" });
      this.#nextPauseMs = FIRST_PAUSE_MS;
    } catch {
      photos.set(month, { ...known, state: "failed" });
      this.#tryLater();
    }
    if (photos !== this.#photos) return;
    this.notify();
    this.#loadWanted();
  }

  /** Asks again for what somebody is looking at by then. */
  #tryLater(): void {
    if (this.#nextTry || this.disposed) return;
    this.#nextTry = this.#clock.after(this.#nextPauseMs, () => {
      this.#nextTry = null;
      if (this.#isOutOfDate) return void this.load({ isQuiet: true });
      for (const [month, known] of this.#photos) {
        if (known.state !== "failed") continue;
        if (known.files.length === 0) this.#photos.delete(month);
        else this.#photos.set(month, { ...known, state: "waiting" });
      }
      this.#loadWanted();
    });
    this.#nextPauseMs = Math.min(2 * this.#nextPauseMs, LONGEST_PAUSE_MS);
  }
}
