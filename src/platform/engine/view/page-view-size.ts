import { type ValueListenable, ValueNotifier } from "../../../toolkit/change-notifier.ts";
import type { ScreenSize } from "../told-screen.injected.ts";

const size = new ValueNotifier<ScreenSize>({ width: 412, height: 780 });

/** How large web pages are shown: to them it is the screen. That of a usual phone until a view is there. */
export const pageViewSize: ValueListenable<ScreenSize> = size;

/** Only for the view that shows pages. */
export function publishPageViewSize(width: number, height: number): void {
  const { value } = size;
  // A view that goes, or lies behind a screen, has none.
  const isNew = width > 0 && height > 0 && (width !== value.width || height !== value.height);
  if (isNew) size.value = { width, height };
}
