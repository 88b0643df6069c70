import { type ReactNode, useLayoutEffect, useRef } from "react";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import type { PressAction } from "../../kit/press.tsx";
import styles from "./answer-sheet.module.css";

/** For this long new buttons ignore presses: the one that brought them may have been a double press. */
const PAUSE_MS = 400;

interface SheetButton {
  readonly label: string;
  readonly onPressed: PressAction | null;
}

/**
 * What a sheet shows from its question to the outcome: height and buttons stay where they are, and the words change.
 * What is new takes a moment before it can be pressed.
 */
export function AnswerSheet(props: {
  art: ReactNode;
  title: string;
  children: ReactNode;
  primary: SheetButton;
  secondary: SheetButton | null;
}) {
  const { art, title, children, primary, secondary } = props;
  const shownAt = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is another question or answer.
  useLayoutEffect(() => {
    shownAt.current = performance.now();
  }, [title, primary.label]);
  const afterPause = (action: PressAction | null) =>
    action && (() => (performance.now() - shownAt.current < PAUSE_MS ? undefined : action()));
  return (
    <div className={styles.sheet}>
      <div className={styles.art}>{art}</div>
      <div className={styles.texts} role="status">
        <h2>{title}</h2>
        {children}
      </div>
      <NActionButton filled label={primary.label} onPressed={afterPause(primary.onPressed)} />
      <div>{secondary && <NActionButton textOnly label={secondary.label} onPressed={secondary.onPressed} />}</div>
    </div>
  );
}
