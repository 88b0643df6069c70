import { closePage } from "../account/account-route.tsx";
import { appLocalizationsOf } from "../base/localizations.ts";
import { enqueueDownload } from "../downloads/enqueue-download.ts";
import { downloadManager } from "../downloads/open-downloads.ts";
import { mimeTypeForFileName } from "../formats/mime-types.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { DownloadRequest } from "../platform/engine/engine-messages.ts";
import { playPageMediaInApp } from "../player/play-media.tsx";
import { EngineHost } from "../tabs/engine-host.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { EncryptedDownloadUnsupported } from "./drive-error-texts.ts";
import { DriveFile } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";
import { orToast } from "./drive-screen.tsx";
import { followPosition } from "./follow-position.ts";

type OpeningParts = Pick<DriveParts, "api" | "shell">;

/** Opens a file. A folder closes the page that shows it, and is that page's result. */
export async function openDriveEntry(context: UiContext, drive: OpeningParts, file: DriveFile): Promise<void> {
  if (!file.isFolder) await orToast(context, () => openDriveFile(context, drive, file));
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
  const unknown = { isFolder: false, parentId: null, size: 0, addedAt: 0, starred: false, thumbUrl: null };
  await openDriveEntry(context, drive, new DriveFile({ ...unknown, id, name, contentType }));
}

/** The files that are being opened: a second press on one is only impatience. */
const opening = new Set<string>();

/** Plays a file or, where that can't be done, downloads it. */
export async function openDriveFile(context: UiContext, drive: OpeningParts, file: DriveFile): Promise<void> {
  if (opening.has(file.id)) return;
  opening.add(file.id);
  try {
    await open(context, drive, file);
  } finally {
    opening.delete(file.id);
  }
}

async function open(context: UiContext, drive: OpeningParts, file: DriveFile): Promise<void> {
  const { vault } = drive.api;
  const session = vault.value;
  const { url, headers } = await drive.api.downloadLink(file.id);
  if (Object.keys(headers).length > 0) throw new EncryptedDownloadUnsupported();
  if (!isHttpUrlWithHost(url)) throw new TypeError("drive: no web address");
  // What was private may be locked by now.
  if (context.mounted && vault.value === session) await downloadDriveFile(context, drive, file, url);
}

async function downloadDriveFile(context: UiContext, drive: OpeningParts, file: DriveFile, url: string): Promise<void> {
  const { page } = drive.shell;
  if (!page) return;
  const { name, size } = file;
  const tab = page.tabs.current;
  const medium = mediumOf(file);
  if (tab && medium) {
    const endFollowing = followPosition(drive.api, file.id);
    const wasPlayed = await playPageMediaInApp(context, { tab, url, title: name, kind: medium, showId: file.id });
    await endFollowing();
    if (wasPlayed || !context.mounted) return;
  }
  const isPrivate = drive.api.vaultToken !== null;
  const partition = isPrivate || tab?.incognito ? "incognito" : "";
  const id = await enqueueDownload(name, partition, url, { size: size > 0 ? size : null });
  if (id && isPrivate) {
    await drive.shell.privateDocuments.add((await downloadManager())!, id);
    if (drive.api.vaultToken === null) return drive.shell.privateDocuments.deleteAll();
  }
  // The engine's own downloads would outlive the private space.
  const isStarted = id || (!isPrivate && (await startInEngine(url, file)));
  if (!context.mounted) return;
  const texts = appLocalizationsOf(context);
  if (isStarted) showToast(context, texts.pick(`已开始下载 ${name}`, `Downloading ${name}`));
  else showToast(context, texts.pick(`无法下载 ${name}`, `Couldn't download ${name}`), { tone: "error" });
}

async function startInEngine(url: string, { name, size, contentType }: DriveFile): Promise<boolean> {
  const request = new DownloadRequest({
    ...{ url, fileName: name, mimeType: contentType, contentLength: size },
    ...{ userAgent: "", contentDisposition: "" },
  });
  try {
    return await EngineHost.instance.startDownload(request);
  } catch (error) {
    debugPrint(`download not started: ${errorText(error)}`);
    return false;
  }
}

/** As what it can be played; null for everything else. */
function mediumOf({ contentType, name }: DriveFile): "video" | "audio" | null {
  const types = [contentType, mimeTypeForFileName(name) ?? ""];
  return (["video", "audio"] as const).find((medium) => types.some((type) => type.startsWith(`${medium}/`))) ?? null;
}
