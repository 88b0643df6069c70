import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { FeedClient } from "./feed-client.ts";
import type { FeedAction, FeedItem } from "./feed-item.ts";
import type { FeedEpisode } from "./feed-page.ts";

/** How many episodes the picker shows at once, and the service sends with each page. */
export const EPISODES_PER_PAGE = 30;
const MAX_PAGES = 200;

export interface EpisodeListOptions {
  readonly item: FeedItem;
  readonly client: FeedClient;
  readonly language: string;
  /** Nothing is remembered of what is watched then. */
  readonly incognito: boolean;
  /** Whether an episode has been watched to its end. */
  readonly isFinished: (item: FeedItem, episode: FeedEpisode) => boolean;
  /** The number of the episode that was played last. */
  readonly lastWatched?: (item: FeedItem) => number | null;
}

/** The episodes of one title, loaded as far as they are needed, and the one that is being watched. */
export class EpisodeList extends ChangeNotifier {
  readonly #options: EpisodeListOptions;
  #episodes: readonly FeedEpisode[] = [];
  readonly #ids = new Set<string>();
  readonly #openedIds = new Set<string>();
  #nextCursor: string | null = null;
  #hasMore = true;
  #loading = false;
  #failed = false;
  #pagesLoaded = 0;
  #shownPage = 0;
  #playingId: string | null = null;
  #selectedId: string | null = null;
  #firstLoad: Promise<void> | null = null;
  /** The load that runs, and how many episodes it is to bring. */
  #run: Promise<void> | null = null;
  #wanted = 0;

  constructor(options: EpisodeListOptions) {
    super();
    this.#options = options;
  }

  get item(): FeedItem {
    return this.#options.item;
  }
  /** The same array until more have come. */
  get episodes(): readonly FeedEpisode[] {
    return this.#episodes;
  }
  get loading(): boolean {
    return this.#loading;
  }
  /** Whether the last page didn't come. No more are asked for until `retry`. */
  get failed(): boolean {
    return this.#failed;
  }
  get hasMore(): boolean {
    return this.#hasMore && this.#pagesLoaded < MAX_PAGES;
  }
  /** The page of the picker, from 0. */
  get shownPage(): number {
    return this.#shownPage;
  }
  /** The episodes that were started since the list was made. */
  get openedIds(): ReadonlySet<string> {
    return this.#openedIds;
  }
  /** How many episodes the title has, as far as that is known. */
  get total(): number {
    return Math.max(this.item.episodesTotal ?? 0, this.#episodes.length);
  }

  /** The episode that was chosen or played last, else the first one. */
  get currentEpisode(): FeedEpisode | null {
    return this.#episodes[this.#currentIndex] ?? this.#episodes[0] ?? null;
  }

  /** The episode to point out: the chosen one, else the one to go on with. Null before the first. */
  get marked(): FeedEpisode | null {
    if (this.#currentIndex < 0) return null;
    return this.#selectedId === null ? this.upNext : this.currentEpisode;
  }

  /** Where to go on: behind an episode that is finished, as far as the next one is loaded. */
  get upNext(): FeedEpisode | null {
    const current = this.currentEpisode;
    if (!current || !this.isFinished(current)) return current;
    return this.#episodes[this.indexOfId(current.id) + 1] ?? current;
  }

  get #currentIndex(): number {
    const id = this.#selectedId ?? this.#playingId;
    const number = this.#lastWatched;
    return id === null ? this.#episodes.findIndex((episode) => episode.number === number) : this.indexOfId(id);
  }

  get #lastWatched(): number | null {
    const { incognito, lastWatched, item } = this.#options;
    return incognito ? null : (lastWatched?.(item) ?? null);
  }

  /** -1 when it isn't loaded. */
  indexOfId(id: string | null): number {
    return id === null ? -1 : this.#episodes.findIndex((episode) => episode.id === id);
  }

  isFinished(episode: FeedEpisode): boolean {
    return this.#options.isFinished(this.item, episode);
  }

  /** Turns the picker to the page on which an episode stands. */
  showPageOf(index: number): void {
    if (index < 0) return;
    this.#shownPage = Math.floor(index / EPISODES_PER_PAGE);
    this.notify();
  }

  /** Settles with the first load, which is started once. */
  ensureLoaded(): Promise<void> {
    this.#firstLoad ??= this.loadThroughCurrent();
    return this.#firstLoad;
  }

  async loadThroughCurrent(): Promise<void> {
    if (this.item.episodesTotal === null) return;
    await this.loadUntil(EPISODES_PER_PAGE);
    const isMissing = () => (this.#playingId ?? this.#lastWatched) !== null && this.#currentIndex < 0;
    while (isMissing() && this.hasMore && !this.disposed) {
      const count = this.#episodes.length;
      await this.loadUntil(count + EPISODES_PER_PAGE);
      if (this.#episodes.length === count) break;
    }
    await this.#loadUpNext();
    this.showPageOf(this.indexOfId(this.marked?.id ?? null));
  }

  /** Loads pages until there are `count` episodes or no more. Whoever asks meanwhile waits for the same load. */
  loadUntil(count: number): Promise<void> {
    this.#wanted = Math.max(this.#wanted, count);
    // The load begins a moment later: whoever is told of it and asks for more joins it.
    this.#run ??= Promise.resolve().then(() => this.#loadWanted());
    return this.#run;
  }

  /** Asks once more for what didn't come, up to the page that is shown. */
  async retry(): Promise<void> {
    if (!this.#failed) return;
    this.#failed = false;
    this.#hasMore = true;
    await this.loadUntil(Math.max(this.#episodes.length + 1, (this.#shownPage + 1) * EPISODES_PER_PAGE));
  }

  /** Whether another episode follows the current one. */
  get hasNext(): boolean {
    const index = this.currentEpisode ? this.indexOfId(this.currentEpisode.id) : -1;
    return index >= 0 && (index + 1 < this.#episodes.length || this.hasMore);
  }

  /** The episode `step` places further, loaded when it must be; null beyond either end. */
  async neighbour(episode: FeedEpisode, step: number): Promise<FeedEpisode | null> {
    const index = this.indexOfId(episode.id);
    if (index < 0) return null;
    if (step > 0 && index + step >= this.#episodes.length) await this.loadUntil(index + step + 1);
    return this.#episodes[index + step] ?? null;
  }

  /**
   * What to play: of a series the given episode, perhaps by its number, or the one that is next for this person. It
   * becomes the current one. Null when neither the service nor the title says where it is.
   */
  async resolvePlayback(episode: FeedEpisode | number | null = null): Promise<FeedAction | null> {
    const { client, language, incognito } = this.#options;
    const wanted = typeof episode === "number" ? await this.#withNumber(episode) : episode;
    const chosen = wanted ?? (await this.#nextToWatch());
    // Without its id the service would answer for the first one.
    if (!chosen && this.failed && this.#numberOf(episode) > 1) return this.ownActionFor(episode);
    const said = await client.resolve(this.item, language, chosen?.id ?? null).catch((error: unknown) => {
      debugPrint(`feed resolve: ${errorText(error)}`);
      return null;
    });
    const action = said ?? this.ownActionFor(chosen);
    if (!chosen || this.disposed) return action;
    this.choose(chosen);
    if (!incognito) this.#openedIds.add(chosen.id);
    return action;
  }

  /**
   * What the title itself leads to, for when the service doesn't say what belongs to an episode. A film of its own is the
   * first episode: null for all others.
   */
  ownActionFor(episode: FeedEpisode | number | null): FeedAction | null {
    const { action } = this.item;
    return action?.kind === "play" && this.#numberOf(episode) > 1 ? null : action;
  }

  /** Makes an episode the current one. */
  choose(episode: FeedEpisode): void {
    this.#selectedId = episode.id;
    if (!this.#options.incognito) this.#playingId = episode.id;
    this.showPageOf(this.indexOfId(episode.id));
  }

  override notify(): void {
    if (!this.disposed) super.notify();
  }

  /** The episode of that number, loaded when it must be. */
  async #withNumber(number: number): Promise<FeedEpisode | null> {
    const find = () => this.#episodes.find((episode) => episode.number === number);
    await this.ensureLoaded();
    while (!find() && this.hasMore && !this.disposed) await this.loadUntil(this.#episodes.length + EPISODES_PER_PAGE);
    return find() ?? null;
  }

  /** The number of an episode; without one, that of the episode which is probably next for this person. */
  #numberOf(episode: FeedEpisode | number | null): number {
    if (typeof episode === "number") return episode;
    return (episode ?? this.upNext)?.number ?? this.#lastWatched ?? 1;
  }

  async #nextToWatch(): Promise<FeedEpisode | null> {
    if (this.item.episodesTotal === null) return null;
    await this.ensureLoaded();
    await this.#loadUpNext();
    return this.upNext;
  }

  /** Behind a finished episode, the next one may stand on a page that isn't loaded yet. */
  async #loadUpNext(): Promise<void> {
    const current = this.currentEpisode;
    if (current && this.isFinished(current)) await this.neighbour(current, 1);
  }

  async #loadWanted(): Promise<void> {
    const { client, language } = this.#options;
    while (this.#episodes.length < this.#wanted && this.hasMore && !this.disposed) {
      this.#loading = true;
      this.notify();
      try {
        const { episodes, nextCursor } = await client.episodesPage(this.item, this.#nextCursor, language);
        if (!this.disposed) this.#append(episodes, nextCursor);
      } catch (error) {
        debugPrint(`feed episodes: ${errorText(error)}`);
        this.#hasMore = false;
        this.#failed = true;
      }
      this.#loading = false;
      this.notify();
    }
    this.#wanted = 0;
    this.#run = null;
  }

  #append(episodes: readonly FeedEpisode[], nextCursor: string | null): void {
    const isNew = ({ id }: FeedEpisode) => !this.#ids.has(id) && this.#ids.add(id);
    this.#episodes = [...this.#episodes, ...episodes.filter(isNew)];
    this.#nextCursor = nextCursor;
    this.#hasMore = nextCursor !== null && episodes.length > 0;
    this.#pagesLoaded++;
  }
}
