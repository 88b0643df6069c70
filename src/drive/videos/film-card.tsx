/*
 * Draws one drive file as a poster card from its name, thumbnail and a video glyph, and passes the
 * remaining props through.
 */
import { NPosterCard } from "../../kit/content/titles/poster-card.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { useSelected } from "../../toolkit/use-value.ts";
import type { DriveFile } from "../drive-file.ts";
import { driveThumbnailOf } from "../drive-thumbnail.ts";
import { fileOpenings } from "../file-openings.ts";

/** A film of the drive, as a poster. */
export function FilmCard({
  file,
  ...look
}: { file: DriveFile } & Omit<Parameters<typeof NPosterCard>[0], "title" | "picture" | "placeholderIcon" | "busy">) {
  // The selector yields just this file's flag, out of openings shared by the drive's files.
  const busy = useSelected(fileOpenings, (openings) => openings.isAwaited(file.id));
  return (
    <NPosterCard
      title={file.name}
      picture={driveThumbnailOf(file)}
      placeholderIcon={glyphs.video}
      busy={busy}
      {...look}
    />
  );
}
