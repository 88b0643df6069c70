export interface ScreenSize {
  readonly width: number;
  readonly height: number;
}

/**
 * The size of the screen that web pages are told in a view of this size. The width is the real one, since many pages
 * lay themselves out by it. Null where the view is larger than the made-up screen: no site would believe that, so pages
 * see the real screen.
 *
 * This function also runs in web pages, so it calls nothing that they could have replaced.
 */
export function toldScreen(view: ScreenSize, screen: ScreenSize): ScreenSize | null {
  const isUpright = view.height >= view.width;
  const isTall = screen.height >= screen.width;
  const short = isTall ? screen.width : screen.height;
  const long = isTall ? screen.height : screen.width;
  if ((isUpright ? view.width : view.height) > short || (isUpright ? view.height : view.width) > long) return null;
  return { width: view.width, height: isUpright ? long : short };
}
