import type { FieldSuggestions, Suggestion } from "../../../../src/platform/engine/view/view-messages.ts";
import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";

declare const dom: DomAgent;

/** Tells what the list of a text field has for the text in it, and puts the person's choice there. */
export interface SuggestionAgent {
  /** Null when the person wants none. */
  suggested(value: string | null): void;
}

export function startSuggestionAgent(tellHost: (news: string) => void): SuggestionAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { originOf, focusedElement, isTextField, tellPage } = dom;
  /** How often the field is looked at: its page may fill the list while the person types, and move the field. */
  const LOOK_MS = 150;
  const SHORTEST_MS = 30;
  const MOST_READ = 10_000;
  const MOST_TOLD = 100;
  const LONGEST = 1000;
  /** The field that the person is in; with `wantsAll` they have asked for the whole list. */
  let asked: { readonly field: HTMLInputElement; readonly wantsAll: boolean } | null = null;
  let isShown = false;
  let told = "";
  let lastPlace = "";
  let lookedAt = 0;
  let next: ReturnType<typeof setTimeout> | undefined;
  /** The last choice. The page has heard of it already. */
  let chosen: { readonly field: HTMLInputElement; readonly text: string } | null = null;

  function look(): void {
    lookedAt = performance.now();
    const field = asked?.field;
    if (!field || focusedElement() !== field || !isTextField(field) || document.hidden) {
      forget();
      return;
    }
    const { left, top, right, bottom } = field.getBoundingClientRect();
    const { offsetLeft, offsetTop, width, height, scale } = visualViewport!;
    // Only the part in sight counts: a frame could else put its list anywhere over the page around it.
    const [x, y] = [Math.max(left - offsetLeft, 0), Math.max(top - offsetTop, 0)];
    const [seenWidth, seenHeight] = [Math.min(right - offsetLeft, width) - x, Math.min(bottom - offsetTop, height) - y];
    const place = { x, y, width: seenWidth, height: seenHeight };
    const seen = JSON.stringify([place, scale, innerWidth]);
    // While the field moves, its list is hidden.
    const isMoving = lastPlace !== "" && lastPlace !== seen;
    lastPlace = seen;
    const isInSight = seenWidth > 0 && seenHeight > 0;
    const options = isMoving || !isInSight ? [] : suggestionsFor(field, asked!.wantsAll);
    show(options.length > 0 ? { field: place, options } : null);
    clearTimeout(next);
    next = setTimeout(look, LOOK_MS);
  }

  function show(suggestions: FieldSuggestions | null): void {
    isShown = suggestions !== null;
    const news = JSON.stringify(suggestions);
    // A frame repeats what it suggests, since it doesn't know when it is moved or taken away.
    if (news === told && (window === top || !isShown)) return;
    told = news;
    tell({ type: "suggestions", suggestions });
  }

  function forget(): void {
    asked = null;
    lastPlace = "";
    clearTimeout(next);
    if (isShown) show(null);
  }

  function ask(field: HTMLInputElement, wantsAll: boolean): void {
    asked = { field, wantsAll };
    // The last list may have been taken away, or never shown.
    told = "";
    clearTimeout(next);
    // After the page's own listeners: they may fill the list.
    next = setTimeout(look, Math.max(lookedAt + SHORTEST_MS - performance.now(), 0));
  }

  function optionsOf(field: HTMLInputElement): HTMLOptionElement[] {
    const all = field.list?.options ?? [];
    return Array.from({ length: Math.min(all.length, MOST_READ) }, (_, index) => all[index]!);
  }

  /** Each word must be somewhere in an option, as in Chromium's own list. */
  function suggestionsFor(field: HTMLInputElement, wantsAll: boolean): Suggestion[] {
    const text = field.value.slice(lengthOfKept(field)).toLowerCase();
    const words = wantsAll ? [] : text.split(/\s+/).filter(Boolean);
    const found: Suggestion[] = [];
    for (const { value, label, disabled } of optionsOf(field)) {
      if (disabled || value === "" || value.length > LONGEST) continue;
      const named = label === value ? "" : label.slice(0, LONGEST);
      const searched = [value.toLowerCase(), named.toLowerCase()];
      if (words.every((word) => searched.some((part) => part.includes(word)))) found.push({ value, label: named });
      if (found.length === MOST_TOLD) break;
    }
    return found;
  }

  /** A field for several email addresses suggests only the last one. */
  function lengthOfKept(field: HTMLInputElement): number {
    return field.type === "email" && field.multiple ? /^(.*,)?\s*/s.exec(field.value)![0].length : 0;
  }

  function suggested(value: string | null): void {
    const field = asked?.field;
    forget();
    if (value === null || !field || focusedElement() !== field || !isTextField(field)) return;
    const text = field.value.slice(0, lengthOfKept(field)) + value;
    if (text === field.value) return;
    field.value = text;
    chosen = { field, text };
    tellPage(field);
  }

  function fieldWithList(event: Event): HTMLInputElement | null {
    const field = originOf(event);
    return event.isTrusted && field instanceof HTMLInputElement && field.list && isTextField(field) ? field : null;
  }

  /** Whether the field holds one of its options: then the person wants to see the others. */
  function isChosen(field: HTMLInputElement): boolean {
    return optionsOf(field).some(({ value }) => value === field.value);
  }

  /** Chromium draws an arrow at the end of such a field. */
  function isOnArrow(field: HTMLInputElement, x: number): boolean {
    const { left, right } = field.getBoundingClientRect();
    const { direction, fontSize, paddingInlineEnd, borderInlineEndWidth } = getComputedStyle(field);
    const arrow = Math.max(2 * Number.parseFloat(fontSize), 24);
    const reach = Number.parseFloat(paddingInlineEnd) + Number.parseFloat(borderInlineEndWidth) + arrow;
    return direction === "rtl" ? x < left + reach : x > right - reach;
  }

  addEventListener(
    "scroll",
    ({ target }) => {
      if (isShown && target instanceof Node && target.contains(asked?.field ?? null)) show(null);
    },
    { capture: true, passive: true },
  );
  addEventListener(
    "input",
    (event) => {
      const field = fieldWithList(event);
      if (field) ask(field, false);
    },
    true,
  );
  addEventListener(
    "click",
    (event) => {
      const field = fieldWithList(event);
      if (!field) return;
      const isArrow = isOnArrow(field, event.clientX);
      if (isArrow && isShown) forget();
      else ask(field, isArrow || isChosen(field));
    },
    true,
  );
  addEventListener("keydown", ({ key }) => (key === "Enter" || key === "Escape") && forget(), true);
  // After the page's own listeners: it may have a list of its own.
  addEventListener("keydown", (event) => {
    const field = fieldWithList(event);
    // In a field for numbers the arrows count up and down.
    const isMeant = field && field.type !== "number" && !event.defaultPrevented;
    if (!isMeant || isShown || !/^Arrow(Down|Up)$/.test(event.key)) return;
    ask(field, isChosen(field));
    // Else the key would scroll the page.
    event.preventDefault();
  });
  // If the person had typed before the choice, Chromium would tell the page of the change once more when they leave the
  // field.
  addEventListener(
    "change",
    (event) => {
      if (!event.isTrusted || originOf(event) !== chosen?.field) return;
      if (chosen.field.value === chosen.text) event.stopImmediatePropagation();
      chosen = null;
    },
    true,
  );
  addEventListener(
    "focusout",
    () => {
      chosen = null;
      forget();
    },
    true,
  );

  return { suggested };
}
