import { ChangeNotifier } from "./change-notifier.ts";
import { reportError } from "./error-reporter.ts";

export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

/** Where a picture comes from, and how large it is wanted. */
export interface PictureSource {
  /** Names the bytes: pictures with the same key and size are decoded once. */
  readonly key: string;
  read(): Promise<Blob>;
  /** The box that the picture has to cover, in device pixels. Without one it covers the screen. */
  readonly cover?: PictureSize | undefined;
}

/** A picture at an address of the host. */
export function pictureAt(address: string): PictureSource {
  return {
    key: address,
    async read() {
      const response = await fetch(address);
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

/** Hears the decoded picture, or null when there is none to be had. */
export type PictureListener<P> = (picture: P | null) => void;

interface Entry<P> {
  readonly source: PictureSource;
  readonly holders: Set<PictureListener<P>>;
  state: "waiting" | "decoding" | "ready";
  picture: P | null;
  /** No longer in the cache: the last holder closes it. */
  dropped: boolean;
}

/** A picture is decoded whole before it is made smaller, so only few may be at it together. */
const DECODERS = 4;

/**
 * Decoded pictures by source and size, the longest unused dropped first.
 *
 * Whoever holds a picture may draw it until the hold is given back, whatever becomes of the cache.
 */
export class PictureCache<P extends PictureSize & { close(): void }> extends ChangeNotifier {
  readonly #decode: (source: PictureSource) => Promise<P>;
  readonly #budget: number;
  readonly #entries = new Map<string, Entry<P>>();
  readonly #evictions = new Map<string, number>();
  #decoding = 0;

  constructor(decode: (source: PictureSource) => Promise<P>, budgetBytes: number) {
    super();
    this.#decode = decode;
    this.#budget = budgetBytes;
  }

  /** Grows when the source is evicted: whoever shows it holds it anew then. */
  evictionsOf(key: string): number {
    return this.#evictions.get(key) ?? 0;
  }

  /** Calls `listener` once: at once when the picture is there, else when it has been decoded or has failed. */
  hold(source: PictureSource, listener: PictureListener<P>): () => void {
    const id = idOf(source);
    const entry: Entry<P> = this.#entries.get(id) ?? {
      source,
      holders: new Set(),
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
    if (entry.state === "ready") holder(entry.picture);
    else this.#startDecoding();
    return () => {
      if (!entry.holders.delete(holder) || entry.holders.size > 0) return;
      if (entry.dropped) entry.picture?.close();
      else if (entry.state === "waiting") this.#entries.delete(id);
      else this.#trim();
    };
  }

  /** Forgets all sizes of a picture whose bytes have changed; those who show it load it again. */
  evict(key: string): void {
    for (const [id, entry] of [...this.#entries]) {
      // One that hasn't begun yet will read the new bytes anyway.
      if (entry.source.key === key && entry.state !== "waiting") this.#drop(id, entry);
    }
    this.#evictions.set(key, this.evictionsOf(key) + 1);
    this.notify();
  }

  #startDecoding(): void {
    for (const [id, entry] of this.#entries) {
      if (this.#decoding >= DECODERS) return;
      if (entry.state === "waiting") void this.#decodeEntry(id, entry);
    }
  }

  async #decodeEntry(id: string, entry: Entry<P>): Promise<void> {
    entry.state = "decoding";
    this.#decoding++;
    // A failure isn't kept: the next one who wants the picture tries again.
    entry.picture = await this.#decode(entry.source).catch(() => null);
    this.#decoding--;
    entry.state = "ready";
    if (!entry.picture && !entry.dropped) this.#drop(id, entry);
    for (const holder of [...entry.holders]) {
      try {
        holder(entry.picture);
      } catch (error) {
        reportError(error, "picture listener");
      }
    }
    if (entry.dropped && entry.holders.size === 0) entry.picture?.close();
    this.#trim();
    this.#startDecoding();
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

function idOf({ key, cover }: PictureSource): string {
  return `${cover ? `${cover.width}x${cover.height}` : "screen"} ${key}`;
}
