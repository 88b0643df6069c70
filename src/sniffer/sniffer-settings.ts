import { JsonFileStore, type JsonFileStoreOptions, readJsonFile } from "../data/json-file-store.ts";
import { siteNameOf } from "../formats/web-addresses.ts";
import type { Files } from "../platform/files.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";

/** With more, the site that was switched off first is forgotten. */
const MOST_SITES = 1000;

/** On which sites found media are told of, and which quality a person likes. */
export class SnifferSettings extends ChangeNotifier {
  readonly #store: JsonFileStore;
  #offSites: ReadonlySet<string>;
  #lines: number | null;
  /** What was switched in incognito tabs: it goes with them. */
  readonly #incognito = new Map<string, boolean>();

  private constructor(store: JsonFileStore, json: unknown) {
    super();
    const { off_sites: sites, quality } = (json ?? {}) as Record<string, unknown>;
    this.#store = store;
    this.#offSites = new Set(Array.isArray(sites) ? sites.filter((site) => typeof site === "string") : []);
    this.#lines = typeof quality === "number" ? quality : null;
    this.onDispose(() => store.cancelTimers());
  }

  static async open(path: string, options: JsonFileStoreOptions & { readonly files: Files }): Promise<SnifferSettings> {
    return new SnifferSettings(new JsonFileStore(path, options), await readJsonFile(options.files, path));
  }

  isOnAt(url: string, incognito: boolean): boolean {
    const site = siteNameOf(url);
    return (incognito ? this.#incognito.get(site) : undefined) ?? !this.#offSites.has(site);
  }

  switchAt(url: string, isOn: boolean, incognito: boolean): void {
    const site = siteNameOf(url);
    if (incognito) this.#incognito.set(site, isOn);
    else {
      const others = [...this.#offSites].filter((other) => other !== site);
      this.#offSites = new Set([...others, ...(isOn ? [] : [site])].slice(-MOST_SITES));
      void this.#save();
    }
    this.notify();
  }

  /** The quality that was chosen last: 1080, or 0 for the sound alone. */
  get lines(): number | null {
    return this.#lines;
  }

  set lines(lines: number | null) {
    if (lines === this.#lines) return;
    this.#lines = lines;
    void this.#save();
  }

  forgetIncognito(): void {
    this.#incognito.clear();
    this.notify();
  }

  #save(): Promise<void> {
    return this.#store.flush(() => ({ off_sites: [...this.#offSites], quality: this.#lines }));
  }
}
