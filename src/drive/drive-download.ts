import type { DriveFile } from "./drive-file.ts";

/**
 * The hint that goes with the download of a file. It names the file in its present state: once that has changed in the
 * drive, an earlier download isn't shown any more.
 */
export function driveDownloadHint({ id, size, addedAt }: DriveFile, partition: "incognito" | ""): string {
  return [partition, id, size, addedAt].join(" ");
}

export function driveFileIdOf(hint: string): string {
  return hint.split(" ")[1]!;
}
