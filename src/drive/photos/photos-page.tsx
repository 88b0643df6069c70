/*
 * Draws the drive's photos as a grid with one section for each month. The page owns a timeline,
 * which supplies the months and the photos, and shows an error, placeholders, an empty message or
 * the grid, depending on what that timeline holds. Control also runs the other way: the grid
 * reports the last photos in sight, their section numbers are turned into months, and the timeline
 * reads pages up to there. Each photo selects its own file from the timeline, so an arriving page
 * fills in photos without building the grid anew.
 */
import { memo, type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { driveLocalizationsOf, type NimbrelDriveLocalizations } from "../../base/localizations.ts";
import { BusyCover } from "../../kit/content/controls/busy-cover.tsx";
import { fileKindIcons, thumbDecodeWidth } from "../../kit/content/rows/file-kinds.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { usePress } from "../../kit/press.tsx";
import { NSkeleton } from "../../kit/shells/skeleton.tsx";
import { NStatusPanel } from "../../kit/shells/status-panel.tsx";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { Picture } from "../../toolkit/pictures.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useOwned, useSelected } from "../../toolkit/use-value.ts";
import type { PhotoMonth } from "../drive-api.ts";
import { DriveErrorPanel } from "../drive-error-panel.tsx";
import { type DriveFile, driveKindOf } from "../drive-file.ts";
import { showDriveFileActions } from "../drive-file-actions.tsx";
import type { DriveParts } from "../drive-parts.ts";
import { DriveScaffold } from "../drive-screen.tsx";
import { driveThumbnailOf } from "../drive-thumbnail.ts";
import { fileOpenings } from "../file-openings.ts";
import { openDriveEntry } from "../open-drive-file.tsx";
import { DrivePhotoGrid } from "./photos-grid.tsx";
import styles from "./photos-page.module.css";
import { type PhotoPlace, PhotoTimeline } from "./photos-timeline.ts";

/** All photos of the drive, month by month. */
export function DrivePhotosPage({ drive }: { drive: DriveParts }) {
  const texts = driveLocalizationsOf(useUiContext());
  const timeline = useNotifier(useOwned(() => new PhotoTimeline(drive.api)));
  const { months, error } = timeline;
  useEffect(() => {
    // Either count can show that something has arrived, so their sum is compared with the one from
    // the last notice. If it goes from 4 to 5, the timeline is told once; further notices at 5 end
    // at the comparison.
    const arrivals = () => drive.queue.completed.count + drive.queue.finishedCount;
    let known = arrivals();
    return drive.queue.subscribe(() => {
      if (arrivals() === known) return;
      known = arrivals();
      timeline.expectNews();
    });
  }, [drive.queue, timeline]);
  const title = texts.pick("相册", "Photos");
  // An error comes first, even if months from an earlier load are still held. A retry clears the
  // error at once, so those months are shown again while it runs, and placeholders only if none
  // were ever read.
  return (
    <DriveScaffold title={title} isWide>
      {error !== null ? (
        <DriveErrorPanel icon={glyphs.image} error={error} onRetry={() => timeline.load()} />
      ) : months === null ? (
        <div className={styles.placeholders}>
          {[0, 1, 2].map((place) => (
            <NSkeleton key={place} block />
          ))}
        </div>
      ) : months.length === 0 ? (
        <NStatusPanel icon={glyphs.image} message={texts.pick("还没有照片", "No photos yet")} />
      ) : (
        <Months drive={drive} timeline={timeline} months={months} title={title} />
      )}
    </DriveScaffold>
  );
}

interface TimelineProps {
  readonly drive: DriveParts;
  readonly timeline: PhotoTimeline;
}

/** Drawn again only with other months, not for each of their photos. */
const Months = memo(function Months(props: TimelineProps & { months: readonly PhotoMonth[]; title: string }) {
  const { drive, timeline, months, title } = props;
  const texts = driveLocalizationsOf(useUiContext());
  // The same array is kept until the months or the language texts change, so the grid can tell new
  // sections from a mere redraw.
  const sections = useMemo(
    () => months.map(({ month, count }) => ({ count, title: monthLabel(texts, month) })),
    [months, texts],
  );
  // The grid counts sections by number, but the timeline keeps photos by month: a number means
  // another month once a newer one has come above.
  const placeOf = useCallback(
    (section: number, index: number): PhotoPlace => ({ month: months[section]!.month, index }),
    [months],
  );
  // The hooks inside these properties run in the same order at each drawing because nothing above
  // returns early. Keep it so if a condition is added.
  return (
    <DrivePhotoGrid
      sections={sections}
      itemBuilder={useCallback(
        (section, index, size) => (
          <Photo drive={drive} timeline={timeline} place={placeOf(section, index)} size={size} />
        ),
        [drive, timeline, placeOf],
      )}
      onSeen={useCallback(
        (last) => timeline.want(last.map(({ section, index }) => placeOf(section, index))),
        [timeline, placeOf],
      )}
      onRefresh={() => timeline.load()}
      semanticLabel={title}
    />
  );
});

/** "2024-03" as "2024年3月" or "3/2024". */
function monthLabel(texts: NimbrelDriveLocalizations, key: string): string {
  // Going through numbers drops the leading zero: "03" becomes 3.
  const [year, month] = key.split("-").map(Number);
  return texts.pick(`${year}年${month}月`, `${month}/${year}`);
}

/**
 * Shows a placeholder until the page with this photo has been read. What needs a file is a
 * component of its own, so its hooks, and the wait for its turn, begin only once there is one.
 */
function Photo({ drive, timeline, place, size }: TimelineProps & { place: PhotoPlace; size: number }) {
  const file = useSelected(timeline, () => timeline.photoAt(place));
  return file ? <LoadedPhoto drive={drive} timeline={timeline} file={file} size={size} /> : <NSkeleton block />;
}

function LoadedPhoto({ drive, timeline, file, size }: TimelineProps & { file: DriveFile; size: number }) {
  const context = useUiContext();
  // Photos are square, so this one number serves as both the width and the height of the picture.
  const pixels = thumbDecodeWidth(
    size,
    useSelected(deviceFacts, (facts) => facts.value.pixelRatio),
  );
  const press = usePress({
    onTap: () => openDriveEntry(context, drive, file),
    // This load isn't a quiet one: if it fails, the error takes the place of the grid.
    onLongPress: () => showDriveFileActions(context, drive, file, () => timeline.load()),
  });
  // The label and the busy state are added to the press properties, so this has to happen before
  // they are spread on the element below.
  press["aria-label"] = file.name;
  const busy = useSelected(fileOpenings, (openings) => openings.isAwaited(file.id));
  // React would write false out as an attribute; undefined leaves it away.
  press["aria-busy"] = busy || undefined;
  const frame = useRef<HTMLDivElement>(null);
  const isDue = useTurn(frame);
  const thumbnail = driveThumbnailOf(file);
  const icon = <NIcon glyph={fileKindIcons[driveKindOf(file)]} size={32} />;
  // A file without a thumbnail shows its icon at once. One that has a thumbnail stays empty until
  // its turn, and gets the icon only as the picture's fallback.
  return (
    <div {...press} ref={frame} className={styles.photo}>
      {!thumbnail && icon}
      {thumbnail && isDue && (
        <Picture
          source={thumbnail}
          cover={{ width: pixels, height: pixels }}
          className={styles.picture!}
          fallback={icon}
        />
      )}
      {busy && <BusyCover />}
      <Ink />
    </div>
  );
}

/**
 * How long a photo out of sight must stay in the document before it loads its picture.
 */
const LATER_MS = 200;

/**
 * Whether it is a photo's turn to load its picture: at once in sight, a little later around it. Photos that are only
 * scrolled past load none.
 */
function useTurn(element: RefObject<HTMLElement | null>): boolean {
  const [isDue, setDue] = useState(false);
  // A layout effect runs before the browser paints, so a photo in sight has its picture requested
  // without an empty frame first. The element must be there by then, which is why the caller
  // always draws it.
  useLayoutEffect(() => {
    const { top, bottom } = element.current!.getBoundingClientRect();
    // Partly in sight is enough: in a window 800 high, a photo from -50 to 60 counts, one that
    // starts at 800 doesn't.
    if (bottom > 0 && top < window.innerHeight) {
      setDue(true);
      return;
    }
    const timer = setTimeout(() => setDue(true), LATER_MS);
    // A photo that leaves the document within that time never loads. The place is measured only
    // once, so one that scrolls into sight meanwhile still waits for the timer.
    return () => clearTimeout(timer);
  }, [element]);
  return isDue;
}
