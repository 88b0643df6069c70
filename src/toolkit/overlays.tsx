import { memo, type ReactNode } from "react";
import { ChangeNotifier } from "./change-notifier.ts";
import styles from "./overlays.module.css";
import type { OverlayHost } from "./ui-context.ts";
import { useSelected } from "./use-value.ts";

interface OverlayEntry {
  readonly id: number;
  readonly build: () => ReactNode;
}

/** The overlays in the order in which they came: newer ones lie above. */
export class OverlayStack extends ChangeNotifier implements OverlayHost {
  #entries: readonly OverlayEntry[] = [];
  #lastId = 0;

  get entries(): readonly OverlayEntry[] {
    return this.#entries;
  }

  insert(build: () => ReactNode): () => void {
    const entry = { id: ++this.#lastId, build };
    this.#entries = [...this.#entries, entry];
    this.notify();
    return () => {
      if (!this.#entries.includes(entry)) return;
      this.#entries = this.#entries.filter((other) => other !== entry);
      this.notify();
    };
  }
}

/**
 * Lets presses through except where an overlay sets `pointer-events: auto`.
 *
 * Screen readers read new overlays aloud. They do so reliably only in a layer that was there before the overlay.
 */
export function OverlayLayer({ stack }: { stack: OverlayStack }) {
  const entries = useSelected(stack, () => stack.entries);
  return (
    <div className={styles.layer} aria-live="polite">
      {entries.map((entry) => (
        <Overlay key={entry.id} build={entry.build} />
      ))}
    </div>
  );
}

const Overlay = memo(function Overlay({ build }: { build: () => ReactNode }) {
  return <div className={styles.overlay}>{build()}</div>;
});
