import { recordMemberEvent } from "../base/member-events.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { logFailure } from "../toolkit/error-reporter.ts";

const SETTING = "home_recent_searches";
const MAX_SEARCHES = 10;

/** What the search box of the home page looks for: pages of the web, or a film that one describes. */
export type HomeSearchMode = "web" | "ai";

/** The last searches from the home page. Those from the address bar aren't among them. */
export class RecentSearchStore extends ChangeNotifier {
  /** That of this process. */
  static readonly instance = new RecentSearchStore();

  #table: SettingsTable | null = null;
  #items: readonly string[] = [];

  /** The newest first. The same array until something has changed. */
  get items(): readonly string[] {
    return this.#items;
  }

  /** Adds what was stored behind what has been searched since the start. */
  async load(table: SettingsTable): Promise<void> {
    this.#table = table;
    const stored = await table.getSetting(SETTING);
    this.#replace([...this.#items, ...readTexts(stored)], stored);
  }

  add(query: string): void {
    const text = query.trim();
    if (text !== "") this.#replace([text, ...this.#items]);
  }

  /** Whoever clears the history means these as well: among them are the addresses that were typed. */
  async clear(): Promise<void> {
    this.#items = [];
    this.notify();
    await this.#table?.setSetting(SETTING, "[]");
  }

  #replace(candidates: readonly string[], stored: string | null = null): void {
    const items = [...new Set(candidates)].slice(0, MAX_SEARCHES);
    if (items.length === this.#items.length && items.every((item, i) => item === this.#items[i])) return;
    this.#items = items;
    this.notify();
    const text = JSON.stringify(items);
    if (this.#table && text !== stored) {
      logFailure(this.#table.setSetting(SETTING, text), "recent searches not stored: ");
    }
  }
}

/** Comes first with every search from the home page: what happens in incognito leaves no trace. */
export function recordSearchSubmission(mode: HomeSearchMode, incognito: boolean, query: string | null = null): void {
  if (incognito) return;
  recordMemberEvent(mode === "ai" ? "ai_asked" : "search_submitted");
  if (query !== null) RecentSearchStore.instance.add(query);
}

/** None when the value isn't a list of texts. */
function readTexts(stored: string | null): readonly string[] {
  try {
    const value: unknown = JSON.parse(stored ?? "[]");
    return Array.isArray(value) && value.every((item) => typeof item === "string") ? value : [];
  } catch {
    return [];
  }
}
