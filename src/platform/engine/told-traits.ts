/** How a device that is made up appears to sites. Page engine and screens ask here, so that they say the same. */

/** Phones tell the nearest power of two, 8 at the most. */
export function toldMemory(gigabytes: number): number {
  const lower = 2 ** Math.floor(Math.log2(gigabytes));
  return Math.min(gigabytes > lower * 1.5 ? lower * 2 : lower, 8);
}

export interface ScreenSize {
  readonly width: number;
  readonly height: number;
}

/**
 * The screen of which pages are told in a view of this size. Its width is the real one, by which many lay themselves
 * out. Null where the view is larger than the screen: nobody would believe that, so they see the real one.
 *
 * It runs in pages, too, and calls nothing that they could have replaced.
 */
export function toldScreen(view: ScreenSize, screen: ScreenSize): ScreenSize | null {
  const isUpright = view.height >= view.width;
  const isTall = screen.height >= screen.width;
  const short = isTall ? screen.width : screen.height;
  const long = isTall ? screen.height : screen.width;
  if ((isUpright ? view.width : view.height) > short || (isUpright ? view.height : view.width) > long) return null;
  return { width: view.width, height: isUpright ? long : short };
}
