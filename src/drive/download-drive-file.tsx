import { enqueueDownload } from "../downloads/enqueue-download.ts";
import { askToWaitForWifi, needsMeteredConfirmation } from "../downloads/mobile-data.ts";
import { downloadManager } from "../downloads/open-downloads.ts";
import { mimeTypeForFileName } from "../formats/mime-types.ts";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import { DownloadRequest } from "../platform/engine/engine-messages.ts";
import { EngineHost } from "../tabs/engine-host.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { driveDownloadHint, driveFileUrl } from "./drive-download.ts";
import type { DriveFile } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";
import { showOrTell, showWhenThere, tellOfFile } from "./show-download.tsx";

type DownloadParts = Pick<DriveParts, "api" | "shell">;

/** The films and songs whose downloads are about to begin: a second tap begins no other. */
const beginning = new Set<string>();

/** Downloads a film or song, which is only played when it is opened. One that is there already is shown. */
export async function downloadMedium(context: UiContext, drive: DownloadParts, file: DriveFile): Promise<void> {
  if (beginning.has(file.id)) return;
  beginning.add(file.id);
  try {
    if (!(await openDownloaded(context, drive, file))) {
      await downloadDriveFile(context, drive, file, await driveFileUrl(drive.api, file.id));
    }
  } finally {
    beginning.delete(file.id);
  }
}

/** Shows a file that has been downloaded, or says that it is on its way; false when it has to be downloaded. */
export async function openDownloaded(context: UiContext, drive: DownloadParts, file: DriveFile): Promise<boolean> {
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

/** Answers with the id of the download; null when the app's list of downloads doesn't have it. */
export async function downloadDriveFile(
  context: UiContext,
  drive: DownloadParts,
  file: DriveFile,
  url: string,
): Promise<string | null> {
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

/** Undefined when it isn't wanted any more. */
async function waitsForWifi(
  context: UiContext,
  { shell: { settings } }: DownloadParts,
  { name, size }: DriveFile,
): Promise<boolean | undefined> {
  if (!settings || size === 0 || !(await needsMeteredConfirmation({ engine: EngineHost.instance, settings }, size)))
    return false;
  if (!context.mounted) return undefined;
  const choose: PromptScreen["choose"] = (...question) => showChoiceSheet(context, ...question);
  return askToWaitForWifi({ context, choose }, name, size);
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

function partitionOf({ api, shell }: DownloadParts): "incognito" | "" {
  return api.vaultToken !== null || shell.page?.tabs.current?.incognito ? "incognito" : "";
}
