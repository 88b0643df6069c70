/** Tells when the page comes to the front. */
export function watchAppearing(tell: (text: string) => void) {
  // A window that was put away stays hidden when it is called up, and only gets the focus.
  const isAhead = () => document.visibilityState === "visible" || document.hasFocus();
  const look = () => isAhead() && tell("");
  if (window === top) {
    document.addEventListener("visibilitychange", look);
    addEventListener("focus", (event) => event.target === window && look());
    // The page that was called up may have gone elsewhere at the same moment.
    look();
  }
  return { isAhead };
}
