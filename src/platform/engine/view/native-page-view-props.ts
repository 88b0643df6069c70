import type { ReactNode } from "react";

/** What the surface that shows a tab's page is given; it fills its parent. */
export interface NativePageViewProps {
  /**
   * The engine draws into one view, the newest that is there. Told when this one becomes that, and `showTab` says
   * which tab it shows; and when another one covers it.
   */
  readonly onCurrentChanged: (isCurrent: boolean) => void;
  /** Gives what opens over the page the look of the place in which the page stands. */
  readonly dress: (content: ReactNode) => ReactNode;
}
