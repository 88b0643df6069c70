import type { CSSProperties } from "react";
import { deviceFacts } from "./device-facts.ts";

/** The properties that decide how much room a text takes. What isn't given comes from the page's body. */
export type TextStyle = Pick<
  CSSProperties,
  "fontFamily" | "fontFeatureSettings" | "fontSize" | "fontStyle" | "fontWeight" | "letterSpacing" | "lineHeight"
>;

export interface TextSize {
  readonly width: number;
  readonly height: number;
  readonly lines: number;
}

/** Enough for the texts of several screens. */
const CACHED_TEXTS = 2000;

const measured = new Map<string, TextSize>();
let probe: HTMLElement | null = null;

/** The room that `text` takes in lines of at most `maxWidth`, exactly as the browser lays it out. */
export function measureText(text: string, style: TextStyle, maxWidth = Number.POSITIVE_INFINITY): TextSize {
  const key = JSON.stringify([text, style, maxWidth, deviceFacts.value.textScale]);
  const known = measured.get(key);
  if (known) return known;
  probe ??= createProbe();
  probe.style.cssText = "position: absolute; width: max-content; white-space: pre-wrap; overflow-wrap: break-word";
  for (const [name, value] of Object.entries(style)) probe.style.setProperty(cssName(name), cssValue(name, value));
  if (Number.isFinite(maxWidth)) probe.style.maxWidth = `${maxWidth}px`;
  probe.textContent = text;
  const box = probe.getBoundingClientRect();
  const range = document.createRange();
  range.selectNodeContents(probe);
  const tops = new Set(Array.from(range.getClientRects(), (line) => Math.round(line.top)));
  const size = { width: box.width, height: box.height, lines: tops.size };
  if (measured.size >= CACHED_TEXTS) measured.clear();
  measured.set(key, size);
  return size;
}

/** The element that is measured has a container of its own: laying it out leaves the rest of the page alone. */
function createProbe(): HTMLElement {
  const frame = document.createElement("div");
  frame.ariaHidden = "true";
  frame.style.cssText = "position: fixed; width: 0; height: 0; contain: strict; visibility: hidden";
  const element = document.createElement("div");
  frame.append(element);
  document.body.append(frame);
  // A font that arrives late changes every size.
  document.fonts.addEventListener("loadingdone", () => measured.clear());
  return element;
}

function cssName(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
}

function cssValue(name: string, value: string | number): string {
  const plain = typeof value === "string" || name === "fontWeight" || name === "lineHeight";
  return plain ? String(value) : `${value}px`;
}
