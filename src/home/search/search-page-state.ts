import { appForeground } from "../../base/app-foreground.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import type { SearchEngine } from "../../brand/search-engine.ts";
import type { FeedClient } from "../../feed/feed-client.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { holdsAddress, looksLikeAddress, searchLineFor } from "../../search/omnibox-input.ts";
import type { HomeSearchMode } from "../../search/recent-searches.ts";
import { reducedMotion } from "../../theme/motion.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../../toolkit/clock.ts";
import { relatedTitlesFor } from "./related-titles.ts";

const TITLES_DELAY_MS = 250;
const HINT_MS = 6_000;
/** How often the hints show all their words before they rest. */
const ROUNDS = 2;

/** What the owner of a search box gives it, anew each time it is drawn. */
export interface SearchBarSettings {
  readonly engines: readonly SearchEngine[];
  /** The one that the person uses; the box may ask another for a while. */
  readonly selectedEngine: SearchEngine | null;
  readonly layoutDefaultEngineId: string | null;
  /** Whether films can be described as well. */
  readonly aiAvailable: boolean;
  /** Take turns in the empty box, which then searches for them. */
  readonly hintWords: readonly string[];
  /** What to search for a hint that isn't its own text. */
  readonly hintQueries: ReadonlyMap<string, string>;
  /** Where titles are looked for while somebody types; null where nothing typed may leave the device. */
  readonly feedClient: Pick<FeedClient, "getJson"> | null;
  readonly language: string;
  readonly onSubmit: (query: string, mode: HomeSearchMode, engine: SearchEngine | null) => unknown;
  /** Makes a chosen engine the person's own: not in incognito. */
  readonly onEngineChosen: ((engine: SearchEngine) => unknown) | null;
}

/**
 * What a search box of the home page shows, and what keys and taps do in it. The chips below a box follow its mode and
 * its engine.
 */
export class SearchPageState extends ChangeNotifier {
  readonly #clock: Clock;
  #settings: SearchBarSettings;
  #mode: HomeSearchMode = "web";
  #chosenEngineId: string | null = null;
  #text = "";
  #isPanelOpen = false;
  #markedRow: string | null = null;
  #relatedTitles: readonly FeedItem[] = [];
  #titlesTimer: Timer | null = null;
  #hintIndex = 0;
  #rotationTicks = 0;
  #rotation: Timer | null = null;
  #isPageInFront = true;
  #isAnswered = false;

  constructor(clock: Clock, settings: SearchBarSettings) {
    super();
    this.#clock = clock;
    this.#settings = settings;
    this.onDispose(() => {
      this.#titlesTimer?.cancel();
      this.#rotation?.cancel();
    });
    this.onDispose(appForeground.subscribe(() => this.restartHintRotation()));
  }

  get mode(): HomeSearchMode {
    return this.#settings.aiAvailable ? this.#mode : "web";
  }
  get text(): string {
    return this.#text;
  }
  get isPanelOpen(): boolean {
    return this.#isPanelOpen;
  }
  /** The id of the row that the arrow keys have marked, which may have gone since then. */
  get markedRow(): string | null {
    return this.#markedRow;
  }
  /** Titles that match the text in the box. Until they are there, the last ones stay: nothing moves while one types. */
  get relatedTitles(): readonly FeedItem[] {
    return this.#relatedTitles;
  }

  /** Null when there are no hints. */
  get hint(): string | null {
    const { hintWords } = this.#settings;
    return hintWords[this.#hintIndex % hintWords.length] ?? null;
  }

  get currentEngine(): SearchEngine | null {
    const { engines, selectedEngine, layoutDefaultEngineId } = this.#settings;
    const wanted = [
      this.#chosenEngineId,
      selectedEngine?.id,
      layoutDefaultEngineId,
      BrandPack.current.defaultEngineId,
    ].map((id) => engines.find((engine) => engine.id === id));
    return wanted.find((engine) => engine !== undefined) ?? engines[0] ?? null;
  }

  /** Follows the owner. Another engine of theirs counts more than the one that was chosen here. */
  configure(settings: SearchBarSettings): void {
    const before = this.#settings;
    const { mode } = this;
    this.#settings = settings;
    if (mode !== this.mode) this.notify();
    const isOtherEngine = settings.selectedEngine?.id !== before.selectedEngine?.id;
    if (isOtherEngine || (settings.onEngineChosen === null) !== (before.onEngineChosen === null)) {
      this.#chosenEngineId = null;
      this.notify();
    }
    const { hintWords } = settings;
    if (hintWords.length === before.hintWords.length && hintWords.every((word, i) => word === before.hintWords[i])) {
      return;
    }
    this.#rotationTicks = this.#hintIndex = 0;
    this.restartHintRotation();
    this.notify();
  }

  /** To be called when the text has led to another page: the box is empty when the person comes back from there. */
  answer(): void {
    this.#isAnswered = true;
  }

  setPageInFront(isInFront: boolean): void {
    this.#isPageInFront = isInFront;
    if (!isInFront && this.#isAnswered) this.onTextChanged("");
    this.restartHintRotation();
  }

  /** Lets the hints go on from where they are, if they may and haven't had their rounds. */
  restartHintRotation(): void {
    this.#rotation?.cancel();
    this.#rotation = null;
    const count = this.#settings.hintWords.length;
    if (this.disposed || count <= 1 || reducedMotion() || !this.#isPageInFront || !appForeground.value) return;
    if (this.#rotationTicks >= ROUNDS * count) return;
    this.#rotation = this.#clock.every(HINT_MS, () => {
      if (++this.#rotationTicks >= ROUNDS * count) this.#rotation?.cancel();
      this.#hintIndex = (this.#hintIndex + 1) % count;
      this.notify();
    });
  }

  chooseMode(mode: HomeSearchMode): void {
    this.#mode = mode;
    this.notify();
  }

  selectEngine(id: string): unknown {
    const { engines, selectedEngine, onEngineChosen } = this.#settings;
    const engine = engines.find((candidate) => candidate.id === id);
    if (this.disposed || !engine || id === (this.#chosenEngineId ?? selectedEngine?.id)) return;
    this.#chosenEngineId = id;
    this.notify();
    return onEngineChosen?.(engine);
  }

  onFocusChanged(focused: boolean): void {
    if (focused === this.#isPanelOpen) return;
    this.#isPanelOpen = focused;
    this.#markedRow = null;
    this.notify();
  }

  onTextChanged(text: string): void {
    this.#text = text;
    this.#isAnswered = false;
    // Whoever goes on typing wants the text, and not the marked row.
    this.#markedRow = null;
    this.#titlesTimer?.cancel();
    const query = text.trim();
    if (query !== "" && !isPrivate(query) && this.#settings.feedClient) {
      this.#titlesTimer = this.#clock.after(TITLES_DELAY_MS, () => void this.#findTitles(query));
    } else this.#relatedTitles = [];
    this.notify();
  }

  /** Marks the next row, from the last one the first one again. */
  moveSelection(step: 1 | -1, rows: readonly string[]): void {
    if (rows.length === 0) return;
    const marked = this.#markedRow === null ? -1 : rows.indexOf(this.#markedRow);
    const start = marked < 0 && step < 0 ? 0 : marked;
    this.#markedRow = rows[(start + step + rows.length) % rows.length]!;
    this.notify();
  }

  /** Searches for what was typed; the empty box searches for its hint. */
  submit(typed: string): unknown {
    const text = typed.trim();
    const { hint } = this;
    this.answer();
    if (text !== "") return this.#settings.onSubmit(text, this.mode, this.currentEngine);
    return this.mode === "web" && hint !== null ? this.searchWords(hint) : undefined;
  }

  /** Searches for one of the owner's words, even where it looks like an address. */
  searchWords(word: string): unknown {
    const query = (this.#settings.hintQueries.get(word) ?? word).trim();
    return query === "" ? undefined : this.#settings.onSubmit(searchLineFor(query), "web", this.currentEngine);
  }

  async #findTitles(query: string): Promise<void> {
    const { feedClient, language } = this.#settings;
    if (!feedClient) return;
    const titles = await relatedTitlesFor(feedClient, query, language);
    if (this.disposed || this.#text.trim() !== query) return;
    this.#relatedTitles = titles;
    this.notify();
  }
}

/** Addresses stay on this device, and so does what may become one, or a name and password for it. */
function isPrivate(query: string): boolean {
  const isTime = /^\d+:\d*$/.test(query);
  const isUnfinished = !/\s/.test(query) && /\.\p{L}|:/u.test(query) && !isTime;
  return isUnfinished || looksLikeAddress(query) || holdsAddress(query);
}
