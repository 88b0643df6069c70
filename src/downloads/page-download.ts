import { appLocalizationsOf } from "../base/localizations.ts";
import { formatByteSize } from "../formats/format-size.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import type { DownloadRequest } from "../platform/engine/engine-messages.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { sanitizeDownloadFileName } from "./download-file-name.ts";
import { enqueueDownload } from "./enqueue-download.ts";
import { downloadManager } from "./open-downloads.ts";

/** On mobile data, smaller downloads start without a question about it. */
const LARGE_DOWNLOAD_BYTES = 500 * 1024 * 1024;

/** What a question about a download needs to know. */
export interface DownloadPromptServices {
  readonly engine: EngineHost;
  readonly settings: Pick<SettingsStore, "meteredDownloadPrompt">;
}

/** Asks whether a download that a page has started is wanted; starts it, or lets the engine drop it. */
export async function confirmPageDownload(
  services: DownloadPromptServices,
  screen: PromptScreen,
  { request, tab }: { request: DownloadRequest; tab: BrowserTab },
): Promise<void> {
  const { engine } = services;
  const isMetered = await needsMeteredConfirmation(services, request);
  // As it will be called: the person is asked about that, not about what a site makes of it.
  const fileName = sanitizeDownloadFileName(request.fileName, request.url);
  const wifiOnly = screen.context.mounted ? await askHow(screen, request, fileName, isMetered) : undefined;
  if (wifiOnly === undefined || !screen.context.mounted) {
    logFailure(engine.cancelDownload(request), "download not dropped: ");
    return;
  }
  const texts = appLocalizationsOf(screen.context);
  const started =
    (await enqueuePageDownload(request, tab, wifiOnly)) ||
    (await engine.startDownload(request, { wifiOnly }).catch((error: unknown) => {
      debugPrint(`download not started: ${errorText(error)}`);
      return false;
    }));
  // What a page has made or sent can't come later.
  const canWait = /^https?:/i.test(request.url);
  const waits = started && wifiOnly && canWait && (await engine.isMeteredNetwork());
  if (!screen.context.mounted) return;
  if (!started) screen.showToast(texts.pick(`无法下载 ${fileName}`, `Couldn't download ${fileName}`), "error");
  else if (waits) {
    const text = texts.pick(
      `「${fileName}」会在连上 Wi-Fi 后自动开始下载`,
      `"${fileName}" will start downloading once you are on Wi-Fi`,
    );
    screen.showToast(text, "normal");
  } else screen.showToast(texts.pick(`已开始下载 ${fileName}`, `Downloading ${fileName}`), "normal");
}

/**
 * Adds a page's download to the app's own ones, with what the engine has loaded of it: asking for it a second time might
 * give something else, or nothing. False when the engine has to load it.
 */
async function enqueuePageDownload(request: DownloadRequest, tab: BrowserTab, wifiOnly: boolean): Promise<boolean> {
  const { url, fileName, userAgent, mimeType, contentLength } = request;
  try {
    const begun = (await (await downloadManager())?.keepBegun(request)) ?? null;
    if (!begun) return false;
    const id = await enqueueDownload(fileName, tab.incognito ? "incognito" : "", url, {
      begun,
      wifiOnly,
      referer: tab.state.value.url || null,
      headers: { ...(userAgent && { "user-agent": userAgent }), ...Object.fromEntries(begun.headers) },
      hints: mimeType ? { mimeType } : {},
      size: contentLength >= 1 ? contentLength : null,
    });
    return id !== null;
  } catch (error) {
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
  const size = contentLength >= 1 ? formatByteSize(contentLength) : null;
  if (!isMetered) {
    const from = texts.pick("来自", "from");
    const what = size ? `${fileName} (${size})` : fileName;
    const isWanted = await screen.confirm(`${what}\n${from} ${hostOrSelf(url)}`, {
      title: texts.pick("下载文件", "Download file"),
      confirmLabel: texts.pick("下载", "Download"),
    });
    return isWanted ? false : undefined;
  }
  const options = [
    [true, texts.pick("等连上 Wi-Fi 再下(推荐)", "Wait for Wi-Fi (recommended)")],
    [false, texts.pick("现在用流量下载", "Download now using mobile data")],
  ] as const;
  const title = size
    ? texts.pick(`「${fileName}」有 ${size}，你正在用移动网络`, `"${fileName}" is ${size} and you are on mobile data`)
    : texts.pick(
        `「${fileName}」大小未知，你正在用移动网络`,
        `"${fileName}" has an unknown size and you are on mobile data`,
      );
  return screen.choose<boolean>(options, true, title);
}

/** Whether to ask about mobile data: only where the engine can wait for Wi-Fi. */
async function needsMeteredConfirmation(
  { engine, settings }: DownloadPromptServices,
  { contentLength }: DownloadRequest,
): Promise<boolean> {
  const isSmall = contentLength >= 1 && contentLength < LARGE_DOWNLOAD_BYTES;
  if (isSmall || !settings.meteredDownloadPrompt) return false;
  try {
    return (await engine.capabilities()).wifiOnlyDownload && (await engine.isMeteredNetwork());
  } catch {
    return false;
  }
}
