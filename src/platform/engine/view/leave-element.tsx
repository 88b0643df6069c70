const TABBABLE = "a[href], button, input, select, textarea, [tabindex], [contenteditable], summary, iframe";

/** Moves the focus to what the Tab key would reach after, or before, everything inside `element`. */
export function leaveElement(element: HTMLElement, backwards: boolean): void {
  const all = [...document.querySelectorAll<HTMLElement>(TABBABLE)].filter(
    (candidate) =>
      !element.contains(candidate) &&
      candidate.tabIndex >= 0 &&
      !candidate.closest("[inert]") &&
      !candidate.matches(":disabled") &&
      candidate.checkVisibility({ visibilityProperty: true, contentVisibilityAuto: true }),
  );
  const follows = (candidate: HTMLElement) =>
    (element.compareDocumentPosition(candidate) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  const next = backwards ? (all.findLast((one) => !follows(one)) ?? all.at(-1)) : (all.find(follows) ?? all[0]);
  if (next) next.focus();
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
