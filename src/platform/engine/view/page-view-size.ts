import { type ValueListenable, ValueNotifier } from "../../../toolkit/change-notifier.ts";
import type { ScreenSize } from "../told-screen.injected.ts";

const size = new ValueNotifier<ScreenSize>({ width: 412, height: 780 });

/**
 * The size in which web pages are shown, which they take for the screen's. That of a usual phone until there is a view.
 */
export const pageViewSize: ValueListenable<ScreenSize> = size;

/** Only for the view that shows pages. */
export function publishPageViewSize(width: number, height: number): void {
  const { value } = size;
  // A view that goes, or lies behind a screen, has no size.
  const isNew = width > 0 && height > 0 && (width !== value.width || height !== value.height);
  if (isNew) size.value = { width, height };
}
