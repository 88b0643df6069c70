import { type RefObject, useEffect, useLayoutEffect, useState } from "react";
import type { PictureSize } from "../toolkit/picture-cache.ts";

/** The last box of all elements of one kind. */
export interface BoxMemory {
  box: PictureSize | null;
}

/**
 * The size of an element, known before anything is shown; null while it has none. With a `memory` it begins with the
 * size that the last such element had: mostly that is right, and saves drawing the content a second time.
 */
export function useBox(element: RefObject<HTMLElement | null>, memory?: BoxMemory): PictureSize | null {
  const [box, setBox] = useState<PictureSize | null>(memory?.box ?? null);
  useEffect(() => {
    if (memory && box) memory.box = box;
  }, [memory, box]);
  useLayoutEffect(() => {
    const frame = element.current;
    if (!frame) return;
    const measure = () => {
      const { offsetWidth: width, offsetHeight: height } = frame;
      setBox((old) => {
        if (width === 0 || height === 0) return null;
        return old?.width === width && old.height === height ? old : { width, height };
      });
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(frame);
    return () => observer.disconnect();
  }, [element]);
  return box;
}
