import { ChangeNotifier } from "./change-notifier.ts";
import { debugPrint, errorText, reportError } from "./error-reporter.ts";
import { JobLimit } from "./job-limit.ts";
import { unlessAborted } from "./unless-aborted.ts";

export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

/** Where a picture comes from. It may be an object of any class: pass it on as it is, never a copy of its fields. */
export interface PictureSource {
  /** Names the bytes: pictures with the same key and size are decoded once. */
  readonly key: string;
  /** `signal` is aborted once nobody wants the picture any more. */
  read(signal: AbortSignal): Promise<Blob>;
}

/** A picture at an address of the host. */
export function pictureAt(address: string): PictureSource {
  return {
    key: address,
    async read(signal) {
      const response = await fetch(address, { signal });
      if (!response.ok) throw new Error(`picture: status ${response.status}`);
      return response.blob();
    },
  };
}

/** A picture that is in memory already; `key` must change with the bytes. */
export function pictureOf(key: string, bytes: Uint8Array<ArrayBuffer>): PictureSource {
  return { key, read: async () => new Blob([bytes]) };
}

/** The size to decode at: as small as the box allows, the proportions kept, and never enlarged. */
export function decodedSize(natural: PictureSize, cover: PictureSize): PictureSize {
  const factor = Math.max(cover.width / natural.width, cover.height / natural.height);
  if (!(factor < 1)) return natural;
  return { width: Math.ceil(natural.width * factor), height: Math.ceil(natural.height * factor) };
}

/** Gets the decoded picture, or null when it can't be read or decoded. */
export type PictureListener<P> = (picture: P | null) => void;

interface Entry<P> {
  readonly source: PictureSource;
  readonly cover: PictureSize | undefined;
  readonly holders: Set<PictureListener<P>>;
  readonly abandoned: AbortController;
  state: "waiting" | "reading" | "decoding" | "ready";
  picture: P | null;
  /** Whether it has left the cache: the picture is then closed with its last hold. */
  dropped: boolean;
}

/** How many pictures are read at the same time: enough that a few slow servers don't hold up the others. */
const READERS = 32;
/** A picture is decoded whole before it is made smaller, so only a few are decoded at the same time. */
const DECODERS = 4;

/**
 * Decoded pictures by source and size, the longest unused dropped first.
 *
 * A held picture can be drawn until its hold is given back, even when the cache drops it in the meantime.
 */
export class PictureCache<P extends PictureSize & { close(): void }> extends ChangeNotifier {
  readonly #decode: (bytes: Blob, cover: PictureSize | undefined) => Promise<P>;
  readonly #budget: number;
  readonly #entries = new Map<string, Entry<P>>();
  readonly #evictions = new Map<string, number>();
  readonly #readers = new JobLimit(READERS);
  readonly #decoders = new JobLimit(DECODERS);

  constructor(decode: (bytes: Blob, cover: PictureSize | undefined) => Promise<P>, budgetBytes: number) {
    super();
    this.#decode = decode;
    this.#budget = budgetBytes;
  }

  /** Grows when the source is evicted: whoever shows it holds it anew then. */
  evictionsOf(key: string): number {
    return this.#evictions.get(key) ?? 0;
  }

  /**
   * Calls `listener` once: at once when the picture is there, else when it has been decoded or has failed.
   * `cover` is the box that the picture has to cover, in device pixels. Without one it covers the screen.
   */
  hold(source: PictureSource, cover: PictureSize | undefined, listener: PictureListener<P>): () => void {
    const id = `${cover ? `${cover.width}x${cover.height}` : "screen"} ${source.key}`;
    const known = this.#entries.get(id);
    const entry: Entry<P> = known ?? {
      source,
      cover,
      holders: new Set(),
      abandoned: new AbortController(),
      state: "waiting",
      picture: null,
      dropped: false,
    };
    // The map keeps the order of the last use.
    this.#entries.delete(id);
    this.#entries.set(id, entry);
    // A hold of its own for each call: the same function may hold twice.
    const holder: PictureListener<P> = (picture) => listener(picture);
    entry.holders.add(holder);
    if (!known) void this.#load(id, entry);
    else if (entry.state === "ready") holder(entry.picture);
    return () => {
      if (!entry.holders.delete(holder) || entry.holders.size > 0) return;
      if (entry.state === "waiting" || entry.state === "reading") {
        if (!entry.dropped) this.#drop(id, entry);
        entry.abandoned.abort();
      } else if (entry.dropped) entry.picture?.close();
      else this.#trim();
    };
  }

  /** Forgets all sizes of a picture whose bytes have changed; those who show it load it again. */
  evict(key: string): void {
    for (const [id, entry] of Array.from(this.#entries)) {
      // A picture that waits for its turn will read the new bytes anyway.
      if (entry.source.key === key && entry.state !== "waiting") this.#drop(id, entry);
    }
    this.#evictions.set(key, this.evictionsOf(key) + 1);
    this.notify();
  }

  async #load(id: string, entry: Entry<P>): Promise<void> {
    const { signal } = entry.abandoned;
    try {
      const bytes = await this.#readers.run(() => {
        entry.state = "reading";
        // A source that ignores the signal must not go on taking a reader's place.
        return unlessAborted(entry.source.read(signal), signal);
      }, signal);
      entry.picture = await this.#decoders.run(() => {
        entry.state = "decoding";
        return this.#decode(bytes, entry.cover);
      }, signal);
    } catch (error) {
      if (signal.aborted) return;
      debugPrint(`picture can't be shown: ${errorText(error)}`);
      // A failure isn't kept: the next hold tries again.
      if (!entry.dropped) this.#drop(id, entry);
    }
    entry.state = "ready";
    for (const holder of Array.from(entry.holders)) {
      try {
        holder(entry.picture);
      } catch (error) {
        reportError(error, "picture listener");
      }
    }
    if (entry.dropped && entry.holders.size === 0) entry.picture?.close();
    this.#trim();
  }

  #trim(): void {
    let bytes = 0;
    for (const [id, entry] of [...this.#entries].reverse()) {
      if (!entry.picture) continue;
      bytes += entry.picture.width * entry.picture.height * 4;
      if (bytes > this.#budget && entry.holders.size === 0) this.#drop(id, entry);
    }
  }

  #drop(id: string, entry: Entry<P>): void {
    this.#entries.delete(id);
    entry.dropped = true;
    if (entry.holders.size === 0) entry.picture?.close();
  }
}
