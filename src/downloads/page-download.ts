import { tellFailure } from "../base/failure-notice.ts";
import { appLocalizationsOf } from "../base/localizations.ts";
import { formatByteSize } from "../formats/format-size.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import type { DownloadRequest } from "../platform/engine/engine-messages.ts";
import { hasCode } from "../platform/platform-call-error.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { sanitizeDownloadFileName } from "./download-file-name.ts";
import { tellOfDownload } from "./download-notice.ts";
import { enqueueDownload } from "./enqueue-download.ts";
import { askToWaitForWifi, type DownloadPromptServices, needsMeteredConfirmation } from "./mobile-data.ts";
import { downloadManager } from "./open-downloads.ts";

/** Asks whether a download that a page has started is wanted; starts it, or lets the engine drop it. */
export async function confirmPageDownload(
  services: DownloadPromptServices,
  screen: PromptScreen,
  { request }: { request: DownloadRequest },
): Promise<void> {
  const { engine } = services;
  const isMetered = await needsMeteredConfirmation(services, request.contentLength);
  // The name that the file will get: the person is asked about that one, not about the one that the site wants.
  const fileName = sanitizeDownloadFileName(request.fileName, request.url);
  const wifiOnly = screen.context.mounted ? await askHow(screen, request, fileName, isMetered) : undefined;
  if (wifiOnly === undefined || !screen.context.mounted) {
    logFailure(engine.cancelDownload(request), "download not dropped: ");
    return;
  }
  let started = false;
  try {
    started = (await enqueuePageDownload(request, wifiOnly)) || (await engine.startDownload(request, { wifiOnly }));
  } catch (error) {
    if (hasCode(error, "noSpace")) return tellFailure(error, "download");
    debugPrint(`download not started: ${errorText(error)}`);
  }
  // Only web addresses can be loaded later: what a page has made itself doesn't wait.
  const canWait = /^https?:/i.test(request.url);
  const waits = started && wifiOnly && canWait && (await engine.isMeteredNetwork());
  tellOfDownload(screen, fileName, !started ? "refused" : waits ? "waiting" : "started");
}

/**
 * Adds a page's download to the app's own ones, with what the engine has loaded of it: asking for it a second time might
 * give something else, or nothing. False when the engine has to load it.
 */
async function enqueuePageDownload(request: DownloadRequest, wifiOnly: boolean): Promise<boolean> {
  const { url, fileName, userAgent, mimeType, contentLength } = request;
  try {
    const begun = (await (await downloadManager())?.keepBegun(request)) ?? null;
    if (!begun) return false;
    const id = await enqueueDownload(fileName, begun.storage, url, {
      begun,
      wifiOnly,
      referer: begun.page,
      headers: { ...(userAgent && { "user-agent": userAgent }), ...Object.fromEntries(begun.headers) },
      hints: mimeType ? { mimeType } : {},
      size: contentLength >= 1 ? contentLength : null,
    });
    return id !== null;
  } catch (error) {
    // The engine has no more room than the app.
    if (hasCode(error, "noSpace")) throw error;
    debugPrint(`download not taken over: ${errorText(error)}`);
    return false;
  }
}

/** Whether the download is to wait for Wi-Fi; undefined when it isn't wanted. */
async function askHow(
  screen: PromptScreen,
  { url, contentLength }: DownloadRequest,
  fileName: string,
  isMetered: boolean,
): Promise<boolean | undefined> {
  const texts = appLocalizationsOf(screen.context);
  if (isMetered) return askToWaitForWifi(screen, fileName, contentLength);
  const from = texts.pick("来自", "from");
  const what = contentLength >= 1 ? `${fileName} (${formatByteSize(contentLength)})` : fileName;
  const isWanted = await screen.confirm(`${what}\n${from} ${hostOrSelf(url)}`, {
    title: texts.pick("下载文件", "Download file"),
    confirmLabel: texts.pick("下载", "Download"),
  });
  return isWanted ? false : undefined;
}
