import type { ReactNode } from "react";

/** What the surface that shows a tab's page is given; it fills its parent. */
export interface NativePageViewProps {
  /** Called once, when the engine's view exists: from then on `showTab` says which tab it shows. */
  readonly onCreated: (viewId: number) => void;
  /** Gives what opens over the page the look of the place in which the page stands. */
  readonly dress: (content: ReactNode) => ReactNode;
}
