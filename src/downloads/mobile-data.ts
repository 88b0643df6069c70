import { appLocalizationsOf } from "../base/localizations.ts";
import { formatByteSize } from "../formats/format-size.ts";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { EngineHost } from "../tabs/engine-host.ts";

/** On mobile data, smaller downloads start without a question about it. */
const LARGE_DOWNLOAD_BYTES = 500 * 1024 * 1024;

/** What a question about a download needs to know. */
export interface DownloadPromptServices {
  readonly engine: EngineHost;
  readonly settings: Pick<SettingsStore, "meteredDownloadPrompt">;
}

/** Whether to ask about mobile data: only where the engine can wait for Wi-Fi. A size below 1 is unknown. */
export async function needsMeteredConfirmation(
  { engine, settings }: DownloadPromptServices,
  size: number,
): Promise<boolean> {
  const isSmall = size >= 1 && size < LARGE_DOWNLOAD_BYTES;
  if (isSmall || !settings.meteredDownloadPrompt) return false;
  try {
    return (await engine.capabilities()).wifiOnlyDownload && (await engine.isMeteredNetwork());
  } catch {
    return false;
  }
}

/** Whether a download is to wait for Wi-Fi; undefined when it isn't wanted any more. */
export function askToWaitForWifi(
  screen: Pick<PromptScreen, "context" | "choose">,
  fileName: string,
  size: number,
): Promise<boolean | undefined> {
  const texts = appLocalizationsOf(screen.context);
  const options = [
    [true, texts.pick("等连上 Wi-Fi 再下(推荐)", "Wait for Wi-Fi (recommended)")],
    [false, texts.pick("现在用流量下载", "Download now using mobile data")],
  ] as const;
  const shownSize = formatByteSize(size);
  const title =
    size >= 1
      ? texts.pick(
          `「${fileName}」有 ${shownSize}，你正在用移动网络`,
          `"${fileName}" is ${shownSize} and you are on mobile data`,
        )
      : texts.pick(
          `「${fileName}」大小未知，你正在用移动网络`,
          `"${fileName}" has an unknown size and you are on mobile data`,
        );
  return screen.choose<boolean>(options, true, title);
}
