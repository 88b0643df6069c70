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

/** The upper left corner of a menu: at the anchor, or turned to the side where there is room, and always in sight. */
export function placeMenu(anchor: MenuAnchor, menu: Size, screen: Size): Place {
  const along = (start: number, length: number, room: number, turned = start) =>
    Math.max(Math.min(start + length > room ? turned - length : start, room - length), 0);
  return { x: along(anchor.x, menu.width, screen.width), y: along(anchor.y, menu.height, screen.height, anchor.top) };
}
