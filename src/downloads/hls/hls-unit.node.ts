import { hash } from "node:crypto";
import type { ByteRange } from "./hls-playlist.ts";

/** One thing to load and to keep in a file of its own: a segment, or an init section, see `InitSection`. */
export interface HlsUnit {
  /** Changes when the old address has expired; all else stays. */
  url: string;
  /** The same whatever address the unit has right now, see `unitIdentity`. */
  readonly fingerprint: string;
  readonly byteRange: ByteRange | null;
  readonly keyUrl: string | null;
  /** The start value of the decryption; there whenever `keyUrl` is. */
  readonly iv: Uint8Array | null;
  readonly isInit: boolean;
  /** In seconds. */
  readonly duration: number;
  readonly discontinuity: boolean;
  done: boolean;
  /** How many bytes its file has, once it is done. */
  size: number;
}

export interface HlsPlan {
  readonly units: readonly HlsUnit[];
  /** The units by their numbers, as they follow each other in the film. Init sections can come more than once. */
  readonly order: readonly number[];
}

/** What tells a unit from others, as text: by it a job knows whether its earlier progress belongs to the same film. */
export function unitFingerprint(
  identity: string,
  byteRange: ByteRange | null,
  keyIdentity: string | null,
  iv: Uint8Array | null,
  isInit: boolean,
): string {
  return JSON.stringify([
    digestUrlQuery(identity),
    byteRange?.offset ?? null,
    byteRange?.length ?? null,
    keyIdentity === null ? null : digestUrlQuery(keyIdentity),
    iv?.toHex() ?? null,
    isInit,
  ]);
}

/** Parameters may hold secrets, which don't belong on the disk. */
export function digestUrlQuery(text: string): string {
  const at = text.indexOf("?");
  return at < 0 ? text : `${text.slice(0, at)}?#${hash("sha256", text.slice(at + 1)).slice(0, 32)}`;
}
