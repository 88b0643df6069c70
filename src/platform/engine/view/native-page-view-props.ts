import type { ReactNode } from "react";

/** What the surface that shows a tab's page is given; it fills its parent. */
export interface NativePageViewProps {
  /**
   * Told when this view becomes the current one, the newest: only there does the engine draw, and `showTab` says which
   * tab. Told as well when a newer view covers it.
   */
  readonly onCurrentChanged: (isCurrent: boolean) => void;
  /** Wraps what opens over the page, so that it looks like the place in which the page stands. */
  readonly dress: (content: ReactNode) => ReactNode;
}
