/*
 * Shows the drive's videos under two tabs, one a paged grid of all of them and the other a view by
 * series. The page makes one set of resume positions and hands it to both tabs, so they work from
 * the same data. The grid loads page by page with a cursor, and asking for the first page also
 * refreshes the resumes, whose entries fill a strip above the grid. Cards in the strip and in the
 * grid share the same tap and long-press handlers.
 */
import { type ReactNode, useRef, useState } from "react";
import { driveLocalizationsOf } from "../../base/localizations.ts";
import { cursorPagedController } from "../../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../../kit/content/lists/paged-list-view.tsx";
import { NSectionLabel } from "../../kit/content/rows/list-group.tsx";
import { NHorizontalStrip } from "../../kit/content/titles/horizontal-strip.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NSegmentedTabs } from "../../kit/shells/segmented-tabs.tsx";
import { useTextScale, useTheme } from "../../kit/use-theme.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../../toolkit/use-value.ts";
import type { DriveResumeEntry } from "../drive-api.ts";
import { driveCategoryLabel } from "../drive-category.ts";
import { type DriveFile, driveSizeLabel } from "../drive-file.ts";
import { showDriveFileActions } from "../drive-file-actions.tsx";
import type { DriveParts } from "../drive-parts.ts";
import { DriveScaffold, useListTexts } from "../drive-screen.tsx";
import { openDriveEntry } from "../open-drive-file.tsx";
import { FilmCard } from "./film-card.tsx";
import { DriveSeriesView } from "./series-view.tsx";
import { useVideoResumes } from "./use-video-resumes.tsx";
import { useVideoGrid } from "./video-grid.tsx";
import { minutesLeft, type VideoResumes } from "./video-resumes.ts";
import styles from "./videos-page.module.css";

/**
 * Positions in the labels given to the segmented tabs. Whoever reorders those labels has to change
 * these numbers with them.
 */
const [ALL, SERIES] = [0, 1];

/** The films of the drive: all of them, or gathered into series. */
export function DriveVideosPage({ drive }: { drive: DriveParts }) {
  const texts = driveLocalizationsOf(useUiContext());
  const resumes = useVideoResumes(drive.api);
  const [selected, setSelected] = useState(ALL);
  // Turns true at the first visit to the series tab and is not set back. Until then the series
  // view isn't mounted and does no work; afterwards it stays mounted, so leaving the tab doesn't
  // discard its state.
  const [hasOpenedSeries, setHasOpenedSeries] = useState(false);
  const select = (tab: number) => {
    setSelected(tab);
    if (tab === SERIES) setHasOpenedSeries(true);
  };
  return (
    <DriveScaffold title={driveCategoryLabel(texts, "video")}>
      <NSegmentedTabs
        labels={[texts.pick("全部", "All"), texts.pick("剧集", "Series")]}
        selectedIndex={selected}
        onChanged={select}
      />
      <div className={styles.tabs}>
        <Tab isShown={selected === ALL}>
          <AllVideos drive={drive} resumes={resumes} />
        </Tab>
        <Tab isShown={selected === SERIES}>
          {hasOpenedSeries && <DriveSeriesView drive={drive} resumes={resumes} />}
        </Tab>
      </div>
    </DriveScaffold>
  );
}

/** Out of sight, it keeps its place in its list. */
function Tab({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  // Hiding instead of unmounting keeps the state of the children, such as the pages loaded so far.
  // Rendering them only while shown would start the list over at each switch.
  return (
    <div className={styles.tab} hidden={!isShown}>
      {children}
    </div>
  );
}

function AllVideos({ drive, resumes }: { drive: DriveParts; resumes: VideoResumes }) {
  const { api } = drive;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // Entries may be missing or empty, and both leave out the header below. The double negation
  // there matters: a length of 0 would otherwise reach React as a number, which it prints.
  const { entries } = useNotifier(resumes);
  const videos = useOwned(() =>
    cursorPagedController((cursor) => {
      // A null cursor stands for the first page, so the strip is brought up to date with a fresh
      // list but not while scrolling on. The refresh isn't awaited: the files don't wait for it.
      if (cursor === null) void resumes.refresh();
      return api.recentFiles({ category: "video", cursor });
    }),
  );
  const frame = useRef<HTMLDivElement>(null);
  // The margin is taken out because it goes into the padding, while the rest is passed to the list
  // as it is. A margin of 16 gives 16 at the sides and bottom and 8 at the top.
  const { margin, ...grid } = useVideoGrid(frame);
  const showVideoActions = (file: DriveFile) => showDriveFileActions(context, drive, file, () => videos.refresh());
  const actionsFor = (file: DriveFile) => ({
    onTap: () => openDriveEntry(context, drive, file, resumes),
    onLongPress: () => showVideoActions(file),
  });
  return (
    <div ref={frame} className={styles.list}>
      <NPagedListView
        controller={videos}
        {...grid}
        padding={{ sides: margin, top: margin / 2, bottom: margin }}
        header={!!entries?.length && <ContinueWatching entries={entries} actionsFor={actionsFor} />}
        itemBuilder={(file) => (
          <FilmCard
            file={file}
            titleLines={2}
            subtitle={driveSizeLabel(file.size)}
            aspectRatio={2 / 3}
            {...actionsFor(file)}
          />
        )}
        emptyIcon={glyphs.video}
        emptyText={texts.pick("还没有视频", "No videos yet")}
        {...useListTexts()}
      />
    </div>
  );
}

/**
 * Sets both the width of a card in the strip and, through the 16:9 image, the strip's height: 180
 * wide makes the image 101.25 high.
 */
const CARD_WIDTH = 180;

function ContinueWatching(props: {
  entries: readonly DriveResumeEntry[];
  actionsFor: (file: DriveFile) => { onTap: () => unknown; onLongPress: () => unknown };
}) {
  const { entries, actionsFor } = props;
  const texts = driveLocalizationsOf(useUiContext());
  const { tokens, text } = useTheme();
  // Scales just the text part of the strip's height: a line height of 20 at a scale of 1.5 counts
  // as 30, while image and spacing stay as they are. The sum has room for one such line, so a card
  // with more text needs a larger sum.
  const textScale = useTextScale();
  return (
    <section>
      <NSectionLabel text={texts.pick("继续观看", "Continue watching")} />
      <NHorizontalStrip
        height={(CARD_WIDTH * 9) / 16 + tokens.spaceS + text.bodyMedium.lineHeight * textScale + tokens.spaceM}
        itemCount={entries.length}
        itemBuilder={(index) => {
          // The assertion holds as long as the item count is the length of this same array.
          const entry = entries[index]!;
          const { file } = entry;
          const minutes = minutesLeft(entry);
          return (
            <div key={file.id} style={{ width: CARD_WIDTH }}>
              <FilmCard
                file={file}
                aspectRatio={16 / 9}
                footnote={texts.pick(`剩 ${minutes} 分钟`, `${minutes} min left`)}
                {...actionsFor(file)}
              />
            </div>
          );
        }}
      />
    </section>
  );
}
