/*
 * Shows one series as a page: a dark head with a play button, then its regular episodes as paged
 * cells or as file rows, and its extras below. The drive's resume list, matched against the
 * regular episodes, tells what to continue; if it names none of them, the local watch history
 * tells where to begin. Both are notifiers, so a change in either draws the page anew. Cells, rows
 * and the play button all go through one function, which hands the resumes on to the opening of
 * the file.
 */
import { useEffect, useRef, useState } from "react";
import { driveLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { NToolbarButton } from "../../kit/content/controls/toolbar-button.tsx";
import { NBadge } from "../../kit/content/rows/badges.tsx";
import { NSectionLabel } from "../../kit/content/rows/list-group.tsx";
import { NNoticeBanner } from "../../kit/content/rows/notice-banner.tsx";
import { BlurredBackdrop } from "../../kit/content/titles/blurred-backdrop.tsx";
import { NCoverImage } from "../../kit/content/titles/cover-image.tsx";
import { EpisodePager } from "../../kit/content/titles/episode-pager.tsx";
import { NTitleCover } from "../../kit/content/titles/title-cover.tsx";
import { controlLabelsOf } from "../../kit/control-labels.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { NBackdropScaffold } from "../../kit/shells/page-scaffold.tsx";
import { NSegmentedTabs } from "../../kit/shells/segmented-tabs.tsx";
import { useBox } from "../../kit/use-box.tsx";
import { useTheme } from "../../kit/use-theme.tsx";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier } from "../../toolkit/use-value.ts";
import { DarkArea } from "../dark-area.tsx";
import { type DriveFile, driveSizeLabel } from "../drive-file.ts";
import { DriveFileRow } from "../drive-file-row.tsx";
import type { DriveParts } from "../drive-parts.ts";
import { driveThumbnailOf } from "../drive-thumbnail.ts";
import { openDriveEntry } from "../open-drive-file.tsx";
import {
  episodeChipLabel,
  episodeLabel,
  partLabel,
  seasonLabel,
  seriesNotice,
  videoCountLabel,
} from "./series-labels.ts";
import styles from "./series-page.module.css";
import { useVideoResumes } from "./use-video-resumes.tsx";
import type { SeriesEpisode, VideoSeries } from "./video-series.ts";

/**
 * The slice and the pager must share this size, or a tapped cell would belong to another episode.
 */
const PAGE = 50;
/**
 * Positions in the list of tab labels, so their order has to match it.
 */
const [EPISODES, FILES] = [0, 1];

type Episode = SeriesEpisode<DriveFile>;

/** One series: it goes on where somebody has stopped, or begins with any episode. */
export function DriveSeriesPage({ drive, series }: { drive: DriveParts; series: VideoSeries<DriveFile> }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const { episodes, unconfirmed } = series;
  // Extras stay out of the cells and out of the search for the place to go on; they get a section
  // of their own.
  const regular = episodes.filter(({ extra }) => extra === null);
  const extras = episodes.filter(({ extra }) => extra !== null);

  // With the old entries kept, a refresh that fails doesn't take away the episode that was offered
  // to continue.
  const resumes = useNotifier(useVideoResumes(drive.api, { keepsOld: true }));
  // `void` drops the promise, since an effect may return nothing but a cleanup function.
  useEffect(() => void resumes.refresh(), [resumes]);
  // Goes through the entries in their order, last watched first, and drops films that aren't
  // regular episodes here. Undefined means that the list isn't known yet; an empty array means
  // that nothing of this series is in it.
  const begun = resumes.entries?.flatMap(({ file }) => regular.find((episode) => episode.file.id === file.id) ?? []);
  const resumed = begun?.[0] ?? null;
  // What was watched to its end is in no list of the drive.
  const watched = useNotifier(WatchProgressStore.instance).history();
  // Gives -1 for null and for whatever isn't a regular episode of this series.
  const indexOf = (showId: string | null) => regular.findIndex(({ file }) => file.id === showId);
  const finished = watched.find((entry) => entry.finished && indexOf(entry.showId) >= 0);
  // After a finished episode comes the next: index 4 finished gives index 5. Behind the last one
  // there is nothing, so it starts over at index 0. A series of extras alone begins with its first
  // file, which is why a series must have at least one.
  const first = regular[finished ? indexOf(finished.showId) + 1 : 0] ?? regular[0] ?? episodes[0]!;

  const [tab, setTab] = useState(EPISODES);
  /** Null until somebody chooses one, or it is known where they have stopped. */
  const [chosenPage, setPage] = useState<number | null>(null);
  // Setting state while rendering makes React render again at once, before the children are drawn;
  // the null check keeps that from looping and leaves a page chosen by hand alone. Index 120 lands
  // on page 2, as 120 / 50 is 2.4. An extra as the first one has index -1, which the maximum turns
  // into page 0.
  if (chosenPage === null && begun) setPage(Math.max(0, Math.floor(regular.indexOf(resumed ?? first) / PAGE)));
  const page = chosenPage ?? 0;
  // The last page may be shorter: 120 episodes leave 20 for page 2, so the pager is told the real
  // count.
  const shown = regular.slice(page * PAGE, (page + 1) * PAGE);

  const play = ({ file }: Episode) => openDriveEntry(context, drive, file, resumes);
  const row = (episode: Episode) => (
    <DriveFileRow
      key={episode.file.id}
      file={episode.file}
      subtitle={`${episodeLabel(texts, episode)} · ${driveSizeLabel(episode.file.size)}`}
      onTap={() => play(episode)}
    />
  );
  return (
    <NBackdropScaffold>
      <main className={styles.page}>
        <Head series={series} resumed={resumed} first={first} onPlay={play} />
        <div className={styles.body}>
          {unconfirmed && (
            <NNoticeBanner
              tone="neutral"
              icon={glyphs.info}
              message={texts.pick(
                `这 ${episodes.length} 个视频名字相近、后面带数字，所以先放在了一起。它们也可能是几部不同的电影。`,
                `These ${episodes.length} videos have similar names ending in numbers, so they were put together. They may be separate movies.`,
              )}
            />
          )}
          {regular.length > 0 && (
            <div className={styles.tabs}>
              <NSegmentedTabs
                labels={[texts.pick("选集", "Episodes"), texts.pick("文件", "Files")]}
                selectedIndex={tab}
                onChanged={setTab}
              />
            </div>
          )}
          {regular.length > 0 && tab === EPISODES && (
            <EpisodePager
              total={regular.length}
              pageSize={PAGE}
              page={page}
              count={shown.length}
              cellOf={(index) => {
                // The index counts within the page shown, not within the whole series.
                const episode = shown[index]!;
                // A part that is already the cell's label gets no badge, or it would stand there
                // twice. Comparing by identity works because the resumed episode was taken from
                // the same array.
                return {
                  label: episodeChipLabel(texts, episode),
                  badge: episode.isPart ? null : partLabel(texts, episode),
                  current: episode === resumed,
                };
              }}
              onTap={(index) => play(shown[index]!)}
              onPage={setPage}
            />
          )}
          {tab === FILES && <div className={styles.rows}>{regular.map(row)}</div>}
          {extras.length > 0 && (
            <section className={styles.rows}>
              <NSectionLabel text={texts.pick("番外", "Extras")} />
              {extras.map(row)}
            </section>
          )}
          <NNoticeBanner tone="neutral" icon={glyphs.info} message={seriesNotice(texts)} />
        </div>
      </main>
    </NBackdropScaffold>
  );
}

/** The page's head: dark in light mode, too, like the heads of titles on the home page. */
function Head(props: {
  series: VideoSeries<DriveFile>;
  /**
   * Null also while the resume list is still unknown; the button then offers the first one.
   */
  resumed: Episode | null;
  /** Where one begins. */
  first: Episode;
  onPlay: (episode: Episode) => unknown;
}) {
  const { series, resumed, first, onPlay } = props;
  const { title, season, episodes, unconfirmed } = series;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const { centersTitles } = useTheme();
  const frame = useRef<HTMLElement>(null);
  // The backdrop needs a measured box, so it is left out as long as there is none.
  const box = useBox(frame);
  const cover = driveThumbnailOf(episodes[0]!.file);
  // Uses the same choice as the button's press, so that the text names the episode which then
  // plays.
  const label = episodeLabel(texts, resumed ?? first);
  return (
    <DarkArea>
      <header ref={frame} className={styles.head}>
        <div className={styles.backdrop}>{cover && box && <BlurredBackdrop source={cover} box={box} sigma={28} />}</div>
        <div className={`${styles.bar} ${centersTitles ? styles.centered : ""}`}>
          <NToolbarButton
            icon={glyphs.arrowLeft}
            label={controlLabelsOf(context).back}
            onPressed={() => context.navigator.maybePop()}
          />
          <h1 className={styles.title}>{title}</h1>
        </div>
        <div className={styles.about}>
          <div className={styles.cover}>
            {cover ? (
              <NCoverImage source={cover} fallback={<NTitleCover title={title} />} />
            ) : (
              <NTitleCover title={title} />
            )}
          </div>
          <div className={styles.facts}>
            <div className={styles.badges}>
              <NBadge text={texts.pick("合集", "Series")} tone="accent" />
              {season !== null && <NBadge text={seasonLabel(texts, season)} tone="accent" />}
              {unconfirmed && <NBadge text={texts.pick("待确认", "Unconfirmed")} tone="neutral" />}
            </div>
            <p className={styles.count}>{videoCountLabel(texts, episodes.length)}</p>
            <NActionButton
              filled
              size="compact"
              label={
                resumed
                  ? texts.pick(`继续看 ${label}`, `Continue ${label}`)
                  : texts.pick(`从${label}开始`, `Start from ${label}`)
              }
              onPressed={() => onPlay(resumed ?? first)}
            />
          </div>
        </div>
      </header>
    </DarkArea>
  );
}
