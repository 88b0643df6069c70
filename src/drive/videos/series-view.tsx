/*
 * Loads the drive's videos grouped into series and lists them as a grid of posters, followed by
 * the files that belong to no series. The loading hook holds the last result, the last error and a
 * run counter; the view picks between error panel, loading state and content by them. Pulling to
 * refresh and retrying call the same load function. A poster opens the page of its series, while a
 * single file is opened directly with the resumes handed in.
 */
import { useEffect, useRef, useState } from "react";
import { driveLocalizationsOf } from "../../base/localizations.ts";
import { useGrowingCount } from "../../kit/content/lists/growing-list.tsx";
import { Refreshable } from "../../kit/content/lists/refreshable.tsx";
import { NSectionLabel } from "../../kit/content/rows/list-group.tsx";
import { NNoticeBanner } from "../../kit/content/rows/notice-banner.tsx";
import { NPosterCard } from "../../kit/content/titles/poster-card.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { showToast } from "../../kit/overlays/toasts.tsx";
import { NLoadStateView } from "../../kit/shells/load-state-view.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { DriveApi } from "../drive-api.ts";
import { DriveErrorPanel } from "../drive-error-panel.tsx";
import { driveErrorMessage } from "../drive-error-texts.ts";
import type { DriveFile } from "../drive-file.ts";
import { DriveFileRow } from "../drive-file-row.tsx";
import type { DriveParts } from "../drive-parts.ts";
import { pushDriveScreen } from "../drive-screen.tsx";
import { driveThumbnailOf } from "../drive-thumbnail.ts";
import { openDriveEntry } from "../open-drive-file.tsx";
import { seriesNotice, seriesSubtitle } from "./series-labels.ts";
import { DriveSeriesPage } from "./series-page.tsx";
import styles from "./series-view.module.css";
import { useVideoGrid } from "./video-grid.tsx";
import type { VideoResumes } from "./video-resumes.ts";
import { loadVideoSeries, type VideoSeries, type VideoSeriesLoad } from "./video-series.ts";

/** The films of the drive by the series to which they belong, as their names tell. */
export function DriveSeriesView({ drive, resumes }: { drive: DriveParts; resumes: VideoResumes }) {
  const texts = driveLocalizationsOf(useUiContext());
  const { found, error, loadSeriesView } = useSeries(drive.api);
  // The panel takes the whole view only while there is nothing to show; once something was found,
  // a failing refresh leaves it in place.
  if (!found && error !== null) return <DriveErrorPanel icon={glyphs.video} error={error} onRetry={loadSeriesView} />;
  return (
    <NLoadStateView
      loading={!found}
      errorIcon={glyphs.video}
      empty={found?.series.length === 0 && found.ungrouped.length === 0}
      emptyIcon={glyphs.video}
      emptyText={texts.pick("还没有视频", "No videos yet")}
      builder={() => <FoundSeries drive={drive} resumes={resumes} found={found!} onRefresh={loadSeriesView} />}
    />
  );
}

/** What was found last stays while it is looked for anew, and when that fails. */
function useSeries(api: DriveApi) {
  const context = useUiContext();
  const [found, setFound] = useState<VideoSeriesLoad | null>(null);
  const [error, setError] = useState<unknown>(null);
  // A ref, because loads under way must see the newest number, and a change of it needs no new
  // drawing.
  const run = useRef(0);
  const loadSeriesView = async () => {
    const own = ++run.current;
    // A load may write its outcome only if the view is still there and no later load has begun. Of
    // two loads numbered 1 and 2, the first is ignored, even if it answers last.
    const isWanted = () => context.mounted && own === run.current;
    // Without this, a retry would keep showing the old error panel instead of the loading state.
    setError(null);
    try {
      const result = await loadVideoSeries(api);
      if (isWanted()) setFound(result);
    } catch (failure) {
      // An outdated failure is dropped silently, so it can't cover the result of a later load.
      if (!isWanted()) return;
      // Null stands for "no error" here, so a thrown null or undefined needs a real error in its
      // place; otherwise the view would go on loading forever.
      setError(failure ?? new Error("unknown error"));
      // With older content on the screen the error panel stays away, so a toast has to tell of the
      // failure.
      if (found) showToast(context, driveErrorMessage(driveLocalizationsOf(context), failure));
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, and later only when somebody asks for it.
  useEffect(() => void loadSeriesView(), []);
  return { found, error, loadSeriesView };
}

/** How many are drawn at first, and again whenever one comes near the end. */
const BATCH = 60;
/**
 * How near the end is near enough for the next batch.
 */
const AHEAD = 600;

function FoundSeries(props: {
  drive: DriveParts;
  resumes: VideoResumes;
  found: VideoSeriesLoad;
  onRefresh: () => Promise<void>;
}) {
  const { drive, resumes, found, onRefresh } = props;
  const { series, ungrouped, truncated } = found;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const scroller = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLDivElement>(null);
  const { columns } = useVideoGrid(frame);
  // One count covers both lists, series first. With 50 series and 30 single files, the first 60
  // are all the series and 10 files; with 80 series, they are 60 series, and the section of single
  // files waits until the series are all drawn.
  const total = series.length + ungrouped.length;
  const { count: shown, end } = useGrowingCount(total, { step: BATCH, ahead: AHEAD, scroller });
  // The page isn't given the resumes of this view: it gets its own from the drive's API, with
  // other rules for a failed refresh.
  const openSeriesPage = (one: VideoSeries<DriveFile>) =>
    pushDriveScreen(context, "series", <DriveSeriesPage drive={drive} series={one} />);
  return (
    <Refreshable scroller={scroller} onRefresh={onRefresh}>
      <div ref={frame} className={styles.content}>
        {truncated && (
          <NNoticeBanner
            tone="neutral"
            icon={glyphs.info}
            message={texts.pick(
              "视频太多，只按最近的 5000 个归了合集。",
              "Too many videos: only the latest 5000 were grouped.",
            )}
          />
        )}
        {series.length > 0 ? (
          <ul className={styles.series} style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}>
            {series.slice(0, shown).map((one) => (
              <li key={one.episodes[0]!.file.id}>
                <NPosterCard
                  title={one.title}
                  subtitle={seriesSubtitle(texts, one)}
                  picture={driveThumbnailOf(one.episodes[0]!.file)}
                  placeholderIcon={glyphs.video}
                  aspectRatio={2 / 3}
                  footnote={one.unconfirmed ? texts.pick("待确认", "Unconfirmed") : null}
                  onTap={() => openSeriesPage(one)}
                />
              </li>
            ))}
          </ul>
        ) : (
          <p className={styles.none}>{texts.pick("还没有能归成合集的视频", "No series found yet")}</p>
        )}
        {ungrouped.length > 0 && shown >= series.length && (
          <section className={styles.ungrouped}>
            <NSectionLabel
              text={texts.pick(`没归进合集的视频（${ungrouped.length}）`, `Not in a series (${ungrouped.length})`)}
            />
            {ungrouped.slice(0, shown - series.length).map((file) => (
              <DriveFileRow key={file.id} file={file} onTap={() => openDriveEntry(context, drive, file, resumes)} />
            ))}
          </section>
        )}
        <div ref={end}>
          <NNoticeBanner tone="neutral" icon={glyphs.info} message={seriesNotice(texts)} />
        </div>
      </div>
    </Refreshable>
  );
}
