import { isLocalNetworkHost } from "../formats/local-hosts.ts";
import { parseUri } from "../formats/uri.ts";
import { parseOrigin } from "../formats/web-addresses.ts";
import type { Platform } from "../platform/platform.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { Clock } from "../toolkit/clock.ts";
import { MAX_ICON_BYTES, type NetWorker } from "./net-worker.ts";

const FRESH_MS = 30 * 24 * 60 * 60 * 1000;

export interface FaviconStoreOptions {
  readonly platform: Pick<Platform, "files" | "pictureAddress">;
  readonly netWorker: Pick<NetWorker, "fetchPublicBytesOrNull">;
  readonly clock: Clock;
  /** Whether the bytes are a picture that the app can show. */
  readonly isDecodableImage: (bytes: Uint8Array) => Promise<boolean>;
}

/**
 * Keeps one icon for each web host in a file, as its server sent it. Tells its listeners of new icons.
 *
 * What the folder holds is read once, so that a list can ask for its icons while it is drawn.
 */
export class FaviconStore extends ChangeNotifier {
  readonly #directory: string;
  readonly #options: FaviconStoreOptions;
  /** When each icon was stored, by its key. Another map once all icons were forgotten. */
  #icons: Map<string, number>;
  readonly #attempted = new Set<string>();

  /** See `initFaviconStore`. */
  constructor(directory: string, icons: Map<string, number>, options: FaviconStoreOptions) {
    super();
    this.#directory = directory;
    this.#icons = icons;
    this.#options = options;
  }

  /** The picture's address; null without an icon. It changes when a new icon has replaced the old one. */
  iconAddressFor(url: string): string | null {
    const key = faviconKeyForUrl(url);
    const modified = key === null ? undefined : this.#icons.get(key);
    return modified === undefined ? null : this.#options.platform.pictureAddress(this.#fileForKey(key!), modified);
  }

  /**
   * Gets the icon of a site that has none yet, or only an old one: from `iconUrl` if the page names one, else
   * from the usual place. Each host is tried once in each run of the app.
   */
  async fetchIcon(pageUrl: string, iconUrl: string | null = null): Promise<void> {
    const key = faviconKeyForUrl(pageUrl);
    if (key === null || this.#attempted.has(key)) return;
    this.#attempted.add(key);
    const { netWorker, isDecodableImage } = this.#options;
    if (this.#isFresh(key)) return;
    const icons = this.#icons;
    const { scheme, authority } = parseUri(pageUrl)!;
    for (const candidate of [iconUrl, `${scheme}://${authority}/favicon.ico`]) {
      const origin = candidate && parseOrigin(candidate);
      if (!origin || isLocalNetworkHost(origin.host)) continue;
      const bytes = await netWorker.fetchPublicBytesOrNull(candidate);
      if (!bytes || bytes.length > MAX_ICON_BYTES || !(await isDecodableImage(bytes))) continue;
      return this.#store(icons, key, bytes);
    }
  }

  /** Keeps the icon that a page has shown itself, unless its site has one already. */
  async keepIcon(pageUrl: string, icon: Uint8Array): Promise<void> {
    const key = faviconKeyForUrl(pageUrl);
    const icons = this.#icons;
    if (key === null || this.#isFresh(key) || !(await this.#options.isDecodableImage(icon))) return;
    await this.#store(icons, key, icon);
  }

  /** Forgets all icons, which tell where a person has been. */
  async clear(): Promise<void> {
    // One call for the whole folder: a page that is being closed couldn't send a call for each icon.
    const removed = this.#options.platform.files.remove(this.#directory);
    this.#icons = new Map();
    this.#attempted.clear();
    this.notify();
    await removed;
  }

  #isFresh(key: string): boolean {
    return this.#options.clock.now() - (this.#icons.get(key) ?? Number.NEGATIVE_INFINITY) < FRESH_MS;
  }

  /** `icons` is the map from when the page was visited. When there is another by now, the visit was forgotten since. */
  async #store(icons: Map<string, number>, key: string, bytes: Uint8Array): Promise<void> {
    if (icons !== this.#icons) return;
    const { clock, platform } = this.#options;
    try {
      await platform.files.writeAtomic(this.#fileForKey(key), bytes);
    } catch (error) {
      // A full disk is no reason to bother anybody about an icon.
      if (error instanceof PlatformCallError) return;
      throw error;
    }
    icons.set(key, clock.now());
    this.notify();
  }

  #fileForKey(key: string): string {
    return `${this.#directory}/${key}`;
  }
}

/** Opens the store on its directory, which may not exist yet. */
export async function initFaviconStore(directory: string, options: FaviconStoreOptions): Promise<FaviconStore> {
  const entries = await options.platform.files.list(directory).catch(() => []);
  const files = entries.filter((entry) => entry.kind === "file");
  // A sudden end of the app can leave a half-written icon, which has the ending ".tmp".
  const isWhole = ({ name }: { name: string }) => !name.endsWith(".tmp");
  for (const file of files) if (!isWhole(file)) await options.platform.files.remove(`${directory}/${file.name}`);
  const icons = new Map(files.filter(isWhole).map(({ name, modified }) => [name, modified]));
  return new FaviconStore(directory, icons, options);
}

/** The name of a site's icon file: the same for all ports of a host. Null for what is no web address. */
export function faviconKeyForUrl(url: string): string | null {
  const key = parseOrigin(url)?.host.replace(/[^a-z0-9.-]/g, "_") ?? null;
  // As file names these two mean a directory.
  return key === "." || key === ".." ? null : key;
}
