import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import type { DriveApi } from "./drive-api.ts";
import { EncryptedDownloadUnsupported } from "./drive-error-texts.ts";
import type { DriveFile } from "./drive-file.ts";

/** Where a file can be played or downloaded from, for a day. */
export async function driveFileUrl(api: DriveApi, fileId: string): Promise<string> {
  const { url, headers } = await api.downloadLink(fileId);
  if (Object.keys(headers).length > 0) throw new EncryptedDownloadUnsupported();
  if (!isHttpUrlWithHost(url)) throw new TypeError("drive: no web address");
  return url;
}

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
