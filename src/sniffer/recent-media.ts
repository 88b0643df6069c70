import { JsonFileStore, type JsonFileStoreOptions, readJsonFile } from "../data/json-file-store.ts";
import { listOf } from "../formats/json.ts";
import type { Files } from "../platform/files.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { keepNewest } from "../toolkit/keep-newest.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import { readSniffedItem, type SniffedItem } from "./sniffed-item.ts";

export interface RecentMedium {
  readonly item: SniffedItem;
  readonly foundAt: number;
}

const HOUR_MS = 60 * 60 * 1000;
const KEPT_MS = 7 * 24 * HOUR_MS;
const MOST_MEDIA = 300;
const MOST_PICTURES = 100;
/** One page can't push out what others have shown. */
const MOST_OF_A_PAGE = 20;
/** Longer entries aren't stored: pages can make their addresses as long as they like. */
const MAX_LENGTH = 16_000;

/** What was found in the last seven days, the newest first. */
export class RecentMedia extends ChangeNotifier {
  readonly #store: JsonFileStore;
  readonly #now: () => number;
  #media: readonly RecentMedium[];
  /** By the id of the medium, for as long as the app runs. */
  readonly #pictures = new Map<string, PictureSource>();

  private constructor(store: JsonFileStore, now: () => number, media: readonly RecentMedium[]) {
    super();
    this.#store = store;
    this.#now = now;
    this.#media = media;
    this.onDispose(() => store.cancelTimers());
  }

  static async open(path: string, options: JsonFileStoreOptions & { readonly files: Files }): Promise<RecentMedia> {
    const media = listOf(await readJsonFile(options.files, path), readRecentMedium);
    return new RecentMedia(new JsonFileStore(path, options), () => options.clock.now(), media);
  }

  /** The media of the last seven days. The same array until something has changed. */
  get media(): readonly RecentMedium[] {
    const oldest = this.#now() - KEPT_MS;
    if (this.#media.some(({ foundAt }) => foundAt < oldest)) {
      this.#media = this.#media.filter(({ foundAt }) => foundAt >= oldest);
    }
    return this.#media;
  }

  add(items: readonly SniffedItem[]): void {
    const now = this.#now();
    const storable = items.slice(0, MOST_OF_A_PAGE).filter((item) => JSON.stringify(item).length <= MAX_LENGTH);
    const known = new Map(this.media.map((recent) => [recent.item.id, recent]));
    const isNew = (item: SniffedItem) => {
      const recent = known.get(item.id);
      return !recent || recent.foundAt < now - HOUR_MS || factsOf(recent.item) !== factsOf(item);
    };
    const hasNews = storable.some(isNew);
    if (!hasNews && storable.every(({ id, title }) => known.get(id)!.item.title === title)) return;
    const fresh = storable.map((item) => ({ item, foundAt: isNew(item) ? now : known.get(item.id)!.foundAt }));
    for (const { id } of storable) known.delete(id);
    this.#media = [...fresh, ...known.values()].slice(0, MOST_MEDIA);
    // Some pages change their titles all the time: those alone aren't worth a write.
    if (hasNews) this.#store.schedule(() => this.#document());
    this.notify();
  }

  /** What a medium looked like when the person was last shown it. */
  pictureOf(item: SniffedItem): PictureSource | null {
    return this.#pictures.get(item.id) ?? null;
  }

  keepPicture(item: SniffedItem, picture: PictureSource): void {
    this.#pictures.delete(item.id);
    keepNewest(this.#pictures, item.id, picture, MOST_PICTURES);
  }

  /** Gone from the disk as well when this settles. */
  clear(): Promise<void> {
    this.#media = [];
    this.#pictures.clear();
    this.notify();
    return this.#store.flush(() => this.#document());
  }

  #document(): unknown {
    return this.media.map(({ item, foundAt }) => ({ ...item, foundAt }));
  }
}

/** What the list shows of a medium beside its title, as one text to compare. */
function factsOf({ url, seconds, live, qualities }: SniffedItem): string {
  return `${seconds} ${live} ${qualities.length} ${url}`;
}

function readRecentMedium(json: unknown): RecentMedium | null {
  const item = readSniffedItem(json);
  const { foundAt } = (json ?? {}) as Record<string, unknown>;
  return item && typeof foundAt === "number" ? { item, foundAt } : null;
}
