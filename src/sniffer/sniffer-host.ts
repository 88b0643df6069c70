import { enqueueDownload, enqueueSpec } from "../downloads/enqueue-download.ts";
import type { DriveUploadManager } from "../drive/uploads/drive-upload-manager.ts";
import { mimeTypeForFileName } from "../formats/mime-types.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { DownloadRequest } from "../platform/engine/engine-messages.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { fileNameOf } from "./media-name.ts";
import { effectiveUrl, type Quality, type SniffedItem, toHlsSpec } from "./sniffed-item.ts";

/** What was found, in the quality that was chosen. */
export interface ChosenMedium {
  readonly item: SniffedItem;
  readonly quality: Quality;
  /** The tab in which it was chosen: whose cookies the server gets, and whether it stays secret. */
  readonly tab: BrowserTab;
}

/** Takes what the sniffer finds: for the downloads, or for the cloud drive where there is one. */
export class SnifferHost {
  readonly engine: EngineHost;
  readonly settings: Pick<SettingsStore, "meteredDownloadPrompt">;
  /** Null where the brand has none. Set by start-up, which opens the drive after the sniffer. */
  drive: DriveUploadManager | null = null;

  constructor(services: Pick<SnifferHost, "engine" | "settings">) {
    this.engine = services.engine;
    this.settings = services.settings;
  }

  /** Adds a medium to the downloads. Fails when neither they nor the engine take it. */
  async downloadLocally({ item, quality, tab }: ChosenMedium, { wifiOnly = false } = {}): Promise<void> {
    const { kind, pageUrl, userAgent, mimeType } = item;
    const fileName = fileNameOf(item);
    if (kind === "dash") throw new Error("local download of this stream type is not supported yet");
    if (kind === "hls") {
      const spec = toHlsSpec(item, quality, { fileName, tabId: tab.id, wifiOnly });
      if (!(await enqueueSpec(spec, tab.storage))) throw new Error("in-app download queue rejected the task");
      return;
    }
    const url = effectiveUrl(item, quality);
    if (!isHttpUrlWithHost(url)) throw new Error("bad url");
    const options = { headers: item.requestHeaders, referer: pageUrl || null, size: quality.size, wifiOnly };
    // No medium is a page: sites answer with one when somebody isn't signed in any more.
    const hints = { mimeType: mimeType || mimeTypeForFileName(fileName) || "video/mp4" };
    if (await enqueueDownload(fileName, tab.storage, url, { ...options, hints })) return;
    const unknown = { contentDisposition: "", contentLength: -1 };
    const request = new DownloadRequest({ url, userAgent, mimeType, fileName, ...unknown });
    if (!(await this.engine.startDownload(request, { wifiOnly }))) {
      throw new Error("system downloader rejected the task");
    }
  }
}
