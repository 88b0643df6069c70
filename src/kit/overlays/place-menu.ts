interface Place {
  readonly x: number;
  readonly y: number;
}

/** The place at which a menu opens. */
export interface MenuAnchor extends Place {
  /** Where the menu ends when it opens upwards: the upper edge of a button that it must not cover. */
  readonly top?: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** The upper left corner of a menu: at the anchor, or turned to the side where there is room. */
export function placeMenu(anchor: MenuAnchor, menu: Size, screen: Size): Place {
  const along = (start: number, length: number, room: number, turned = start) =>
    start + length > room ? Math.min(Math.max(turned - length, 0), room) : start;
  return { x: along(anchor.x, menu.width, screen.width), y: along(anchor.y, menu.height, screen.height, anchor.top) };
}
