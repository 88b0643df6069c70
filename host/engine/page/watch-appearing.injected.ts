/** Tells when the page comes to the front. */
export function watchAppearing(tell: (text: string) => void) {
  // A minimised window stays hidden when a page calls it to the front, and only gets the focus.
  const isAhead = () => document.visibilityState === "visible" || document.hasFocus();
  const look = () => isAhead() && tell("");
  if (window === top) {
    document.addEventListener("visibilitychange", look);
    addEventListener("focus", (event) => event.target === window && look());
    // The page may have been called to the front before this document came.
    look();
  }
  return { isAhead };
}
