import { hash } from "node:crypto";
import type { ByteRange } from "./hls-playlist.ts";

/** One thing to load and to keep in a file of its own: a segment, or what a decoder needs before some of them. */
export interface HlsUnit {
  /** Servers give new addresses when the old ones have expired; all else stays. */
  url: string;
  /** The same whatever address the unit has right now, see `unitIdentity`. */
  readonly fingerprint: string;
  readonly byteRange: ByteRange | null;
  readonly keyUrl: string | null;
  /** There whenever a key is. */
  readonly iv: Uint8Array | null;
  readonly isInit: boolean;
  /** In seconds. */
  readonly duration: number;
  readonly discontinuity: boolean;
  done: boolean;
  /** Of its file, once it is done. */
  size: number;
}

export interface HlsPlan {
  readonly units: readonly HlsUnit[];
  /** The units by their numbers, as they follow each other in the film. Those that open a part can come again. */
  readonly order: readonly number[];
}

/** As text: a job knows by it whether its earlier progress belongs to the same film. */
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
