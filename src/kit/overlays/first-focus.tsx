/**
 * As the `ref` of a dialog: it takes the focus, so that its name is read aloud, unless something in it has it
 * already. It needs a `tabIndex` of -1.
 */
export function takeFirstFocus(dialog: HTMLElement | null): void {
  if (dialog && !dialog.contains(document.activeElement)) dialog.focus({ preventScroll: true });
}
