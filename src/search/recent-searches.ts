import { recordMemberEvent } from "../base/member-events.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { StoredValue } from "../settings/stored-value.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { opensPage } from "./omnibox-input.ts";

const MAX_SEARCHES = 10;

/** What the search box of the home page looks for: pages of the web, or a film that one describes. */
export type HomeSearchMode = "web" | "ai";

/** The last searches from the home page. Those from the address bar aren't among them. */
export class RecentSearchStore extends ChangeNotifier {
  /** The searches of the whole app. */
  static readonly instance = new RecentSearchStore();

  readonly #items = new StoredValue<readonly string[]>({
    key: "home_recent_searches",
    empty: [],
    read: (text) => lastOf(readTexts(text)),
    write: JSON.stringify,
    join: (kept, stored) => lastOf([...kept, ...stored]),
  });

  constructor() {
    super();
    this.onDispose(this.#items.subscribe(() => this.notify()));
  }

  /** The newest first. The same array until something has changed. */
  get items(): readonly string[] {
    return this.#items.value;
  }

  /** Reads the stored searches and puts them behind those made since the start. */
  load(table: SettingsTable): Promise<void> {
    return this.#items.load(table);
  }

  add(query: string): void {
    const text = query.trim();
    if (text === "" || text === this.items[0]) return;
    logFailure(this.#items.replace(lastOf([text, ...this.items])), "recent searches not stored: ");
  }

  /** Clearing the browsing history clears these searches as well. */
  clear(): Promise<void> {
    return this.#items.replace([]);
  }
}

/** Rewards and remembers a search from the home page, unless it was made in incognito. */
export function recordSearchSubmission(mode: HomeSearchMode, incognito: boolean, query: string | null = null): void {
  if (incognito) return;
  recordMemberEvent(mode === "ai" ? "ai_asked" : "search_submitted");
  // Whoever typed an address has searched for nothing; the history has it.
  if (query !== null && (mode === "ai" || !opensPage(query))) RecentSearchStore.instance.add(query);
}

function lastOf(searches: readonly string[]): readonly string[] {
  return [...new Set(searches)].slice(0, MAX_SEARCHES);
}

/** An empty list when the stored value isn't a list of texts. */
function readTexts(stored: string): readonly string[] {
  const value: unknown = JSON.parse(stored);
  return Array.isArray(value) && value.every((item) => typeof item === "string") ? value : [];
}
