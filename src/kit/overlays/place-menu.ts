interface Place {
  readonly x: number;
  readonly y: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** The upper left corner of a menu: at the anchor, or turned to the side where there is room. */
export function placeMenu(anchor: Place, menu: Size, screen: Size): Place {
  const along = (start: number, length: number, room: number) =>
    start + length > room ? Math.min(Math.max(start - length, 0), room) : start;
  return { x: along(anchor.x, menu.width, screen.width), y: along(anchor.y, menu.height, screen.height) };
}
