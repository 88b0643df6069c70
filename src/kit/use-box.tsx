import { type RefObject, useLayoutEffect, useState } from "react";
import type { PictureSize } from "../toolkit/picture-cache.ts";

/** The room that an element gets, known before anything is drawn with it; null while there is none. */
export function useBox(element: RefObject<HTMLElement | null>): PictureSize | null {
  const [box, setBox] = useState<PictureSize | null>(null);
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
