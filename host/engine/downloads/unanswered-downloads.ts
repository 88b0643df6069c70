import type { ChromiumDownload } from "./chromium-download.node.ts";

const MB = 1024 * 1024;
/** How much may come of all downloads together while their questions stand. What is lost then can't always be had again. */
const MOST_BYTES = 512 * MB;
/** How much of those of which nobody has been asked yet: their tabs aren't shown, or another question comes first. */
const MOST_UNASKED_BYTES = 64 * MB;
/** How much of a file that can be left and fetched later. */
const MOST_RESUMABLE_BYTES = 64 * MB;
/** Where bytes cost money: so much of what the address may not give a second time. */
const MOST_METERED_BYTES = 8 * MB;

type Loading = Pick<ChromiumDownload, "received" | "hasEnded" | "leave">;

interface Unanswered {
  /** A page has made the file itself. */
  readonly isMade: boolean;
  isAsked: boolean;
  /** Whether what has come of it is of use without the rest. */
  isResumable: boolean;
  most: number;
}

/** Ends downloads early of which too much comes before anybody has agreed to them. */
export class UnansweredDownloads {
  readonly #downloads = new Map<Loading, Unanswered>();

  add(download: Loading, isMade: boolean): void {
    this.#downloads.set(download, { isMade, isAsked: false, isResumable: false, most: Number.POSITIVE_INFINITY });
  }

  /** What is known of a file that its address gives again, as far as one can tell. */
  describe(download: Loading, { isResumable, isMetered }: { isResumable: boolean; isMetered: boolean }): void {
    const most = isMetered ? MOST_METERED_BYTES : isResumable ? MOST_RESUMABLE_BYTES : Number.POSITIVE_INFINITY;
    const known = this.#downloads.get(download);
    if (known) Object.assign(known, { isResumable, most });
  }

  /** The question stands. */
  asked(download: Loading): void {
    const known = this.#downloads.get(download);
    if (known) known.isAsked = true;
  }

  /** Somebody has decided on it, or it has been dropped. */
  delete(download: Loading): void {
    this.#downloads.delete(download);
  }

  /** To be called when more has come. */
  check(): void {
    const all = [...this.#downloads];
    for (const [download, { most }] of all) if (download.received > most) this.#end(download);
    // Chromium limits what pages make, and has it on the disk already: one copy may be as large as it is.
    const copy = all.find(([, { isMade }]) => isMade);
    const counted = all.filter((one) => one !== copy);
    this.#endLargest(counted, MOST_BYTES);
    this.#endLargest(
      counted.filter(([, { isAsked }]) => !isAsked),
      MOST_UNASKED_BYTES,
    );
  }

  /** One page's flood doesn't end the small file of another one. */
  #endLargest(downloads: readonly [Loading, Unanswered][], most: number): void {
    let sum = downloads.reduce((bytes, [{ received }]) => bytes + received, 0);
    const loading = downloads.filter(([{ hasEnded }]) => !hasEnded).sort(([a], [b]) => b.received - a.received);
    for (const [download] of loading) {
      if (sum <= most) return;
      sum -= download.received;
      this.#end(download);
    }
  }

  #end(download: Loading): void {
    if (!download.hasEnded) void download.leave(this.#downloads.get(download)?.isResumable);
  }
}
