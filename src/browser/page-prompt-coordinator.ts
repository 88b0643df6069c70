import { appLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { confirmPageDownload } from "../downloads/page-download.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import {
  type DownloadRequest,
  type JsDialog,
  JsDialogResult,
  type WebPermission,
} from "../platform/engine/engine-messages.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import type { Clock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";

export interface PromptServices {
  readonly engine: EngineHost;
  readonly settings: Pick<SettingsStore, "meteredDownloadPrompt">;
  readonly clock: Clock;
  currentTab(): BrowserTab | null;
}

const FLOOD_WINDOW_MS = 10_000;
const MAX_DIALOGS = 3;

/**
 * Answers whatever web pages ask of the person: dialogs, permissions and downloads.
 *
 * Only the tab in front may ask, and not without end: everything else is answered with no. While there is no
 * coordinator, the engine host does that with all of it.
 */
export class PagePromptCoordinator {
  readonly services: PromptServices;
  readonly screen: PromptScreen;
  /** When each tab has last raised its dialogs. */
  readonly #dialogTimes = new WeakMap<BrowserTab, readonly number[]>();
  readonly #release: () => void;

  constructor(services: PromptServices, screen: PromptScreen) {
    this.services = services;
    this.screen = screen;
    const { engine } = services;
    engine.dialogHandler = (tab, dialog) => this.onJsDialog(tab, dialog);
    engine.permissionHandler = (tab, origin, permission) => this.onPermissionRequest(tab, origin, permission);
    const endDownloads = engine.downloadRequests.listen((event) =>
      logFailure(this.onDownloadRequest(event), "download request failed: "),
    );
    this.#release = () => {
      endDownloads();
      engine.dialogHandler = null;
      engine.permissionHandler = null;
    };
  }

  dispose(): void {
    this.#release();
  }

  async onJsDialog(tab: BrowserTab, dialog: JsDialog): Promise<JsDialogResult> {
    const answer = (confirmed: boolean, text = "") => new JsDialogResult({ confirmed, text });
    const { kind, message } = dialog;
    if (tab !== this.services.currentTab()) return answer(false);
    // A "no" to leaving would lock the person in with the page.
    if (kind !== "beforeUnload" && this.isDialogFlood(tab)) return answer(false);
    const title = this.#titleFor(dialog.url);
    switch (kind) {
      case "alert":
        await this.screen.showMessage(message, title);
        return answer(true);
      case "confirm":
        return answer(await this.screen.confirm(message, { title }));
      case "prompt": {
        const text = await this.screen.promptForText(message, title, dialog.defaultText);
        return text === undefined ? answer(false) : answer(true, text);
      }
      case "beforeUnload":
        return answer(
          await this.screen.confirm(this.#pick("你所做的更改可能不会保存。", "Changes you made may not be saved."), {
            title: this.#pick("离开此网站?", "Leave site?"),
            confirmLabel: this.#pick("离开", "Leave"),
            cancelLabel: this.#pick("留下", "Stay"),
          }),
        );
    }
  }

  /**
   * Notes a dialog of the tab and tells whether it is one too many. Those that aren't shown count too, so a
   * page that goes on stays quiet.
   */
  isDialogFlood(tab: BrowserTab): boolean {
    const now = this.services.clock.elapsed();
    const recent = (this.#dialogTimes.get(tab) ?? []).filter((time) => now - time <= FLOOD_WINDOW_MS);
    this.#dialogTimes.set(tab, [...recent, now]);
    return recent.length >= MAX_DIALOGS;
  }

  async onPermissionRequest(tab: BrowserTab, origin: string, permission: WebPermission): Promise<boolean> {
    if (!BrandPack.current.isFeatureEnabled(FeatureFlags.sitePermissionPrompts)) return false;
    if (tab !== this.services.currentTab()) return false;
    const host = hostOrSelf(origin);
    const [chinese, english] = permissionPhrase[permission];
    return this.screen.confirm(this.#pick(`${host} 想要${chinese}`, `${host} wants to ${english}`), {
      confirmLabel: this.#pick("允许", "Allow"),
      cancelLabel: this.#pick("拒绝", "Block"),
    });
  }

  onDownloadRequest(event: { request: DownloadRequest; tab: BrowserTab }): Promise<void> {
    return confirmPageDownload(this.services, this.screen, event);
  }

  #titleFor(url: string): string {
    const host = hostOrSelf(url);
    if (host === "") return this.#pick("此网页显示", "This page says");
    return this.#pick(`${host} 显示`, `${host} says`);
  }

  #pick(chinese: string, english: string): string {
    return appLocalizationsOf(this.screen.context).pick(chinese, english);
  }
}

const permissionPhrase: Readonly<Record<WebPermission, readonly [chinese: string, english: string]>> = {
  geolocation: ["获取你的位置", "know your location"],
  camera: ["使用摄像头", "use your camera"],
  microphone: ["使用麦克风", "use your microphone"],
  cameraAndMicrophone: ["使用摄像头和麦克风", "use your camera and microphone"],
};
