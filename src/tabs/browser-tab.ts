import { isExtensionUrl } from "../addresses/page-kinds.ts";
import { serveEngineGroup, tabSuffix } from "../platform/engine/engine-channels.ts";
import { type TabEvents, tabEventMethods } from "../platform/engine/engine-events.ts";
import { NavigationState } from "../platform/engine/engine-messages.ts";
import { openTabHostApi, type TabHostApi } from "../platform/engine/tab-host-api.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import type { EngineHost } from "./engine-host.ts";

/** Why a tab shows an error page instead of the page at `url`. */
export interface TabLoadError {
  readonly url: string;
  /** The engine's code of the error; negative for errors of the network. */
  readonly code: number;
  /** Whether there was no network when the load failed. */
  readonly offline: boolean;
}

/** Takes the calls that pages make through one bridge; `origin` is that of the calling frame. */
export type HostBridgeHandler = (method: string, origin: string | null, payload: string) => void;

const MAX_ICON_BYTES = 524_288;
const MAX_ICON_URL_LENGTH = 2048;

/** One tab of the page engine: what it shows, and the commands to it. `EngineHost.createTab` makes them. */
export class BrowserTab {
  readonly host: EngineHost;
  readonly api: TabHostApi;
  readonly id: bigint;
  readonly incognito: boolean;
  readonly state = new ValueNotifier(NavigationState.empty);
  readonly loadError = new ValueNotifier<TabLoadError | null>(null);
  readonly desktopMode = new ValueNotifier(false);
  /** Tells of each page that has loaded; by then `state` shows it. */
  readonly pageLoads = new BroadcastStream<void>();
  /** By the bridge's name. */
  readonly hostBridges = new Map<string, HostBridgeHandler>();

  readonly #removeHandlers: () => void;
  #closed = false;
  #loads = 0;
  /** What the engine was told last; undefined after a failure, so that the next state tells it again. */
  #appliedColorScheme: "dark" | "light" | null | undefined = null;

  constructor(host: EngineHost, id: bigint, incognito: boolean) {
    this.host = host;
    this.id = id;
    this.incognito = incognito;
    this.api = openTabHostApi(host.messenger, id);
    this.#removeHandlers = serveEngineGroup<TabEvents>(
      host.messenger,
      "TabEvents",
      tabEventMethods,
      {
        onStateChanged: (state) => this.#onStateChanged(state),
        onLoadError: (url, code) => this.#onLoadError(url, code),
        onPageLoaded: () => this.#onPageLoaded(),
        onHostBridgeCall: (bridge, method, origin, payload) => this.#onHostBridgeCall(bridge, method, origin, payload),
        onSiteIcon: (pageUrl, iconUrl, icon) => this.#onSiteIcon(pageUrl, iconUrl, icon),
      },
      tabSuffix(id),
    );
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** How many documents have begun to load. A page that changes its own address loads none. */
  get loads(): number {
    return this.#loads;
  }

  /** The storage in which the tab's sites keep cookies and everything else. */
  get storage(): string {
    return this.host.storageOf(this.incognito);
  }

  async loadUrl(url: string): Promise<void> {
    this.clearLoadError();
    await this.api.loadUrl(url);
  }

  async reload(): Promise<void> {
    this.clearLoadError();
    await this.api.reload();
  }

  async goBack(): Promise<void> {
    this.clearLoadError();
    await this.api.goBack();
  }

  async goForward(): Promise<void> {
    this.clearLoadError();
    await this.api.goForward();
  }

  /** Leaves the page for good: it may ask first. False when the tab has none. */
  closePage(): Promise<boolean> {
    return this.api.closePage();
  }

  stopLoading(): Promise<void> {
    return this.api.stopLoading();
  }

  /** Searches the page; the counts arrive on `EngineHost.findResults`. */
  find(query: string): Promise<void> {
    return this.api.find(query);
  }

  findNext({ forward = true }: { forward?: boolean } = {}): Promise<void> {
    return this.api.findNext(forward);
  }

  clearFind(): Promise<void> {
    return this.api.clearFind();
  }

  exitFullscreen(): Promise<void> {
    return this.api.exitFullscreen();
  }

  /** Asks sites for their desktop pages, and loads the shown page again as one. */
  async setDesktopMode(on: boolean): Promise<void> {
    if (on === this.desktopMode.value) return;
    this.desktopMode.value = on;
    await this.api.setDesktopMode(on);
    if (this.state.value.url !== "") await this.reload();
  }

  /** Which reports of the page's requests the engine sends; 0 for none. */
  setRequestReportMask(mask: number): Promise<void> {
    return this.api.setRequestReportMask(mask);
  }

  captureThumbnail(): Promise<Uint8Array | null> {
    return this.host.captureThumbnail(this);
  }

  /** Lets pages of these origins call `handler` under `name`; false when they can't. Never in incognito. */
  async setHostBridge(name: string, allowedOrigins: readonly string[], handler: HostBridgeHandler): Promise<boolean> {
    if (this.incognito) {
      debugPrint(`web-view: host bridge "${name}" not attached (incognito tab)`);
      return false;
    }
    if (this.#closed || allowedOrigins.length === 0) return false;
    if (!(await this.api.setHostBridge(name, allowedOrigins))) return false;
    this.hostBridges.set(name, handler);
    return true;
  }

  /** Extension pages follow the app's look, web pages are left to the engine. Failures are logged. */
  async applyColorScheme(): Promise<void> {
    if (this.#closed) return;
    const wanted = this.#wantedColorScheme();
    if (wanted === this.#appliedColorScheme) return;
    this.#appliedColorScheme = wanted;
    try {
      await this.api.setPreferredColorScheme(wanted);
    } catch (error) {
      this.#appliedColorScheme = undefined;
      debugPrint(`web-view: setPreferredColorScheme failed: ${errorText(error)}`);
    }
  }

  /** Removes the error page, so that the page below it can be seen. */
  clearLoadError(): void {
    if (!this.#closed) this.loadError.value = null;
  }

  /** Ends the tab; a second call does nothing. */
  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    this.#removeHandlers();
    await this.host.closeTab(this);
    for (const notifier of [this.state, this.loadError, this.desktopMode]) notifier.dispose();
  }

  #wantedColorScheme(): "dark" | "light" | null {
    if (!isExtensionUrl(this.state.value.url)) return null;
    return this.incognito ? "dark" : this.host.colorScheme;
  }

  #onStateChanged(state: NavigationState): void {
    if (this.#closed) return;
    const error = this.loadError.value;
    // While the error page comes up, the engine still reports the failed address, or that of its own error page.
    if (error && state.loading && state.url !== error.url && !state.url.startsWith("chrome-error:")) {
      this.clearLoadError();
    }
    if (state.loading && !this.state.value.loading) this.#loads++;
    if (!state.equals(this.state.value)) this.state.value = state;
    void this.applyColorScheme();
  }

  #onLoadError(url: string, code: number): void {
    if (this.#closed) return;
    this.loadError.value = { url, code, offline: !this.host.onlineNotifier.value };
  }

  #onPageLoaded(): void {
    if (this.#closed) return;
    this.clearLoadError();
    this.pageLoads.add();
  }

  #onHostBridgeCall(bridge: string, method: string, origin: string | null, payload: string): void {
    if (this.#closed || this.incognito) return;
    this.hostBridges.get(bridge)?.(method, origin, payload);
  }

  #onSiteIcon(pageUrl: string, iconUrl: string, icon: Uint8Array): void {
    if (this.#closed || pageUrl === "" || icon.length === 0 || icon.length > MAX_ICON_BYTES) return;
    const isTooLong = iconUrl.length > MAX_ICON_URL_LENGTH || iconUrl.trimStart().toLowerCase().startsWith("data:");
    this.host.siteIcons.add({ iconUrl: isTooLong ? "" : iconUrl, pageUrl, icon, tab: this });
  }
}
