import { appLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { confirmPageDownload } from "../downloads/page-download.ts";
import { hostOrSelf, originOfUrl } from "../formats/web-addresses.ts";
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
  /** Calls `look` whenever another tab may be in front. */
  followTabs(look: () => void): () => void;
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
    engine.insecureFormHandler = (tab, url) => this.onInsecureForm(tab, url);
    const endDownloads = engine.downloadRequests.listen((event) =>
      logFailure(this.onDownloadRequest(event), "download request failed: "),
    );
    this.#release = () => {
      endDownloads();
      engine.dialogHandler = null;
      engine.permissionHandler = null;
      engine.insecureFormHandler = null;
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
    const { screen } = this;
    switch (kind) {
      case "alert":
        await this.#ask(tab, dialog.url, () => screen.showMessage(message, title));
        return answer(true);
      case "confirm":
        return answer(await this.#ask(tab, dialog.url, () => screen.confirm(message, { title })));
      case "prompt": {
        const ask = () => screen.promptForText(message, title, dialog.defaultText);
        const text = await this.#ask(tab, dialog.url, ask);
        return text === undefined ? answer(false) : answer(true, text);
      }
      case "beforeUnload":
        // These are the app's own words, and the tab may have the next address already.
        return answer(
          await screen.confirm(this.#pick("你所做的更改可能不会保存。", "Changes you made may not be saved."), {
            title: this.#pick("离开此网站?", "Leave site?"),
            confirmLabel: this.#pick("离开", "Leave"),
            cancelLabel: this.#pick("留下", "Stay"),
          }),
        );
    }
  }

  /**
   * Asks for the page at `url` as long as it is there and in front. Over another page, its question would pass for that
   * one's: a site could open a bank and ask for the password.
   */
  async #ask<R>(tab: BrowserTab, url: string, ask: () => Promise<R>): Promise<R> {
    const { services } = this;
    const { rootNavigator } = this.screen.context;
    // The first question of a page may come before the tab has its address.
    const origins = [url, tab.state.value.url].map(originOfUrl);
    const answer = ask();
    const question = rootNavigator.routes.at(-1)!;
    const look = () => {
      const isThere = tab === services.currentTab() && origins.includes(originOfUrl(tab.state.value.url));
      if (!isThere) rootNavigator.remove(question);
    };
    const releases = [services.followTabs(look), tab.state.subscribe(look)];
    try {
      return await answer;
    } finally {
      for (const release of releases) release();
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
    const question = this.#pick(`${host} 想要${chinese}`, `${host} wants to ${english}`);
    const labels = { confirmLabel: this.#pick("允许", "Allow"), cancelLabel: this.#pick("拒绝", "Block") };
    return this.#ask(tab, origin, () => this.screen.confirm(question, labels));
  }

  async onInsecureForm(tab: BrowserTab, url: string): Promise<boolean> {
    if (tab !== this.services.currentTab()) return false;
    const host = hostOrSelf(url);
    const question = this.#pick(
      `你输入的内容会不加密地发送到 ${host}, 网络中的其他人可能看到。`,
      `What you entered goes to ${host} without encryption. Others on the network could read it.`,
    );
    const labels = {
      title: this.#pick("不加密发送?", "Send unprotected?"),
      confirmLabel: this.#pick("发送", "Send"),
    };
    return this.#ask(tab, url, () => this.screen.confirm(question, labels));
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
