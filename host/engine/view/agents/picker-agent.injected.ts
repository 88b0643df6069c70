import type { DatePicker, PickerOption } from "../../../../src/platform/engine/view/view-messages.ts";
import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";

declare const dom: DomAgent;

/** Tells when a field wants a list or a picker, and puts the person's choice into it. */
export interface PickerAgent {
  /**
   * The person has answered: that the field's own picker closes now means nothing any more. Tells whether it is still
   * open.
   */
  answered(): boolean;
  /**
   * Selects the neighbour of this option, so that one step down chooses the option itself: the page then hears of the
   * choice from Chromium, but not of the key. False when there is nothing to change.
   */
  aimAt(option: number): boolean;
  /** Chooses exactly these options of a list that takes several. */
  choose(options: number[]): void;
  setValue(value: string): void;
  /** The picker was closed without a choice. */
  dismiss(): void;
}

export function startPickerAgent(tellHost: (news: string) => void): PickerAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { after, originOf, isFromTouch, focusedElement, labelOf, tellPage, hideNextKey } = dom;
  const DATES = new Set(["date", "datetime-local", "month", "week", "time"]);
  let picked: HTMLSelectElement | HTMLInputElement | null = null;
  let pickerWatch: ReturnType<typeof setInterval> | undefined;

  /** Chromium opens its own pickers, which nobody sees: that they are open tells that one is wanted. */
  function lookForPicker(): void {
    const found = [focusedElement(), document.querySelector(":is(select, input):open")];
    const element = found.find((candidate) => candidate?.matches(":is(select, input):open"));
    if (element && element !== picked) ask(element as HTMLSelectElement | HTMLInputElement, true);
  }

  function ask(element: HTMLSelectElement | HTMLInputElement, native: boolean): void {
    if (element instanceof HTMLSelectElement) {
      // A list with this look is a part of the page, and so of its picture.
      if (native && getComputedStyle(element).appearance === "base-select") return;
      const options = optionsOf(element);
      tell({ type: "options", label: labelOf(element), multiple: element.multiple, native, options });
    } else if (element.type === "color") {
      const suggestions = [...(element.list?.options ?? [])].slice(0, 40).map(({ value }) => value.slice(0, 100));
      tell({ type: "color", native, label: labelOf(element), value: element.value, suggestions });
    } else if (DATES.has(element.type)) {
      const { type, required } = element;
      // Another field of the same kind empties what such a field can't hold. Years of five digits are nobody's, and
      // would sort before others.
      const sieve = Object.assign(document.createElement("input"), { type });
      const sifted = (text: string) => {
        sieve.value = text;
        return /^\d{5}/.test(sieve.value) ? "" : sieve.value;
      };
      const [value, min, max] = [sifted(element.value), sifted(element.min), sifted(element.max)];
      const initial = sifted(element.defaultValue);
      const kind = type as DatePicker["kind"];
      const usualStep = kind === "time" || kind === "datetime-local" ? 60 : 1;
      const wanted = Number(element.step);
      const step = element.step === "any" ? 0 : wanted > 0 && Number.isFinite(wanted) ? wanted : usualStep;
      const picker = { kind, label: labelOf(element), value, min, max, initial, step, required };
      tell({ type: "date", native, picker });
    } else return;
    picked = element;
    clearInterval(pickerWatch);
    const focused = focusedElement();
    pickerWatch = setInterval(() => {
      // Chromium also closes its list when the page's size changes, as by a turned phone or its keyboard. A page that
      // closes the list takes the focus away.
      const isWanted = !native || !(element instanceof HTMLSelectElement) || focusedElement() === focused;
      const isOpen = element.isConnected && (isWanted || element.matches(":open"));
      if (!isOpen && picked === element) endPicker(true);
    }, 200);
  }

  function answered(): boolean {
    clearInterval(pickerWatch);
    return picked?.matches(":open") === true;
  }

  function endPicker(byPage: boolean): void {
    clearInterval(pickerWatch);
    picked = null;
    if (byPage) tell({ type: "closed" });
  }

  /** The options as they are listed, each group with its headline before them. */
  function listOf(select: HTMLSelectElement): (HTMLOptionElement | HTMLOptGroupElement)[] {
    const list = [...select.querySelectorAll<HTMLOptionElement | HTMLOptGroupElement>("option, optgroup")];
    return list.filter((item) => item instanceof HTMLOptGroupElement || getComputedStyle(item).display !== "none");
  }

  function isDisabled(item: HTMLOptionElement | HTMLOptGroupElement): boolean {
    return item.disabled || (item.parentElement instanceof HTMLOptGroupElement && item.parentElement.disabled);
  }

  function optionsOf(select: HTMLSelectElement): PickerOption[] {
    return listOf(select)
      .slice(0, 10_000)
      .map((item) => ({
        text: (item instanceof HTMLOptionElement ? item.label || item.text : item.label).slice(0, 1000),
        isGroup: item instanceof HTMLOptGroupElement,
        inGroup: item.parentElement instanceof HTMLOptGroupElement,
        disabled: isDisabled(item),
        selected: item instanceof HTMLOptionElement && item.selected,
      }));
  }

  function aimAt(index: number): boolean {
    const select = picked;
    endPicker(false);
    if (!(select instanceof HTMLSelectElement)) return false;
    const list = listOf(select);
    const reachable = list.filter((item) => item instanceof HTMLOptionElement && !isDisabled(item));
    const wanted = reachable.indexOf(list[index]!);
    if (wanted < 0 || reachable[wanted] === select.selectedOptions[0]) return false;
    select.focus();
    select.selectedIndex = wanted === 0 ? -1 : (reachable[wanted - 1] as HTMLOptionElement).index;
    hideNextKey();
    return true;
  }

  function choose(chosen: number[]): void {
    const select = picked;
    endPicker(false);
    if (!(select instanceof HTMLSelectElement)) return;
    const before = JSON.stringify(optionsOf(select));
    for (const [index, item] of listOf(select).entries()) {
      if (item instanceof HTMLOptionElement && !isDisabled(item)) item.selected = chosen.includes(index);
    }
    if (JSON.stringify(optionsOf(select)) !== before) tellPage(select);
  }

  function setValue(value: string): void {
    const input = picked;
    endPicker(false);
    if (!(input instanceof HTMLInputElement) || input.value === value) return;
    input.value = value;
    tellPage(input);
  }

  function dismiss(): void {
    endPicker(false);
  }

  /** Fields that a finger opens as a whole, while a mouse reaches their parts. */
  function isOpenedByTouch(element: Element): element is HTMLInputElement {
    return element instanceof HTMLInputElement && DATES.has(element.type) && !element.disabled && !element.readOnly;
  }

  addEventListener(
    "mousedown",
    (event) => {
      after(lookForPicker);
      const field = originOf(event);
      if (!isFromTouch(event) || !isOpenedByTouch(field)) return;
      after(() => {
        if (!event.defaultPrevented && field !== picked) ask(field, field.matches(":open"));
      });
    },
    true,
  );
  let touched = { x: 0, y: 0 };
  addEventListener(
    "touchstart",
    ({ changedTouches: [finger] }) => {
      touched = { x: finger!.clientX, y: finger!.clientY };
    },
    { capture: true, passive: true },
  );
  // The rows of a list that takes several options are too small for a finger.
  addEventListener(
    "touchend",
    (event) => {
      const list = originOf(event).closest("select");
      const { clientX, clientY } = event.changedTouches[0]!;
      const isTap =
        event.isTrusted && event.touches.length === 0 && Math.hypot(clientX - touched.x, clientY - touched.y) < 10;
      if (!isTap || !list?.multiple || list.disabled || !event.cancelable || event.defaultPrevented) return;
      event.preventDefault();
      list.focus();
      ask(list, false);
    },
    { passive: false },
  );
  addEventListener("click", () => after(lookForPicker), true);
  addEventListener("keydown", () => after(lookForPicker), true);

  return { answered, aimAt, choose, setValue, dismiss };
}
