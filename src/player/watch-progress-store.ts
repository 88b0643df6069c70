import { HookSlot } from "../base/hook-slot.ts";
import { FeedItem } from "../feed/feed-item.ts";
import type { FeedEpisode } from "../feed/feed-page.ts";
import { parseTypedJson, stringifyJson } from "../formats/json.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, systemClock, type Timer } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { WatchProgress, watchProgressKey } from "./watch-progress.ts";

const PROGRESS_SETTING = "watch_progress";
const ITEMS_SETTING = "watch_progress_meta";
const MAX_ENTRIES = 200;
/** Titles that somebody has looked at and never watched. */
const MAX_UNWATCHED_ITEMS = 200;
const SHORTEST_MS = 5_000;
const SAVE_DELAY_MS = 5_000;

/** What a player plays, as far as its progress goes. */
export interface WatchedSource {
  readonly progressKey: string;
  readonly showId?: string | null;
  readonly episode?: number | null;
  readonly title?: string | null;
}

/** What was taken away with a show, so that it can be brought back. */
export interface ContinueWatchingEntry {
  readonly progress: readonly WatchProgress[];
  readonly item: FeedItem | null;
}

const nothing: ContinueWatchingEntry = { progress: [], item: null };

/** How far the person has watched what they have played, and the titles that belong to it. */
export class WatchProgressStore extends ChangeNotifier {
  /** The progress of the whole app. */
  static readonly instance = new WatchProgressStore();

  /** Clears places in films that are no titles of the feed: whoever has these keeps them as well. */
  readonly clearElsewhere = new HookSlot<(films: readonly WatchProgress[]) => void>();

  readonly #clock: Clock;
  #table: SettingsTable | null = null;
  /** The newest entry is the last one. */
  #progress = new Map<string, WatchProgress>();
  #items = new Map<string, FeedItem>();
  #saveTimer: Timer | null = null;
  /** Something has changed that no screen shows, and nobody was told. */
  #hasQuietChange = false;

  constructor(clock: Clock = systemClock) {
    super();
    this.#clock = clock;
  }

  /** Adds what was stored to what has been watched since the start. */
  async load(table: SettingsTable): Promise<void> {
    const progress = new Map<string, WatchProgress>();
    const items = new Map(this.#items);
    try {
      for (const entry of listOf(await table.getSetting(PROGRESS_SETTING)).map(WatchProgress.fromJson)) {
        if (entry) progress.set(entry.key, entry);
      }
      for (const item of listOf(await table.getSetting(ITEMS_SETTING)).map(FeedItem.fromJson)) {
        if (item && !this.#items.has(item.id)) items.set(item.id, item);
      }
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
    }
    // Only now: a save would otherwise replace entries that couldn't be read.
    this.#table = table;
    if (this.#progress.size > 0) this.#scheduleSave();
    for (const [key, entry] of this.#progress) progress.set(key, entry);
    this.#progress = progress;
    this.#items = items;
    this.notify();
  }

  /** Keeps how far a source has been played, now or on another device at `updatedAt`. Times are in milliseconds. */
  record(source: WatchedSource, duration: number, position: number, updatedAt = Math.floor(this.#clock.now())): void {
    const { progressKey: key, showId = null, episode = null, title = null } = source;
    const finished =
      duration > 0 && (duration - position < 30_000 || Math.trunc(position) >= 0.95 * Math.trunc(duration));
    const previous = this.#progress.get(key);
    const wasNewest = previous !== undefined && [...this.#progress.keys()].at(-1) === key;
    if (finished && !showId) {
      // A film of no title that was watched to its end: nobody continues it, and no list shows it.
      if (this.#progress.delete(key)) this.#changed();
      return;
    }
    if ((finished && previous?.finished && wasNewest) || position < SHORTEST_MS) return;
    const entry = new WatchProgress({ key, position, duration, updatedAt, showId, episode, title, finished });
    this.#progress.delete(key);
    this.#progress.set(key, entry);
    this.#enforceCaps();
    if (wasNewest && looksAlike(previous, entry)) {
      this.#hasQuietChange = true;
      this.#scheduleSave();
    } else this.#changed();
  }

  /** Where to go on, in milliseconds; null at the beginning, and for what has been watched to its end. */
  resumePosition(source: WatchedSource): number | null {
    const entry = this.#progress.get(source.progressKey);
    return entry && !entry.finished ? entry.position : null;
  }

  isFinished(showId: string, episode: number | null): boolean {
    return this.#progress.get(watchProgressKey(showId, episode))?.finished ?? false;
  }

  /** The entry of a show that was played last; null when none was. */
  lastOf(showId: string): WatchProgress | null {
    return [...this.#progress.values()].findLast((entry) => entry.showId === showId) ?? null;
  }

  /** The number of the episode that was played last; null for shows without episodes, and for new ones. */
  lastEpisodeOf(showId: string): number | null {
    return this.lastOf(showId)?.episode ?? null;
  }

  /** The newest entry of each show, the newest show first. Titles for adults are left out. */
  recent({ limit = Number.POSITIVE_INFINITY, includeFinished = false } = {}): readonly WatchProgress[] {
    const shows = new Map<string, WatchProgress>();
    for (const entry of [...this.#progress.values()].reverse()) {
      if (shows.size >= limit) break;
      const { showId, finished } = entry;
      if (!showId || shows.has(showId) || (finished && !includeFinished)) continue;
      if (!this.#items.get(showId)?.adult) shows.set(showId, entry);
    }
    return [...shows.values()];
  }

  history(): readonly WatchProgress[] {
    return this.recent({ includeFinished: true });
  }

  itemOf(showId: string): FeedItem | null {
    return this.#items.get(showId) ?? null;
  }

  /** Keeps what the lists show of a title. */
  rememberItem(item: FeedItem): void {
    const { id, kind, title, image, banner, episodesTotal } = item;
    // A page that names a title may not say that it is for adults.
    const adult = item.adult || this.itemOf(id)?.adult === true;
    // Moves the title to the end, as the newest: whoever looks at it again may watch it now.
    this.#items.delete(id);
    this.#items.set(id, new FeedItem({ id, kind, title, image, banner, episodesTotal, adult }));
    // Watched titles are all kept: without its mark, one for adults would turn up in the lists.
    const watched = new Set([...this.#progress.values()].map(({ showId }) => showId));
    const unwatched = [...this.#items.keys()].filter((one) => !watched.has(one));
    for (const oldest of unwatched.slice(0, -MAX_UNWATCHED_ITEMS)) this.#items.delete(oldest);
    this.#scheduleSave();
  }

  removeShow(showId: string): ContinueWatchingEntry {
    const progress = [...this.#progress.values()].filter((entry) => entry.showId === showId);
    const item = this.itemOf(showId);
    this.#items.delete(showId);
    if (progress.length === 0 && !item) return nothing;
    for (const { key } of progress) this.#progress.delete(key);
    this.#takenAway();
    return { progress, item };
  }

  /** Undoes `removeShow`. What has been watched since then stays. */
  restore({ progress, item }: ContinueWatchingEntry): void {
    const restored = progress.filter(({ key }) => !this.#progress.has(key));
    const bringsItem = item !== null && !this.#items.has(item.id);
    if (bringsItem) this.#items.set(item.id, item);
    if (restored.length === 0 && !bringsItem) return;
    if (restored.length > 0) {
      const all = [...this.#progress.values(), ...restored].sort((a, b) => a.updatedAt - b.updatedAt);
      this.#progress = new Map(all.map((entry) => [entry.key, entry]));
      this.#enforceCaps();
    }
    this.#changed();
  }

  /** Forgets all that was watched, also what no list shows because it is for adults. */
  clearHistory(): void {
    this.forgetShows(new Set([...this.#progress.values()].map(({ showId }) => showId ?? "")));
  }

  /** Unlike what `removeShow` takes away, these can't be brought back. */
  forgetShows(showIds: ReadonlySet<string>): void {
    const watched = [...this.#progress.values()].filter(({ showId }) => showId && showIds.has(showId));
    if (watched.length === 0) return;
    this.clearElsewhere.current?.(watched.filter(({ showId }) => !this.#items.has(showId!)));
    for (const { key, showId } of watched) {
      this.#progress.delete(key);
      this.#items.delete(showId!);
    }
    this.#takenAway();
  }

  /** Forgets what belongs to no title: no list shows it, but it tells which pages somebody has been to. */
  async forgetPages(): Promise<void> {
    for (const { key, showId } of Array.from(this.#progress.values())) if (!showId) this.#progress.delete(key);
    await this.save();
  }

  /** Tells of quiet changes, and writes everything now. */
  async flush(): Promise<void> {
    if (this.#hasQuietChange) {
      this.#hasQuietChange = false;
      this.notify();
    }
    await this.save();
  }

  /** Writes now what still waits for that: the app may end. */
  async saveWaiting(): Promise<void> {
    if (this.#saveTimer) await this.save();
  }

  async save(): Promise<void> {
    this.#saveTimer?.cancel();
    this.#saveTimer = null;
    const table = this.#table;
    if (!table) return;
    const progress = stringifyJson([...this.#progress.values()].map((entry) => entry.toJson()));
    const items = stringifyJson([...this.#items.values()].map((item) => item.toJson()));
    // Both at once: an app that ends while it waits for the first wouldn't write the second.
    await Promise.all([table.setSetting(PROGRESS_SETTING, progress), table.setSetting(ITEMS_SETTING, items)]);
  }

  #changed(): void {
    this.#hasQuietChange = false;
    this.notify();
    this.#scheduleSave();
  }

  /** Saves soon after something was removed: the person may close the app right after. */
  #takenAway(): void {
    this.#changed();
    // A moment later, so that several removals are written at once.
    queueMicrotask(() => logFailure(this.saveWaiting(), "watch progress not stored: "));
  }

  #scheduleSave(): void {
    if (!this.#table) return;
    this.#saveTimer ??= this.#clock.after(SAVE_DELAY_MS, () => logFailure(this.save(), "watch progress not stored: "));
  }

  /** Finished and unfinished entries are counted apart: a long history doesn't push out what one goes on with. */
  #enforceCaps(): void {
    for (const finished of [false, true]) {
      const entries = [...this.#progress.values()].filter((entry) => entry.finished === finished);
      for (const { key } of entries.slice(0, -MAX_ENTRIES)) this.#progress.delete(key);
    }
  }
}

/** What an `EpisodeList` must know of what somebody has watched. */
export const watchedEpisodes = {
  isFinished: (item: FeedItem, episode: FeedEpisode) => WatchProgressStore.instance.isFinished(item.id, episode.number),
  lastWatched: (item: FeedItem) => WatchProgressStore.instance.lastEpisodeOf(item.id),
};

function looksAlike(a: WatchProgress, b: WatchProgress): boolean {
  const percent = ({ fraction }: WatchProgress) => Math.round(100 * fraction);
  return (
    a.finished === b.finished &&
    a.title === b.title &&
    a.episode === b.episode &&
    a.showId === b.showId &&
    percent(a) === percent(b)
  );
}

function listOf(text: string | null): readonly unknown[] {
  const value = parseTypedJson(text ?? "[]");
  return Array.isArray(value) ? value : [];
}
