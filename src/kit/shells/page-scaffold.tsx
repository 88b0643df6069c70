import type { ReactNode } from "react";
import { cssColor } from "../../base/color.ts";
import { skinTokensOf } from "../../theme/app-theme.ts";
import { contextKey } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { controlLabelsOf } from "../control-labels.ts";
import { glyphs } from "../glyphs.ts";
import type { PressAction } from "../press.tsx";
import { useTheme } from "../use-theme.tsx";
import { NPageBackdrop } from "./page-backdrop.tsx";
import styles from "./page-scaffold.module.css";

/** Whether a page is shown inside of another one, which has the bar at the top. */
export const PageHostKey = contextKey("page host", () => false);

/**
 * A full page: its title with the way back and its actions, and what it shows. Content that is longer than
 * the page scrolls; one that fills its parent can scroll by itself.
 */
export function NPageScaffold(props: {
  title: string;
  /** Ends a mode of the page, such as the selection of rows. A cross for it replaces the back button. */
  onClose?: PressAction | null;
  /** Controls at the end of the title bar. */
  actions?: ReactNode;
  /** Stays under the title: tabs, a search field. */
  bottom?: ReactNode;
  /** Lets a planet rise behind the page, where the skin has a sky. */
  horizon?: boolean;
  children: ReactNode;
}) {
  const { title, onClose, actions, bottom, horizon = false, children } = props;
  const context = useUiContext();
  const { centersTitles, tokens } = useTheme();
  const { route } = context;
  const embedded = context.read(PageHostKey);
  const canGoBack = route !== null && !route.isFirst;
  const closes = Boolean(onClose) || route?.fullscreenDialog;
  const back = (canGoBack || onClose) && (
    <NToolbarButton
      icon={closes ? glyphs.x : glyphs.arrowLeft}
      label={closes ? controlLabelsOf(context).close : controlLabelsOf(context).back}
      onPressed={onClose ?? (() => context.navigator.maybePop())}
    />
  );
  const lined = tokens.borderWidth > 0 && !tokens.paintsBackdrop;
  // A skin's wall may be lively: its panel colour keeps texts readable.
  const tint = tokens.backdropStyle === "skin" ? cssColor(skinTokensOf(context).barSurface) : undefined;
  const calm = tokens.backdropStyle === "space" && !horizon ? styles.calm : "";
  const form = embedded ? styles.embedded : `${centersTitles ? styles.centered : ""} ${lined ? styles.lined : ""}`;
  return (
    <NPageBackdrop horizon={horizon}>
      <main className={`${styles.page} ${form}`} style={{ background: tint }}>
        {(!embedded || back || actions) && (
          <header className={styles.bar}>
            <div className={styles.leading}>{back}</div>
            <h1 className={styles.title}>{(!embedded || back) && title}</h1>
            <div className={styles.actions}>{actions}</div>
          </header>
        )}
        {bottom}
        <div className={`${styles.body} ${calm}`}>{children}</div>
      </main>
    </NPageBackdrop>
  );
}

/** A full page without a title bar. `quiet` gives it the calm, dark backdrop. */
export function NBackdropScaffold({ quiet, children }: { quiet?: boolean; children: ReactNode }) {
  return <NPageBackdrop quiet={quiet}>{children}</NPageBackdrop>;
}
