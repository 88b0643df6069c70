import { closePage } from "../account/account-route.tsx";
import { hasErrorCode } from "../backend/api-exception.ts";
import { mimeTypeForFileName } from "../formats/mime-types.ts";
import { playPageMediaInApp } from "../player/play-media.tsx";
import { PlayRequest } from "../player/play-request.ts";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import { contextOfNow } from "../tabs/context-of-now.ts";
import { systemClock, within } from "../toolkit/clock.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { downloadDriveFile, openDownloaded } from "./download-drive-file.tsx";
import { driveFileUrl } from "./drive-download.ts";
import { DriveFile } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";
import { orToast } from "./drive-screen.tsx";
import { type FileOpening, fileOpenings } from "./file-openings.ts";
import { followPosition } from "./follow-position.ts";
import { showWhenThere } from "./show-download.tsx";
import { VideoResumes } from "./videos/video-resumes.ts";

type OpeningParts = Pick<DriveParts, "api" | "shell">;

/** Opens a file. A folder closes the page that shows it, and is that page's result. */
export async function openDriveEntry(
  context: UiContext,
  drive: OpeningParts,
  file: DriveFile,
  resumes?: VideoResumes,
): Promise<void> {
  if (!file.isFolder) await orToast(context, () => openDriveFile(context, drive, file, resumes));
  else if (context.route?.isCurrent) closePage(context, file);
}

/** Goes on with a film of the drive of which only its id and name are known. */
export async function openWatchedFile(
  context: UiContext,
  drive: OpeningParts,
  id: string,
  name: string,
): Promise<void> {
  const contentType = mimeTypeForFileName(name) ?? "video/mp4";
  const unknown = { isFolder: false, parentId: null, size: -1, addedAt: 0, starred: false, thumbUrl: null };
  const file = new DriveFile({ ...unknown, id, name, contentType });
  await orToast(context, async () => {
    try {
      await openDriveFile(context, drive, file);
    } catch (error) {
      // Another device has moved it to the private space: its name doesn't belong here any more.
      if (hasErrorCode(error, "vault_locked")) WatchProgressStore.instance.removeShow(id);
      throw error;
    }
  });
}

/**
 * Plays a file or, where that can't be done, downloads it. What was downloaded before is shown at once. A film goes on
 * where it was last stopped, on whatever device.
 */
export async function openDriveFile(
  context: UiContext,
  drive: OpeningParts,
  file: DriveFile,
  resumes = new VideoResumes(drive.api),
): Promise<void> {
  const { page } = drive.shell;
  if (!page || fileOpenings.renew(file.id)) return;
  const opening = mediumOf(file)
    ? { context: contextOfNow(page, context), request: new PlayRequest() }
    : { context, request: null };
  fileOpenings.begin(file.id, opening);
  try {
    if (!opening.request && (await openDownloaded(context, drive, file))) return;
    const { vault } = drive.api;
    const session = vault.value;
    const heard = opening.request && resumes.refresh();
    const url = await driveFileUrl(drive.api, file.id);
    if (heard) await within(systemClock, PATIENCE_MS, heard, () => {});
    // What was private may be locked by now.
    if (!opening.context.mounted || vault.value !== session) return;
    fileOpenings.onAnswered(opening);
    if (await play(opening, drive, file, url, resumes)) return;
    const id = await downloadDriveFile(context, drive, file, url);
    if (id) void showWhenThere(context, id, file.name);
  } finally {
    fileOpenings.end(file.id, opening);
  }
}

/** How long a film waits to hear where another device has stopped it. */
const PATIENCE_MS = 1_000;

/** Plays a file until the person goes back; false when it has to be downloaded. */
async function play(
  { context, request }: FileOpening,
  { api, shell }: OpeningParts,
  file: DriveFile,
  url: string,
  resumes: VideoResumes,
): Promise<boolean> {
  const tab = shell.page?.tabs.current;
  const medium = mediumOf(file);
  if (!tab || !medium || !request) return false;
  resumes.prepare(file);
  const endFollowing = followPosition(api, file, resumes);
  const media = { tab, url, title: file.name, kind: medium, showId: file.id, request };
  const wasPlayed = await playPageMediaInApp(context, media);
  // Not awaited: the drive may take a while to hear of the last position, and the film can be opened again before.
  void endFollowing().then(() => api.filmsWatched.add());
  return wasPlayed || !context.mounted;
}

/** Whether a file is played as a film or as sound; null when it can't be played. */
export function mediumOf({ contentType, name }: DriveFile): "video" | "audio" | null {
  const types = [contentType, mimeTypeForFileName(name) ?? ""];
  return (["video", "audio"] as const).find((medium) => types.some((type) => type.startsWith(`${medium}/`))) ?? null;
}
