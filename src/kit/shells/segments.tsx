import type { ButtonHTMLAttributes, HTMLAttributes, KeyboardEvent } from "react";
import { runAction } from "../press.tsx";

/**
 * Keys, focus and roles of a row of which one segment is chosen. Parts of a page are "tabs", values of a setting a
 * "choice". Without `onChanged` it only shows what is chosen.
 */
export function segmentsOf(options: {
  kind: "tabs" | "choice";
  /** Names the row to people who can't see it. */
  name?: string;
  count: number;
  selected: number;
  onChanged: ((index: number) => unknown) | null;
}): { row: HTMLAttributes<HTMLElement>; segment(index: number): ButtonHTMLAttributes<HTMLButtonElement> } {
  const { kind, name, count, selected, onChanged } = options;
  const isChoice = kind === "choice";
  const role = isChoice ? "radio" : "tab";
  const steps: Readonly<Record<string, number>> = isChoice
    ? { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }
    : { ArrowRight: 1, ArrowLeft: -1 };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const step = steps[event.key];
    if (step === undefined || !onChanged) return;
    event.preventDefault();
    const next = (selected + step + count) % count;
    (event.currentTarget.querySelectorAll(`[role=${role}]`)[next] as HTMLElement).focus();
    runAction(() => onChanged(next));
  };
  return {
    row: { role: isChoice ? "radiogroup" : "tablist", "aria-label": name, onKeyDown },
    segment: (index) => ({
      type: "button",
      role,
      [isChoice ? "aria-checked" : "aria-selected"]: index === selected,
      "aria-disabled": onChanged ? undefined : true,
      tabIndex: index === selected ? 0 : -1,
      onClick: onChanged ? () => runAction(() => onChanged(index)) : undefined,
    }),
  };
}
