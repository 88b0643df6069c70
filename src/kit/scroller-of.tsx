/** The element that scrolls this one. */
export function scrollerOf(element: HTMLElement): HTMLElement {
  let scroller = element;
  while (scroller.parentElement && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) {
    scroller = scroller.parentElement;
  }
  return scroller;
}
