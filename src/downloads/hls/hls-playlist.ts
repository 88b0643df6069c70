/** A playlist that offers the same film in several qualities. */
export interface MasterPlaylist {
  readonly variants: readonly Variant[];
  readonly renditions: readonly Rendition[];
}

/** One quality of a film: the address of its own playlist, and what is said of it. */
export class Variant {
  readonly uri: string;
  readonly bandwidth: number | null;
  readonly width: number | null;
  readonly height: number | null;
  readonly codecs: string | null;
  readonly audioGroup: string | null;

  constructor(fields: Pick<Variant, "uri"> & Partial<Variant>) {
    this.uri = fields.uri;
    this.bandwidth = fields.bandwidth ?? null;
    this.width = fields.width ?? null;
    this.height = fields.height ?? null;
    this.codecs = fields.codecs ?? null;
    this.audioGroup = fields.audioGroup ?? null;
  }

  toString(): string {
    return `Variant(${this.uri}, ${this.width}x${this.height}, bw=${this.bandwidth})`;
  }
}

/** A sound track, a camera or subtitles that variants refer to by their group. */
export interface Rendition {
  readonly type: string;
  readonly groupId: string;
  /** Null when it is part of the variants themselves. */
  readonly uri: string | null;
}

/** The segments of a film, in their order. */
export interface MediaPlaylist {
  readonly segments: readonly MediaSegment[];
  /** In seconds. */
  readonly totalDuration: number;
  readonly endList: boolean;
  /** More segments will follow. */
  readonly live: boolean;
  readonly protectedKeySeen: boolean;
}

export interface MediaSegment {
  readonly uri: string;
  /** In seconds; 0 when nobody says. */
  readonly duration: number;
  /** 64 bits: some servers count milliseconds or more. */
  readonly mediaSequence: bigint;
  readonly key: SegmentKey | null;
  readonly initSection: InitSection | null;
  readonly byteRange: ByteRange | null;
  /** The segment doesn't continue the one before it. */
  readonly discontinuity: boolean;
}

export interface SegmentKey {
  /** In upper case. */
  readonly method: string;
  /** As written when it is no web address. */
  readonly uri: string | null;
  readonly iv: Uint8Array | null;
  readonly keyFormat: string | null;
}

/** What a decoder needs before the first of some segments. */
export interface InitSection {
  readonly uri: string;
  readonly byteRange: ByteRange | null;
}

export class ByteRange {
  readonly offset: number;
  readonly length: number;

  constructor(offset: number, length: number) {
    this.offset = offset;
    this.length = length;
  }

  toString(): string {
    return `ByteRange(${this.offset}+${this.length})`;
  }
}

export function isMasterPlaylist(playlist: MasterPlaylist | MediaPlaylist): playlist is MasterPlaylist {
  return "variants" in playlist;
}

/** Whether only a licensed player gets the key. */
export function isProtectedKey({ method, keyFormat }: Pick<SegmentKey, "method" | "keyFormat">): boolean {
  if (method.toUpperCase() === "NONE") return false;
  return method.toUpperCase() !== "AES-128" || (keyFormat !== null && keyFormat.toLowerCase() !== "identity");
}

export function allSegmentsClear({ segments }: MediaPlaylist): boolean {
  return segments.length > 0 && segments.every(({ key }) => key === null || !isProtectedKey(key));
}

/** The best first: by height, then by sound that every player has, then by bandwidth. */
export function rankVariants(variants: readonly Variant[]): Variant[] {
  const hasDolby = ({ codecs }: Variant) => Number(/\b(ac-3|ec-3)\b/i.test(codecs ?? ""));
  return variants.toSorted(
    (a, b) => (b.height ?? 0) - (a.height ?? 0) || hasDolby(a) - hasDolby(b) || (b.bandwidth ?? 0) - (a.bandwidth ?? 0),
  );
}
