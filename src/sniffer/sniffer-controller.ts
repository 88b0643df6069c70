import { unitIdentity } from "../downloads/hls/unit-identity.ts";
import type { ResourceReport, SniffBody, SniffFrame } from "../platform/engine/engine-messages.ts";
import type { HttpClient } from "../platform/http.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import { type FoundMedium, PageMedia, type UnreadPlaylist } from "./page-media.ts";
import { askForPlayers, type PageAnswer } from "./page-question.ts";
import { readPlaylist } from "./read-playlist.ts";
import type { RecentMedia } from "./recent-media.ts";
import type { SnifferHost } from "./sniffer-host.ts";
import type { SnifferSettings } from "./sniffer-settings.ts";

/** What a page loads in a moment is looked at together: it takes a playlist to know a piece of a film. */
const PAUSE_MS = 250;
/** Pages load what they will show next before they change their address. */
const AHEAD_MS = 2000;
/** So many documents of a tab are remembered: going back leads to one that loads nothing anew. */
const MOST_DOCUMENTS = 5;

const MOST_READERS = 4;

export interface SnifferOptions {
  readonly engine: EngineHost;
  readonly http: HttpClient;
  readonly clock: Clock;
  readonly settings: SnifferSettings;
  readonly recent: RecentMedia;
  readonly host: SnifferHost;
  /** Which reports the engine is asked for, see `setRequestReportMask`. */
  readonly reportMask: number;
}

/** The media of all tabs. It notifies when the list of a tab has changed. */
export class SnifferController extends ChangeNotifier {
  readonly settings: SnifferSettings;
  readonly recent: RecentMedia;
  readonly host: SnifferHost;
  readonly #options: SnifferOptions;
  readonly #tabs = new Map<BrowserTab, TabMedia>();
  readonly #changed = new Set<BrowserTab>();
  readonly #readers = new JobLimit(MOST_READERS);
  readonly #end = new AbortController();
  #timer: Timer | null = null;
  #unbind: (() => void) | null = null;

  constructor(options: SnifferOptions) {
    super();
    this.#options = options;
    this.settings = options.settings;
    this.recent = options.recent;
    this.host = options.host;
    this.onDispose(() => this.unbindTabs());
    this.onDispose(() => this.#end.abort());
    this.onDispose(this.settings.subscribe(() => this.notify()));
  }

  /** Listens to what the pages of these tabs load, until the returned function is called. */
  bindTabs(tabs: TabManager): () => void {
    this.unbindTabs();
    const { engine, reportMask } = this.#options;
    const listeners = [
      tabs.prepareTab.install((tab) => this.#setMask(tab, reportMask)),
      tabs.subscribe(() => this.#forgetClosed()),
      tabs.onLastIncognitoClosed.install(() => this.settings.forgetIncognito()),
      engine.sniffFrames.listen(({ frame, tab }) => this.#onFrame(tab, frame)),
      engine.resourceReports.listen(({ report, tab }) => this.#onReport(tab, report)),
      engine.sniffBodies.listen(({ body, tab }) => this.#onBody(tab, body)),
    ];
    this.#unbind = () => {
      for (const end of listeners) end();
      for (const tab of tabs.tabs) if (!tab.closed) void this.#setMask(tab, 0);
    };
    return () => this.unbindTabs();
  }

  unbindTabs(): void {
    this.#unbind?.();
    this.#unbind = null;
    this.#timer?.cancel();
    this.#timer = null;
    this.#tabs.clear();
  }

  /** What the tab's page has shown, the likeliest first. The same array until that has changed. */
  mediaOf(tab: BrowserTab | null): readonly FoundMedium[] {
    return (tab && this.#tabs.get(tab)?.list) ?? nothing;
  }

  /** Whether a person wants to hear of what the tab's page shows. */
  isOnFor(tab: BrowserTab): boolean {
    return this.settings.isOnAt(tab.state.value.url, tab.incognito);
  }

  /** Finds out what the requests alone don't tell. It settles when the page itself has answered. */
  async inspect(tab: BrowserTab): Promise<void> {
    const media = this.#tabs.get(tab);
    if (!media) return;
    const { document } = media;
    const answer = await askForPlayers(tab, this.#options.clock);
    if (document !== media.document || !this.#tabs.has(tab)) return;
    media.answer = answer ?? media.answer;
    this.#update(tab, media);
    this.notify();
    this.#readAll(tab, document, document.takeUnclear(this.#options.clock.elapsed()));
  }

  #mediaFor(tab: BrowserTab): TabMedia {
    const known = this.#tabs.get(tab);
    if (known) return known;
    const media = new TabMedia();
    this.#tabs.set(tab, media);
    tab.state.subscribe(() => this.#onChange(tab));
    return media;
  }

  #onFrame(tab: BrowserTab, { isTopFrame, documentId }: SniffFrame): void {
    if (!isTopFrame || tab.closed) return;
    const media = this.#mediaFor(tab);
    media.show(documentId);
    // At once and not after the pause: the media of the page before must not outlive it.
    this.#update(tab, media);
    this.notify();
  }

  #onReport(tab: BrowserTab, report: ResourceReport): void {
    const media = this.#mediaFor(tab);
    const document = report.isTopFrame && report.documentId ? media.documentOf(report.documentId) : media.document;
    if (document.addReport(report, this.#options.clock.elapsed())) this.#onChange(tab);
  }

  #onBody(tab: BrowserTab, body: SniffBody): void {
    const document = this.#mediaFor(tab).documentThatAskedFor(body.requestId);
    if (document?.addBody(body, this.#options.clock.elapsed())) this.#onChange(tab);
  }

  #onChange(tab: BrowserTab): void {
    this.#changed.add(tab);
    this.#timer ??= this.#options.clock.after(PAUSE_MS, () => this.#lookAtChanges());
  }

  #lookAtChanges(): void {
    this.#timer = null;
    const changed = [...this.#changed];
    this.#changed.clear();
    for (const tab of changed) {
      const media = this.#tabs.get(tab);
      if (!media || tab.closed) continue;
      const { document } = media;
      this.#readAll(tab, document, document.takeUnread(this.#options.clock.elapsed()));
      this.#update(tab, media);
    }
    this.notify();
  }

  #update(tab: BrowserTab, media: TabMedia): void {
    const { url, title, loading } = tab.state.value;
    if (!loading) media.follow(url, this.#options.clock.elapsed() - PAUSE_MS - AHEAD_MS);
    media.list = media.document.list({ url, title }, media.answer);
    if (!tab.incognito && !loading && this.isOnFor(tab)) this.recent.add(media.list.map(({ item }) => item));
  }

  #readAll(tab: BrowserTab, document: PageMedia, playlists: readonly UnreadPlaylist[]): void {
    for (const playlist of playlists) logFailure(this.#read(tab, document, playlist), "playlist not read: ");
  }

  async #read(tab: BrowserTab, document: PageMedia, playlist: UnreadPlaylist): Promise<void> {
    try {
      const read = () => readPlaylist(this.#options.http, tab, playlist);
      const found = await this.#readers.run(read, this.#end.signal);
      if (found) document.addPlaylist(playlist.id, found.url, found.text);
    } finally {
      document.settle(playlist);
      if (this.#tabs.has(tab)) this.#onChange(tab);
    }
  }

  #forgetClosed(): void {
    for (const tab of this.#tabs.keys()) if (tab.closed) this.#tabs.delete(tab);
  }

  async #setMask(tab: BrowserTab, mask: number): Promise<void> {
    try {
      await tab.setRequestReportMask(mask);
    } catch (error) {
      debugPrint(`sniffer: setMask: ${errorText(error)}`);
    }
  }
}

const nothing: readonly FoundMedium[] = [];

/** The documents that a tab has shown last, and what is known of the one that it shows. */
class TabMedia {
  list: readonly FoundMedium[] = nothing;
  /** What the page has said of its players. */
  answer: PageAnswer | null = null;
  document = new PageMedia();
  readonly #documents = new Map<string, PageMedia>();
  #hasDocument = false;
  #address: string | null = null;

  /** The tab shows another document, or one of before again. */
  show(id: string): void {
    const document = this.documentOf(id);
    if (document === this.document) return;
    this.document = document;
    this.answer = null;
    this.#address = null;
  }

  documentOf(id: string): PageMedia {
    const document = this.#documents.get(id) ?? (this.#hasDocument ? new PageMedia() : this.document);
    this.#hasDocument = true;
    this.#documents.delete(id);
    this.#documents.set(id, document);
    const oldest = [...this.#documents.keys()].find((other) => this.#documents.get(other) !== this.document);
    if (this.#documents.size > MOST_DOCUMENTS) this.#documents.delete(oldest!);
    return document;
  }

  documentThatAskedFor(requestId: string): PageMedia | undefined {
    return [this.document, ...this.#documents.values()].find((document) => document.knows(requestId));
  }

  /** Many sites change their address and all that they show, but not the document. */
  follow(url: string, before: number): void {
    const address = unitIdentity(url);
    if (this.#address !== null && address !== this.#address) {
      this.document.leaveBehind(before);
      this.answer = null;
    }
    this.#address = address;
  }
}
