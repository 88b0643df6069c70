import { closePage } from "../account/account-route.tsx";
import { hasErrorCode } from "../backend/api-exception.ts";
import { enqueueDownload } from "../downloads/enqueue-download.ts";
import { askToWaitForWifi, needsMeteredConfirmation } from "../downloads/mobile-data.ts";
import { downloadManager } from "../downloads/open-downloads.ts";
import { mimeTypeForFileName } from "../formats/mime-types.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import { DownloadRequest } from "../platform/engine/engine-messages.ts";
import { playPageMediaInApp } from "../player/play-media.tsx";
import { PlayRequest } from "../player/play-request.ts";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import { contextOfNow } from "../tabs/context-of-now.ts";
import { EngineHost } from "../tabs/engine-host.ts";
import { systemClock, within } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { DriveApi } from "./drive-api.ts";
import { driveDownloadHint } from "./drive-download.ts";
import { EncryptedDownloadUnsupported } from "./drive-error-texts.ts";
import { DriveFile } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";
import { orToast } from "./drive-screen.tsx";
import { type FileOpening, fileOpenings } from "./file-openings.ts";
import { followPosition } from "./follow-position.ts";
import { showOrTell, showWhenThere, tellOfFile } from "./show-download.tsx";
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
    const url = await addressOf(drive.api, file);
    if (heard) await within(systemClock, PATIENCE_MS, heard, () => {});
    // What was private may be locked by now.
    if (!opening.context.mounted || vault.value !== session) return;
    fileOpenings.onAnswered(opening);
    if (await play(opening, drive, file, url, resumes)) return;
    const id = await download(context, drive, file, url);
    if (id) void showWhenThere(context, id, file.name);
  } finally {
    fileOpenings.end(file.id, opening);
  }
}

/** The films and songs whose downloads are about to begin: a second tap begins no other. */
const beginning = new Set<string>();

/** Downloads a film or song, which is only played when it is opened. One that is there already is shown. */
export async function downloadMedium(context: UiContext, drive: OpeningParts, file: DriveFile): Promise<void> {
  if (beginning.has(file.id)) return;
  beginning.add(file.id);
  try {
    if (!(await openDownloaded(context, drive, file))) {
      await download(context, drive, file, await addressOf(drive.api, file));
    }
  } finally {
    beginning.delete(file.id);
  }
}

/** Undefined when it isn't wanted any more. */
async function waitsForWifi(
  context: UiContext,
  { shell: { settings } }: OpeningParts,
  { name, size }: DriveFile,
): Promise<boolean | undefined> {
  if (!settings || size === 0 || !(await needsMeteredConfirmation({ engine: EngineHost.instance, settings }, size)))
    return false;
  if (!context.mounted) return undefined;
  const choose: PromptScreen["choose"] = (...question) => showChoiceSheet(context, ...question);
  return askToWaitForWifi({ context, choose }, name, size);
}

async function addressOf(api: DriveApi, file: DriveFile): Promise<string> {
  const { url, headers } = await api.downloadLink(file.id);
  if (Object.keys(headers).length > 0) throw new EncryptedDownloadUnsupported();
  if (!isHttpUrlWithHost(url)) throw new TypeError("drive: no web address");
  return url;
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

/** Answers with the id of the download; null when the app's list of downloads doesn't have it. */
async function download(context: UiContext, drive: OpeningParts, file: DriveFile, url: string): Promise<string | null> {
  const { vault } = drive.api;
  const session = vault.value;
  const wifiOnly = await waitsForWifi(context, drive, file);
  // What was private may be locked by now.
  if (wifiOnly === undefined || vault.value !== session) return null;
  const { name, size, contentType } = file;
  const isPrivate = session !== null;
  const mimeType = contentType || mimeTypeForFileName(name);
  const id = await enqueueDownload(name, partitionOf(drive), url, {
    size: size > 0 ? size : null,
    wifiOnly,
    hints: { driveFile: driveDownloadHint(file, partitionOf(drive)), ...(mimeType && { mimeType }) },
  });
  if (id && isPrivate) {
    await drive.shell.privateDocuments.add((await downloadManager())!, id);
    if (drive.api.vaultToken === null) {
      await drive.shell.privateDocuments.deleteAll();
      return null;
    }
  }
  // The engine's own downloads would outlive the private space.
  const isStarted = id || (!isPrivate && (await startInEngine(url, file, wifiOnly)));
  tellOfFile(context, name, !isStarted ? "refused" : wifiOnly ? "waiting" : "started");
  return id;
}

function partitionOf({ api, shell }: OpeningParts): "incognito" | "" {
  return api.vaultToken !== null || shell.page?.tabs.current?.incognito ? "incognito" : "";
}

/** Shows a file that has been downloaded, or says that it is on its way; false when it has to be downloaded. */
async function openDownloaded(context: UiContext, drive: OpeningParts, file: DriveFile): Promise<boolean> {
  const manager = await downloadManager();
  await manager?.verifyCompletedFiles();
  const hint = driveDownloadHint(file, partitionOf(drive));
  const [, task] = manager?.tasksWith("driveFile").findLast(([value]) => value === hint) ?? [];
  if (!manager || !task || task.state === "failed" || task.state === "canceled") return false;
  if (task.state === "completed") await showOrTell(context, task);
  else {
    tellOfFile(context, file.name, task.waitsFor === "wifi" ? "waiting" : "started");
    await manager.resume(task.id);
    void showWhenThere(context, task.id, file.name);
  }
  return true;
}

async function startInEngine(url: string, { name, size, contentType }: DriveFile, wifiOnly: boolean): Promise<boolean> {
  const request = new DownloadRequest({
    url,
    fileName: name,
    mimeType: contentType,
    contentLength: size,
    userAgent: "",
    contentDisposition: "",
  });
  try {
    return await EngineHost.instance.startDownload(request, { wifiOnly });
  } catch (error) {
    debugPrint(`download not started: ${errorText(error)}`);
    return false;
  }
}

/** Whether a file is played as a film or as sound; null when it can't be played. */
export function mediumOf({ contentType, name }: DriveFile): "video" | "audio" | null {
  const types = [contentType, mimeTypeForFileName(name) ?? ""];
  return (["video", "audio"] as const).find((medium) => types.some((type) => type.startsWith(`${medium}/`))) ?? null;
}
