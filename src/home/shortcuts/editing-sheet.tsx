/*
 * Offers the shortcuts that were taken off the home page as buttons, above a filled button that
 * calls onDone. A tap hands its entry to restore on the shared shortcuts object. The component
 * keeps no state of its own, so the list follows what useEntries returns. While nothing is
 * removed, heading and list are left out and just the closing button stays.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { runAction } from "../../kit/press.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { HomePageProps } from "../home-page.tsx";
import styles from "./editing-sheet.module.css";
import { useEntries } from "./shortcuts-section.tsx";

/** The sheet below the page while shortcuts are changed: it brings removed ones back, and ends the changing. */
export function EditingSheet(props: Pick<HomePageProps, "parts" | "sections" | "tab"> & { onDone: () => void }) {
  const { parts, sections, tab, onDone } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  // A brand entry that is restored keeps its id. Others go through add and come back under a new
  // "user:" id.
  const { removed } = useEntries(parts.shortcuts, sections, tab.incognito);
  return (
    <div className={styles.sheet}>
      {removed.length > 0 && (
        <>
          <h3>{texts.pick("点一下恢复", "點一下恢復", "Tap to put back")}</h3>
          <div className={styles.removed}>
            {removed.map((entry) => (
              <button key={entry.id} type="button" onClick={() => runAction(() => parts.shortcuts.restore(entry))}>
                <Ink />
                <NIcon glyph={glyphs.plus} size={16} />
                <span>{entry.title}</span>
              </button>
            ))}
          </div>
        </>
      )}
      <NActionButton label={texts.pick("完成", "完成", "Done")} filled onPressed={onDone} />
    </div>
  );
}
