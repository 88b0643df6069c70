import type { SearchEngine } from "../../brand/search-engine.ts";
import type { HotSearchItem, HotSearchService } from "../../search/hot-searches.ts";
import { searchLineFor } from "../../search/omnibox-input.ts";
import { type HomeSearchMode, recordSearchSubmission } from "../../search/recent-searches.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import type { SearchPageState } from "./search-page-state.ts";

/** What the page gives to its header. */
export interface HeaderContext {
  /** Null when the brand has no source of hot searches. */
  readonly hotSearches: HotSearchService | null;
  /** Whether the page may show them at all. */
  readonly allowsHotSearches: boolean;
  readonly incognito: boolean;
  readonly language: string;
  /** The header's own words: for the web where there are no hot searches, and for describing a film. */
  readonly words: readonly string[];
  readonly onSubmit: (query: string, mode: HomeSearchMode, engine: SearchEngine | null) => unknown;
}

/** The box above the chips. */
type HeaderSearch = Pick<SearchPageState, "mode" | "currentEngine" | "subscribe">;

const none: readonly HotSearchItem[] = [];

/**
 * The chips below the header's search box: the hot searches of the engine that the box asks. Every search from the
 * header goes through here.
 *
 * An engine that the person has added gets none: what it is about is theirs alone.
 */
export class TrendingChipsState extends ChangeNotifier {
  readonly #search: HeaderSearch;
  #context: HeaderContext;
  #mode: HomeSearchMode;
  #hotItems = none;
  #loading = false;
  #hotKey: string | null = null;

  constructor(context: HeaderContext, search: HeaderSearch) {
    super();
    this.#context = context;
    this.#search = search;
    this.#mode = search.mode;
    this.onDispose(search.subscribe(() => this.configure(this.#context)));
    this.refresh();
  }

  /** Whether an empty list waits for its first answer. */
  get loading(): boolean {
    return this.#loading;
  }

  /** What the chips say. */
  get words(): readonly string[] {
    const { hotSearches, words } = this.#context;
    return this.#search.mode === "ai" || !hotSearches ? words : this.hintWords;
  }

  /** What takes turns in the empty box. */
  get hintWords(): readonly string[] {
    return this.#context.hotSearches ? this.#hotItems.map(({ title }) => title) : this.#context.words;
  }

  /** What is searched for each hint word. */
  get hintQueries(): ReadonlyMap<string, string> {
    return new Map(this.#hotItems.map(({ title, query }) => [title, query]));
  }

  configure(context: HeaderContext): void {
    this.#context = context;
    const [key, mode] = [this.#hotKey, this.#mode];
    this.#mode = this.#search.mode;
    this.refresh();
    if (this.#hotKey !== key || this.#mode !== mode) this.notify();
  }

  submitSearch(query: string, mode: HomeSearchMode, engine: SearchEngine | null): unknown {
    const { incognito, onSubmit } = this.#context;
    recordSearchSubmission(mode, incognito, query);
    return onSubmit(query, mode, engine);
  }

  onChipTap(index: number): unknown {
    const { hotSearches, words } = this.#context;
    const word = words[index];
    if (this.#search.mode === "ai") return word && this.submitSearch(word, "ai", null);
    if (!hotSearches) return word && this.submitSearch(searchLineFor(word), "web", null);
    const item = this.#hotItems[index];
    return item && this.submitSearch(searchLineFor(item.query.trim()), "web", this.#search.currentEngine);
  }

  /** Loads the list again when another engine, language or page asks for another one. */
  refresh(): void {
    const { hotSearches, allowsHotSearches, incognito, language } = this.#context;
    const engine = this.#search.currentEngine;
    const isAllowed = allowsHotSearches && !incognito && engine !== null && !engine.isCustom;
    const key = hotSearches && isAllowed ? `${engine.id}|${language}` : null;
    if (key === this.#hotKey) return;
    this.#hotKey = key;
    if (key === null || !hotSearches || !engine) {
      this.#hotItems = none;
      this.#loading = false;
      return;
    }
    this.#hotItems = hotSearches.peek(engine.id, language) ?? none;
    this.#loading = this.#hotItems.length === 0;
    const isWanted = () => !this.disposed && this.#hotKey === key;
    if (this.#loading) {
      void hotSearches.peekAfterDiskLoad(engine.id, language).then((items) => {
        if (!isWanted() || this.#hotItems.length > 0 || !items || items.length === 0) return;
        this.#hotItems = items;
        this.notify();
      });
    }
    void hotSearches.hotList(engine.id, language).then((items) => {
      if (!isWanted()) return;
      this.#hotItems = items;
      this.#loading = false;
      this.notify();
    });
  }
}
