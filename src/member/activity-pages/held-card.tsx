import type { ReactNode } from "react";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { CircularProgress } from "../../kit/content/controls/circular-progress.tsx";
import { NSurfaceCard } from "../../kit/content/tiles/surface-card.tsx";
import type { PressAction } from "../../kit/press.tsx";
import styles from "./held-card.module.css";

/** Says in the place of a section's content why there is none, so that the character above has something to hold. */
export function NoteCard({ text, button }: { text: string; button?: { label: string; onPressed: PressAction } }) {
  return (
    <div className={styles.card}>
      <NSurfaceCard>
        <div className={styles.note}>
          {text}
          {button && <NActionButton {...button} filled size="compact" />}
        </div>
      </NSurfaceCard>
    </div>
  );
}

export function LoadingCard() {
  return (
    <div className={`${styles.card} ${styles.late}`} aria-busy="true">
      <NSurfaceCard>
        <div className={styles.note}>
          <CircularProgress size={36} strokeWidth={4} />
        </div>
      </NSurfaceCard>
    </div>
  );
}

/** For a list group that comes first: it begins right below the head. */
export function HeldGroup({ children }: { children: ReactNode }) {
  return <div className={styles.group}>{children}</div>;
}
