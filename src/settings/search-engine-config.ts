import type { BrandPack } from "../brand/brand-pack.ts";
import { isValidEngineKeyword, isValidSearchUrlTemplate, SearchEngine } from "../brand/search-engine.ts";

export const MAX_CUSTOM_ENGINES = 20;
export const MAX_ENGINE_NAME = 30;

/** The form of a custom engine as typed. */
export interface SearchEngineDraft {
  readonly name: string;
  readonly url: string;
  readonly suggestUrl: string;
  readonly keyword: string;
}

export type EngineFieldIssue = "required" | "tooLong" | "duplicate" | "notHttp" | "missingQuery" | "invalid";

export interface EngineCheck {
  readonly ok: boolean;
  readonly nameIssue: EngineFieldIssue | null;
  readonly urlIssue: EngineFieldIssue | null;
  readonly suggestIssue: EngineFieldIssue | null;
  readonly keywordIssue: EngineFieldIssue | null;
  /** The engines that already have the name, the address or the keyword. */
  readonly nameConflict: SearchEngine | null;
  readonly urlConflict: SearchEngine | null;
  readonly keywordConflict: SearchEngine | null;
  /** Searches would go out unencrypted: a warning, not an error. */
  readonly insecureHttp: boolean;
  readonly limitReached: boolean;
}

interface ConfigFields {
  readonly customEngines: readonly SearchEngine[];
  readonly hiddenIds: readonly string[];
  readonly order: readonly string[];
  readonly defaultId: string | null;
}

/**
 * The user's choices about search engines.
 *
 * Storage and sync write only the lists whose object changed, so an operation keeps the lists that it
 * doesn't change, and one that changes nothing returns the very same configuration.
 */
export class SearchEngineConfig implements ConfigFields {
  /** In the order in which they were added. */
  readonly customEngines: readonly SearchEngine[];
  /** May name engines that no longer exist, as `order` may. */
  readonly hiddenIds: readonly string[];
  readonly order: readonly string[];
  readonly defaultId: string | null;

  constructor(fields: Partial<ConfigFields> = {}) {
    this.customEngines = fields.customEngines ?? [];
    this.hiddenIds = fields.hiddenIds ?? [];
    this.order = fields.order ?? [];
    this.defaultId = fields.defaultId ?? null;
  }

  copyWith(changes: Partial<ConfigFields>): SearchEngineConfig {
    return new SearchEngineConfig({ ...this, ...changes });
  }

  engineById(brand: BrandPack, id: string | null): SearchEngine | null {
    if (id === null) return null;
    return brand.searchEngineById(id) ?? this.customEngines.find((engine) => engine.id === id) ?? null;
  }

  isHidden(engine: SearchEngine): boolean {
    return !engine.isCustom && this.hiddenIds.includes(engine.id);
  }

  chosenEngine(brand: BrandPack): SearchEngine | null {
    const engine = this.engineById(brand, this.defaultId);
    return engine && !this.isHidden(engine) ? engine : null;
  }

  /** The engine that searches use; null only when there is none at all. */
  defaultEngine(brand: BrandPack): SearchEngine | null {
    const brandDefault = brand.defaultEngineId === null ? null : brand.searchEngineById(brand.defaultEngineId);
    return this.chosenEngine(brand) ?? brandDefault ?? this.customEngines[0] ?? null;
  }

  /** Every engine, first those that the user has ordered. */
  orderedEngines(brand: BrandPack): SearchEngine[] {
    const all = [...brand.engines, ...this.customEngines.filter((engine) => !brand.searchEngineById(engine.id))];
    const place = (engine: SearchEngine) => {
      const at = this.order.indexOf(engine.id);
      return at < 0 ? this.order.length : at;
    };
    return all.sort((a, b) => place(a) - place(b));
  }

  /** What lists and pickers show. The default engine is among them even when it was hidden. */
  visibleEngines(brand: BrandPack): SearchEngine[] {
    const defaultId = this.defaultEngine(brand)?.id;
    return this.orderedEngines(brand).filter((engine) => !this.isHidden(engine) || engine.id === defaultId);
  }

  hiddenEngines(brand: BrandPack): SearchEngine[] {
    return this.orderedEngines(brand).filter((engine) => this.isShownAsHidden(brand, engine.id));
  }

  isShownAsHidden(brand: BrandPack, id: string): boolean {
    const engine = this.engineById(brand, id);
    return engine !== null && this.isHidden(engine) && id !== this.defaultEngine(brand)?.id;
  }

  canHide(brand: BrandPack, id: string): boolean {
    const isBuiltIn = brand.searchEngineById(id) !== null;
    return isBuiltIn && !this.isShownAsHidden(brand, id) && id !== this.defaultEngine(brand)?.id;
  }

  hide(brand: BrandPack, id: string): SearchEngineConfig {
    if (!this.canHide(brand, id) || this.hiddenIds.includes(id)) return this;
    return this.copyWith({ hiddenIds: [...this.hiddenIds, id] });
  }

  show(id: string): SearchEngineConfig {
    if (!this.hiddenIds.includes(id)) return this;
    return this.copyWith({ hiddenIds: this.hiddenIds.filter((hidden) => hidden !== id) });
  }

  makeDefault(brand: BrandPack, id: string): SearchEngineConfig {
    const engine = this.engineById(brand, id);
    if (engine === null) return this;
    return (this.isHidden(engine) ? this.show(id) : this).copyWith({ defaultId: id });
  }

  /** Moves one of the `visibleEngines` to another place among them; hidden engines keep theirs. */
  move(brand: BrandPack, from: number, to: number): SearchEngineConfig {
    const visible = this.visibleEngines(brand).map((engine) => engine.id);
    if (from === to || !(from in visible) || !(to in visible)) return this;
    visible.splice(to, 0, ...visible.splice(from, 1));
    const ordered = this.orderedEngines(brand).map(({ id }) =>
      this.isShownAsHidden(brand, id) ? id : visible.shift()!,
    );
    return this.copyWith({ order: [...ordered, ...this.order.filter((id) => !ordered.includes(id))] });
  }

  deleteCustom(brand: BrandPack, id: string): SearchEngineConfig {
    if (!this.customEngines.some((engine) => engine.id === id)) return this;
    const remaining = this.copyWith({
      customEngines: this.customEngines.filter((engine) => engine.id !== id),
      order: this.order.includes(id) ? this.order.filter((ordered) => ordered !== id) : this.order,
    });
    if (this.defaultId !== id) return remaining;
    // The brand's own default takes over, so it must be seen again.
    return (brand.defaultEngineId === null ? remaining : remaining.show(brand.defaultEngineId)).copyWith({
      defaultId: null,
    });
  }

  addCustom(brand: BrandPack, draft: SearchEngineDraft, makeDefault: boolean): EngineChange {
    const check = this.validate(brand, draft);
    if (!check.ok) return { config: this, check, engine: null };
    let id = newEngineId();
    while (this.engineById(brand, id)) id = newEngineId();
    const engine = customEngineFromDraft(id, draft);
    const config = this.copyWith({
      customEngines: [...this.customEngines, engine],
      defaultId: makeDefault ? id : this.defaultId,
    });
    return { config, check, engine };
  }

  editCustom(brand: BrandPack, id: string, draft: SearchEngineDraft, makeDefault: boolean): EngineChange {
    const check = this.validate(brand, draft, id);
    if (!check.ok || !this.customEngines.some((engine) => engine.id === id)) {
      return { config: this, check, engine: null };
    }
    const engine = customEngineFromDraft(id, draft);
    const config = this.copyWith({
      customEngines: this.customEngines.map((other) => (other.id === id ? engine : other)),
      defaultId: makeDefault ? id : this.defaultId,
    });
    return { config, check, engine };
  }

  /** Checks a form as it stands; `excludeId` names the engine that is being edited. */
  validate(brand: BrandPack, draft: SearchEngineDraft, excludeId: string | null = null): EngineCheck {
    const others = this.orderedEngines(brand).filter((engine) => engine.id !== excludeId);
    const name = draft.name.trim();
    const url = draft.url.trim();
    const suggestUrl = draft.suggestUrl.trim();
    const keyword = draft.keyword.trim().toLowerCase();
    const sameName = (text: string | null) => text?.toLowerCase() === name.toLowerCase();

    const nameCheck = checkField(
      name === "" ? "required" : [...name].length > MAX_ENGINE_NAME ? "tooLong" : null,
      others.find((engine) => sameName(engine.name) || sameName(engine.nameLatin)),
    );
    const urlCheck = checkField(
      url === "" ? "required" : checkSearchUrlTemplate(url),
      others.find((engine) => engine.url === url),
    );
    const keywordCheck = checkField(
      keyword === "" || isValidEngineKeyword(keyword) ? null : "invalid",
      keyword === "" ? undefined : others.find((engine) => engine.keyword === keyword),
    );
    const suggestIssue = suggestUrl === "" ? null : checkSearchUrlTemplate(suggestUrl);
    const limitReached = excludeId === null && this.customEngines.length >= MAX_CUSTOM_ENGINES;
    return {
      ok: !nameCheck.issue && !urlCheck.issue && !suggestIssue && !keywordCheck.issue && !limitReached,
      nameIssue: nameCheck.issue,
      urlIssue: urlCheck.issue,
      suggestIssue,
      keywordIssue: keywordCheck.issue,
      nameConflict: nameCheck.conflict,
      urlConflict: urlCheck.conflict,
      keywordConflict: keywordCheck.conflict,
      insecureHttp: urlCheck.issue === null && url.toLowerCase().startsWith("http://"),
      limitReached,
    };
  }
}

export interface EngineChange {
  readonly config: SearchEngineConfig;
  readonly check: EngineCheck;
  /** Null when nothing was changed. */
  readonly engine: SearchEngine | null;
}

/** What is wrong with an address that was typed for searches. */
export function checkSearchUrlTemplate(template: string): EngineFieldIssue | null {
  if (!isValidSearchUrlTemplate(template)) return "notHttp";
  return template.includes("{q}") ? null : "missingQuery";
}

function checkField(issue: EngineFieldIssue | null, conflict: SearchEngine | undefined) {
  if (issue !== null) return { issue, conflict: null };
  return conflict ? { issue: "duplicate" as const, conflict } : { issue: null, conflict: null };
}

function customEngineFromDraft(id: string, draft: SearchEngineDraft): SearchEngine {
  return new SearchEngine({
    id,
    name: draft.name.trim(),
    url: draft.url.trim(),
    suggestUrl: draft.suggestUrl.trim() || null,
    keyword: draft.keyword.trim().toLowerCase() || null,
    isCustom: true,
  });
}

function newEngineId(): string {
  const characters = "abcdefghijklmnopqrstuvwxyz0123456789";
  let id = "u_";
  while (id.length < 14) {
    const [byte = 0] = crypto.getRandomValues(new Uint8Array(1));
    // 252 is the last multiple of 36: beyond it the first letters would come more often.
    if (byte < 252) id += characters[byte % 36];
  }
  return id;
}
