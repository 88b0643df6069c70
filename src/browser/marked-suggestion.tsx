import { useEffect, useRef, useState } from "react";
import { runAction } from "../kit/press.tsx";

/** The id of the marked row's element, by which the address field names it to people who can't see it. */
export const MARKED_ID = "marked-suggestion";

/**
 * Lets the arrow keys go through the suggestions while the focus stays in the address field, and Enter open the
 * marked one. Answers its address; null until a key has marked one.
 */
export function useMarkedSuggestion(
  typed: string,
  urls: readonly string[],
  open: (url: string) => unknown,
): string | null {
  const [mark, setMark] = useState({ typed, url: null as string | null });
  // Whoever goes on typing wants the text, and not the marked suggestion.
  const marked = mark.typed === typed && mark.url !== null && urls.includes(mark.url) ? mark.url : null;

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.isComposing || !(event.target instanceof HTMLInputElement)) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step !== undefined && urls.length > 0) {
      // Between the last and the first one stands the text itself.
      const places = [null, ...urls];
      const next = places[(places.indexOf(marked) + step + places.length) % places.length]!;
      setMark({ typed, url: next });
    } else if (event.key === "Enter" && marked !== null) runAction(() => open(marked));
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const latest = useRef(onKeyDown);
  useEffect(() => {
    latest.current = onKeyDown;
  });
  useEffect(() => {
    // Before the field itself hears of the key.
    const listen = (event: KeyboardEvent) => latest.current(event);
    addEventListener("keydown", listen, { capture: true });
    return () => removeEventListener("keydown", listen, { capture: true });
  }, []);

  useEffect(() => {
    const field = document.activeElement;
    if (marked === null) return;
    field?.setAttribute("aria-activedescendant", MARKED_ID);
    document.getElementById(MARKED_ID)?.scrollIntoView({ block: "nearest" });
    return () => field?.removeAttribute("aria-activedescendant");
  }, [marked]);
  return marked;
}
