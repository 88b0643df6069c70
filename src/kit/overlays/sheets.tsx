import type { ReactNode } from "react";
import { PopScope } from "../../toolkit/navigator.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { showBottomSheet } from "./bottom-sheet.tsx";
import { showFloatingSheet } from "./floating-sheet.tsx";
import type { PopupBuilder } from "./popup.tsx";
import { prefersFloatingSheets } from "./sheet-theme.ts";
import styles from "./sheets.module.css";

/**
 * Shows something short: options, a small form, the details of an item. From the bottom on phones, floating
 * on desktops.
 *
 * Answers the result with which its content closes it, and nothing when it is dismissed. A sheet that isn't
 * `dismissible` can only be closed by its content.
 */
export function showAdaptiveSheet<R = void>(
  context: UiContext,
  builder: PopupBuilder<R>,
  title: string,
  { dismissible = true }: { dismissible?: boolean } = {},
): Promise<R | undefined> {
  const build: PopupBuilder<R> = (close) => <PopScope canPop={dismissible}>{builder(close)}</PopScope>;
  if (prefersFloatingSheets()) return showFloatingSheet(context, build, title);
  const content: PopupBuilder<R> = (close) => <SheetContent title={title}>{build(close)}</SheetContent>;
  return showBottomSheet(context, content, { label: title, dismissible });
}

function SheetContent({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className={styles.content}>
      <h2 className={styles.title}>{title}</h2>
      {children}
    </div>
  );
}
