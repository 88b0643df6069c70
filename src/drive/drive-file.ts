/*
 * Holds the model of a drive entry and the pure functions that describe it. `driveFileFromJson`
 * makes a `DriveFile` from a reply of the server; the rest derive the icon's kind, the size, the
 * day and the second line of a row from its fields. None of them changes the entry.
 */
import { recordOf } from "../base/record.ts";
import type { NFileKind } from "../kit/content/rows/file-kinds.ts";
import type { DriveReply } from "./drive-reply.ts";

/**
 * The array is the source of the type below, so a new category is added here.
 */
export const driveCategories = ["image", "video", "audio", "document", "other"] as const;
export type DriveCategory = (typeof driveCategories)[number];

export type DriveSortKey = "time" | "name" | "size";
export type DriveSortOrder = "asc" | "desc";

/** A file or a folder of the drive. */
export class DriveFile extends recordOf<{
  readonly id: string;
  readonly isFolder: boolean;
  /** Null at the drive's top level. */
  readonly parentId: string | null;
  readonly name: string;
  /** In bytes. */
  readonly size: number;
  readonly contentType: string;
  /** Milliseconds since 1970. */
  readonly addedAt: number;
  readonly starred: boolean;
  /** Changes with time, so the picture is known by the file's `id`. */
  readonly thumbUrl: string | null;
}>() {}

export function driveFileFromJson(json: DriveReply): DriveFile {
  return new DriveFile({
    id: json.text("id"),
    isFolder: json.is("kind", "folder"),
    parentId: json.optionalText("parent_id"),
    name: json.text("name"),
    size: json.integer("size"),
    contentType: json.text("content_type"),
    addedAt: json.time("added_at"),
    starred: json.is("starred", true),
    thumbUrl: json.optionalText("thumb_url"),
  });
}

/** The kind of a file, which decides about its icon. */
export function driveKindOf({ isFolder, contentType }: Pick<DriveFile, "isFolder" | "contentType">): NFileKind {
  // Comes first, so the content type of a folder plays no part.
  if (isFolder) return "folder";
  // "image/png" gives "image"; without a match the empty array leaves `medium` undefined.
  const [, medium] = /^(image|video|audio)\//.exec(contentType) ?? [];
  if (medium) return medium as NFileKind;
  // Apart from "text/", the words may stand anywhere in the type. This test precedes the one for
  // archives, so a type that fits both is a document.
  if (/^text\/|pdf|document|spreadsheet|presentation|msword|ms-excel|ms-powerpoint/.test(contentType)) {
    return "document";
  }
  return /zip|compressed|tar/.test(contentType) ? "archive" : "other";
}

/** "0 B", "1.5 KB", "100 KB", "5.0 GB". */
export function driveSizeLabel(bytes: number): string {
  const units = ["B", "KB", "MB", "GB", "TB"];
  let value = bytes;
  let unit = 0;
  // Stops at TB, so larger sizes get a bigger number instead of a unit that doesn't exist.
  while (value >= 1024 && unit < units.length - 1) {
    value /= 1024;
    unit++;
  }
  // One decimal below 100, none for bytes: 1536 becomes 1.5 and "1.5 KB", while 102400 becomes 100
  // and "100 KB".
  return `${value.toFixed(unit > 0 && value < 100 ? 1 : 0)} ${units[unit]}`;
}

/** The local day: "2024-03-07". */
export function driveDateLabel(time: number): string {
  const date = new Date(time);
  // `getMonth` counts from 0, so March is 2 and needs the 1 added before padding to "03".
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");
}

export function driveFileSubtitle({ isFolder, size, addedAt }: DriveFile): string {
  const date = driveDateLabel(addedAt);
  // The size is left out for folders.
  return isFolder ? date : `${driveSizeLabel(size)} · ${date}`;
}
