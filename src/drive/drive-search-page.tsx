/*
 * Searches the drive by name while a person types. Typed text first waits in a timer and then
 * becomes the query, and a new query mounts a new result list that loads its pages by cursor. The
 * list reports the total upwards, where it is stored with its query. An empty query shows a hint
 * and sends no request.
 */
import { useEffect, useRef, useState } from "react";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { NSearchField } from "../kit/content/controls/search-field.tsx";
import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { systemClock, type Timer } from "../toolkit/clock.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import { DriveFileRow } from "./drive-file-row.tsx";
import type { DriveParts } from "./drive-parts.ts";
import { DriveScaffold, useListTexts } from "./drive-screen.tsx";
import styles from "./drive-search-page.module.css";
import { openDriveEntry } from "./open-drive-file.tsx";

/**
 * The pause in typing, in milliseconds, that starts a search. Keystrokes at 0, 100 and 200 ms lead
 * to one change of the query, at 500 ms.
 */
const TYPING_MS = 300;

/** Finds files and folders by their names. A folder that is chosen here is the page's result. */
export function DriveSearchPage({ drive }: { drive: DriveParts }) {
  const texts = driveLocalizationsOf(useUiContext());
  const [query, setQuery] = useState("");
  // The total is kept with the query it was counted for and is shown while the two match. An old
  // count thus disappears as soon as the query changes, before the new one is known.
  const [found, setFound] = useState<{ readonly query: string; readonly total: number } | null>(null);
  const timer = useRef<Timer | null>(null);
  // Without this, a timer still waiting when the page closes would fire for a page that is gone.
  useEffect(() => () => timer.current?.cancel(), []);
  const hint = texts.pick("搜文件和文件夹的名字", "Search file and folder names");
  return (
    <DriveScaffold title={texts.pick("搜索", "Search")}>
      <div className={styles.field} ref={focusField}>
        <NSearchField
          hint={hint}
          onChanged={(text) => {
            // The earlier timer has to go first, or each keystroke would bring its own search.
            // Because of the trimming, a space typed after a word leaves the query equal and the
            // results in place.
            timer.current?.cancel();
            timer.current = systemClock.after(TYPING_MS, () => setQuery(text.trim()));
          }}
        />
      </div>
      {found && found.query === query && (
        <p className={styles.total} role="status">
          {texts.pick(`搜到 ${found.total} 项`, `${found.total} found`)}
        </p>
      )}
      <div className={styles.results}>
        {query === "" ? (
          <NStatusPanel icon={glyphs.search} message={hint} />
        ) : (
          <Results key={query} drive={drive} query={query} onTotal={(total) => setFound({ query, total })} />
        )}
      </div>
    </DriveScaffold>
  );
}

function Results(props: { drive: DriveParts; query: string; onTotal: (total: number) => void }) {
  const { drive, query, onTotal } = props;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const files = useOwned(() =>
    cursorPagedController(async (cursor) => {
      const page = await drive.api.searchFiles(query, cursor);
      // Runs for each page that is loaded, not just the first. A null total leaves the last
      // reported one standing, and a reply that comes after unmounting isn't reported.
      if (page.total !== null && context.mounted) onTotal(page.total);
      return page;
    }),
  );
  return (
    <NPagedListView
      controller={files}
      itemBuilder={(file) => <DriveFileRow file={file} onTap={() => openDriveEntry(context, drive, file)} />}
      emptyIcon={glyphs.search}
      emptyText={texts.pick("没有找到", "Nothing found")}
      {...useListTexts()}
    />
  );
}

/**
 * Serves as a ref callback, which React calls with the element on mounting and with null on
 * unmounting. Being a module-level function it stays the same between renders; an inline one would
 * run again after each render and pull the focus back.
 */
function focusField(element: HTMLElement | null): void {
  element?.querySelector("input")?.focus();
}
