import { type PagePicture, SESSION_THUMBS_DIRECTORY, type SessionThumbCalls } from "../data/session-thumbs.ts";
import type { Messenger } from "../platform/messenger.ts";
import type { Platform } from "../platform/platform.ts";
import { remoteService } from "../platform/remote-service.ts";
import type { Clock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";

/** The picture of a tab's page. */
export interface Thumbnail {
  /** The address for an image element. */
  readonly address: string;
  /** Its file; null for a picture that must not reach the disk. */
  readonly name: string | null;
}

/** Keeps the pictures of the tabs: those of incognito tabs in memory, the others in files of the host. */
export class TabThumbnails {
  readonly #platform: Pick<Platform, "files" | "directories" | "pictureAddress">;
  readonly #session: SessionThumbCalls;
  /** The names of this run's pictures begin with it: an address that was used before could show an old picture. */
  readonly #run: string;
  #held = "";
  #count = 0;

  /** `database` is the connection to the database worker. */
  constructor(platform: Pick<Platform, "files" | "directories" | "pictureAddress">, database: Messenger, clock: Clock) {
    this.#platform = platform;
    this.#run = String(clock.now());
    this.#session = remoteService<SessionThumbCalls>(database, "sessionThumbs");
  }

  async keep(picture: Uint8Array, incognito: boolean): Promise<Thumbnail> {
    if (incognito) return { address: URL.createObjectURL(new Blob([new Uint8Array(picture)])), name: null };
    const name = `${this.#run}-${++this.#count}`;
    await this.#platform.files.writeAtomic(this.#pathOf(name), picture);
    return this.#stored(name);
  }

  /** Forgets a picture that nothing shows any more. */
  release({ address, name }: Thumbnail): void {
    if (name === null) URL.revokeObjectURL(address);
    else logFailure(this.#platform.files.remove(this.#pathOf(name)), "thumbnail not removed: ");
  }

  /**
   * Names the pictures that the next run gets, each with the address of the page that it shows. They are stored a little
   * later, or when the app ends before that.
   */
  async holdSessionThumbs(pages: readonly (readonly [thumbnail: Thumbnail | null, url: string])[]): Promise<void> {
    const pictures = pages.map(([thumbnail, url]): PagePicture => [thumbnail?.name ?? null, url]);
    const held = JSON.stringify(pictures);
    if (held === this.#held) return;
    this.#held = held;
    await this.#session.hold(pictures);
  }

  /** Stores them now. */
  saveSessionThumbs(): Promise<void> {
    return this.#session.save();
  }

  /** The stored pictures of these pages; null where there is none. */
  async loadSessionThumbs(urls: readonly string[]): Promise<(Thumbnail | null)[]> {
    const names = await this.#session.load(this.#run, [...urls]);
    return names.map((name) => (name === null ? null : this.#stored(name)));
  }

  #stored(name: string): Thumbnail {
    return { address: this.#platform.pictureAddress(this.#pathOf(name)), name };
  }

  #pathOf(name: string): string {
    return `${this.#platform.directories.temporary}/${SESSION_THUMBS_DIRECTORY}/${name}`;
  }
}
