import { JsonFileStore, type JsonFileStoreOptions, readJsonFile } from "../data/json-file-store.ts";
import type { Files } from "../platform/files.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { readSniffedItem, type SniffedItem } from "./sniffed-item.ts";

export interface RecentMedium {
  readonly item: SniffedItem;
  readonly foundAt: number;
}

const KEPT_MS = 7 * 24 * 60 * 60 * 1000;
const MOST_MEDIA = 300;
/** One page can't push out what others have shown. */
const MOST_OF_A_PAGE = 20;
/** Addresses are as long as pages like. */
const MAX_LENGTH = 16_000;

/** What was found in the last seven days, the newest first. */
export class RecentMedia extends ChangeNotifier {
  readonly #store: JsonFileStore;
  readonly #now: () => number;
  #media: readonly RecentMedium[];

  private constructor(store: JsonFileStore, now: () => number, media: readonly RecentMedium[]) {
    super();
    this.#store = store;
    this.#now = now;
    this.#media = media;
    this.onDispose(() => store.cancelTimers());
  }

  static async open(path: string, options: JsonFileStoreOptions & { readonly files: Files }): Promise<RecentMedia> {
    const json = await readJsonFile(options.files, path);
    const media = (Array.isArray(json) ? json : []).flatMap((entry: unknown) => readRecentMedium(entry) ?? []);
    return new RecentMedia(new JsonFileStore(path, options), () => options.clock.now(), media);
  }

  /** Without what has become too old by now. The same array until something has changed. */
  get media(): readonly RecentMedium[] {
    const oldest = this.#now() - KEPT_MS;
    if (this.#media.some(({ foundAt }) => foundAt < oldest)) {
      this.#media = this.#media.filter(({ foundAt }) => foundAt >= oldest);
    }
    return this.#media;
  }

  add(items: readonly SniffedItem[]): void {
    const isKnown = (item: SniffedItem) => this.#media.some((recent) => isSame(recent.item, item));
    const storable = items.slice(0, MOST_OF_A_PAGE).filter((item) => JSON.stringify(item).length <= MAX_LENGTH);
    if (storable.every(isKnown)) return;
    const foundAt = this.#now();
    const fresh = storable.map((item) => ({ item, foundAt }));
    const others = this.media.filter(({ item }) => !storable.some(({ id }) => id === item.id));
    this.#set([...fresh, ...others].slice(0, MOST_MEDIA));
  }

  /** Gone from the disk as well when this settles. */
  clear(): Promise<void> {
    this.#set([]);
    return this.#store.flush();
  }

  #set(media: readonly RecentMedium[]): void {
    this.#media = media;
    this.#store.schedule(() => this.#document());
    this.notify();
  }

  #document(): unknown {
    return this.media.map(({ item, foundAt }) => ({ ...item, foundAt }));
  }
}

/** Whether nothing of it is new that a list would show. */
function isSame(one: SniffedItem, other: SniffedItem): boolean {
  const shown = ({ id, url, title, seconds, live, qualities }: SniffedItem) => [
    id,
    url,
    title,
    seconds,
    live,
    qualities.length,
  ];
  return String(shown(one)) === String(shown(other));
}

function readRecentMedium(json: unknown): RecentMedium | null {
  const item = readSniffedItem(json);
  const { foundAt } = (json ?? {}) as Record<string, unknown>;
  return item && typeof foundAt === "number" ? { item, foundAt } : null;
}
