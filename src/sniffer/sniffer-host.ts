import { HookSlot } from "../base/hook-slot.ts";
import { enqueueDownload, enqueueSpec } from "../downloads/enqueue-download.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { DownloadRequest } from "../platform/engine/engine-messages.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { fileNameOf } from "./media-name.ts";
import { effectiveUrl, type Quality, type SniffedItem, sniffClassOf, toHlsSpec } from "./sniffed-item.ts";

/** A medium as a player of the app gets it. */
export interface MediaToPlay {
  /** Whose cookies the medium needs. */
  readonly tab: BrowserTab;
  readonly url: string;
  readonly title: string;
  readonly kind: "video" | "audio";
  readonly headers: ReadonlyMap<string, string> | null;
  /** What a player remembers it by. */
  readonly stableKey: string;
}

/** What was found, in the quality that was chosen. */
export interface ChosenMedium {
  readonly item: SniffedItem;
  readonly quality: Quality;
  /** The tab that shows it; null for what was found before. */
  readonly tab: BrowserTab | null;
}

/** Pauses what a page plays itself, in its own frames as well. */
const pausePlayers = `(() => {
  const pause = (root) => {
    for (const player of root.querySelectorAll("video, audio")) player.pause();
    for (const frame of root.querySelectorAll("iframe")) if (frame.contentDocument) pause(frame.contentDocument);
  };
  try { pause(document); } catch {}
})()`;

/** Who takes what the sniffer finds. */
export class SnifferHost {
  readonly engine: EngineHost;
  readonly settings: Pick<SettingsStore, "meteredDownloadPrompt">;
  /**
   * Plays a medium in the app; false when it couldn't be shown. Empty until the player installs it: nothing offers to
   * play then.
   */
  readonly playMedia = new HookSlot<(context: UiContext, media: MediaToPlay) => Promise<boolean>>();
  /** Has the cloud drive load a medium by itself. Empty until the drive installs it. */
  readonly saveToDrive = new HookSlot<(context: UiContext, medium: ChosenMedium) => Promise<void>>();

  constructor(services: Pick<SnifferHost, "engine" | "settings">) {
    this.engine = services.engine;
    this.settings = services.settings;
  }

  /** Moves a medium from its page to the app's own player. Fails when that can't play it. */
  async handOffPageMedia(context: UiContext, { item, quality, tab }: ChosenMedium): Promise<void> {
    if (!tab || tab.closed) throw new Error("no usable tab");
    tab.api.evaluateJavascript(pausePlayers).catch(() => {});
    const headers = Object.entries(item.requestHeaders);
    const wasShown = await this.playMedia.current?.(context, {
      tab,
      url: effectiveUrl(item, quality),
      title: item.title || item.url,
      kind: quality.isAudioOnly || sniffClassOf(item) === "audio" ? "audio" : "video",
      headers: headers.length > 0 ? new Map(headers) : null,
      stableKey: item.id,
    });
    if (!wasShown) throw new Error("no playback address");
  }

  /** Adds a medium to the downloads. Fails when neither they nor the engine take it. */
  async downloadLocally({ item, quality, tab }: ChosenMedium, { wifiOnly = false } = {}): Promise<void> {
    const { kind, pageUrl, userAgent, mimeType } = item;
    const partition = tab?.incognito ? "incognito" : "";
    const fileName = fileNameOf(item);
    if (kind === "dash") throw new Error("local download of this stream type is not supported yet");
    if (kind === "hls") {
      const spec = toHlsSpec(item, quality, { fileName, tabId: tab?.id ?? null, wifiOnly });
      if (!(await enqueueSpec(spec, partition))) throw new Error("in-app download queue rejected the task");
      return;
    }
    const url = effectiveUrl(item, quality);
    if (!isHttpUrlWithHost(url)) throw new Error("bad url");
    const options = { headers: item.requestHeaders, referer: pageUrl || null, size: quality.size, wifiOnly };
    if (await enqueueDownload(fileName, partition, url, options)) return;
    const unknown = { contentDisposition: "", contentLength: -1 };
    const request = new DownloadRequest({ url, userAgent, mimeType, fileName, ...unknown });
    if (!(await this.engine.startDownload(request, { wifiOnly }))) {
      throw new Error("system downloader rejected the task");
    }
  }
}
