/*
 * Turns the search engine settings into stored rows and back. Loading reads four rows and passes
 * the lists through tolerant parsers; saving compares two configurations and returns the rows that
 * differ. The parsers take unknown values, so they suit any source of such lists, and what
 * `customEnginesJson` writes is what `parseCustomEngines` reads.
 */
import { isSearchTemplate, isValidEngineKeyword, SearchEngine } from "../brand/search-engine.ts";
import { readJson } from "../formats/json.ts";
import { MAX_CUSTOM_ENGINES, MAX_ENGINE_NAME, SearchEngineConfig } from "./search-engine-config.ts";
import type { SettingsTable } from "./settings-table.ts";

/**
 * Applied after duplicates are removed, so repeated ids don't use up the room.
 */
const MAX_IDS = 200;

/** Stored content never makes this fail: what is damaged counts as absent, entry by entry. */
export async function loadSearchEngineConfig(table: SettingsTable): Promise<SearchEngineConfig> {
  const defaultId = await table.getSetting("search_engine");
  const customEngines = parseCustomEngines(readJson(await table.getSetting("search_custom_engines")));
  const hiddenIds = parseEngineIdList(readJson(await table.getSetting("search_hidden_engines")));
  const order = parseEngineIdList(readJson(await table.getSetting("search_engine_order")));
  return new SearchEngineConfig({ customEngines, hiddenIds, order, defaultId: defaultId || null });
}

/** The rows to write for a change: only those of the components that it touched. */
export function changedSearchRows(
  next: SearchEngineConfig,
  previous: SearchEngineConfig,
): [key: string, value: string][] {
  // Lists are compared by identity, not by content: a copy with equal entries counts as a change.
  // Hiding one engine replaces only `hiddenIds` and gives one row.
  const rows: [string, string][] = [];
  if (next.customEngines !== previous.customEngines) {
    rows.push(["search_custom_engines", JSON.stringify(customEnginesJson(next.customEngines))]);
  }
  if (next.hiddenIds !== previous.hiddenIds) rows.push(["search_hidden_engines", JSON.stringify(next.hiddenIds)]);
  if (next.order !== previous.order) rows.push(["search_engine_order", JSON.stringify(next.order)]);
  // A default that was cleared still gives a row, or the old choice would come back on the next
  // load.
  if (next.defaultId !== previous.defaultId) rows.push(["search_engine", next.defaultId ?? ""]);
  return rows;
}

export function customEnginesJson(engines: readonly SearchEngine[]): Record<string, string>[] {
  // Absent optional fields are left out. `isCustom` isn't written, since parsing sets it.
  return engines.map((engine) => ({
    id: engine.id,
    name: engine.name,
    url: engine.url,
    ...(engine.suggestUrl !== null && { suggest_url: engine.suggestUrl }),
    ...(engine.keyword !== null && { keyword: engine.keyword }),
  }));
}

export function parseCustomEngines(value: unknown): readonly SearchEngine[] {
  const engines = new Map<string, SearchEngine>();
  for (const item of Array.isArray(value) ? value : []) {
    // Counts accepted engines, so damaged or repeated entries before them don't take a place. Of
    // two with the same id the first stays.
    if (engines.size === MAX_CUSTOM_ENGINES) break;
    const engine = parseCustomEngine(item);
    if (engine && !engines.has(engine.id)) engines.set(engine.id, engine);
  }
  return [...engines.values()];
}

function parseCustomEngine(item: unknown): SearchEngine | null {
  // Destructuring null would throw, hence the empty object.
  const { id, name, url, suggest_url, keyword } = (item ?? {}) as Record<string, unknown>;
  if (typeof id !== "string" || !/^u_[a-z0-9]{4,32}$/.test(id)) return null;
  const trimmed = typeof name === "string" ? name.trim() : "";
  if (trimmed === "" || [...trimmed].length > MAX_ENGINE_NAME || !isSearchTemplate(url)) return null;
  // A bad id, name or address drops the engine; a bad suggestion address or keyword drops only
  // that field.
  return new SearchEngine({
    id,
    name: trimmed,
    url,
    suggestUrl: isSearchTemplate(suggest_url) ? suggest_url : null,
    keyword: typeof keyword === "string" && isValidEngineKeyword(keyword) ? keyword.toLowerCase() : null,
    isCustom: true,
  });
}

export function parseEngineIdList(value: unknown): readonly string[] {
  const ids = (Array.isArray(value) ? value : []).filter((id) => typeof id === "string" && id !== "");
  return [...new Set<string>(ids)].slice(0, MAX_IDS);
}

/** Keeps every local engine as it is and adds those that only the other side has. */
export function mergeCustomEngineLists(
  local: readonly SearchEngine[],
  remote: readonly SearchEngine[],
): readonly SearchEngine[] {
  // Only ids are compared. Local engines come first, so the cut falls on the added ones: 19 local
  // and 3 new give 20, and two are dropped.
  const added = remote.filter((engine) => !local.some((own) => own.id === engine.id));
  return [...local, ...added].slice(0, MAX_CUSTOM_ENGINES);
}
