/*
 * Builds the heading of a file's sheet from its name, its subtitle and a picture, which gets the
 * file's kind along with its thumbnail.
 */
import { NListRow } from "../kit/content/rows/file-thumbnail.tsx";
import type { NSheetSubject } from "../kit/overlays/action-sheet.tsx";
import { type DriveFile, driveFileSubtitle, driveKindOf } from "./drive-file.ts";
import { driveThumbnailOf } from "./drive-thumbnail.ts";

/** A sheet for a file begins with that file. */
export function sheetSubjectOf(file: DriveFile): NSheetSubject {
  return {
    title: file.name,
    subtitle: driveFileSubtitle(file),
    picture: <NListRow kind={driveKindOf(file)} picture={driveThumbnailOf(file)} size={56} />,
  };
}
