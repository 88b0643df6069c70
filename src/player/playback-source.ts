import { recordOf } from "../base/record.ts";
import { decodeUriText, encodeUriComponent, parseUri } from "../formats/uri.ts";
import { lastPathSegment } from "../formats/web-addresses.ts";
import { watchProgressKey } from "./watch-progress.ts";

interface PlaybackSourceFields {
  /** A "file:" address, or one of this machine: the page engine's media gateway gives them. */
  readonly uri: string;
  readonly title: string | null;
  /** Names the medium where its address isn't always the same. */
  readonly stableKey: string | null;
  /** The title that it belongs to. */
  readonly showId: string | null;
  readonly kind: "video" | "audio";
  /** The number of the episode. */
  readonly episode: number | null;
}

/** What a player plays. */
export class PlaybackSource extends recordOf<PlaybackSourceFields>() {
  constructor(fields: Partial<PlaybackSourceFields> & Pick<PlaybackSourceFields, "uri">) {
    super({ title: null, stableKey: null, showId: null, kind: "video", episode: null, ...fields });
  }

  /** Where its progress is kept. */
  get progressKey(): string {
    return this.showId ? watchProgressKey(this.showId, this.episode) : `u:${this.stableKey ?? this.uri}`;
  }

  /** The title, else the name of the file. */
  get displayTitle(): string {
    return this.title ?? lastPathSegment(parseUri(this.uri));
  }

  get isFile(): boolean {
    return parseUri(this.uri)?.scheme === "file";
  }
}

const loopbackHosts: readonly string[] = ["127.0.0.1", "localhost", "::1"];

/** Players open files and what this machine itself serves. All else goes through the media gateway. */
export function isLocalPlaybackSource(uri: string): boolean {
  const { scheme, host } = parseUri(uri) ?? {};
  return scheme === "file" || ((scheme === "http" || scheme === "https") && loopbackHosts.includes(host ?? ""));
}

export function fileUriOf(path: string): string {
  return `file://${path.split("/").map(encodeUriComponent).join("/")}`;
}

/** What the media library opens: for a file its path. */
export function libraryAddressOf(uri: string): string {
  const { scheme, path = "" } = parseUri(uri) ?? {};
  return scheme === "file" ? (decodeUriText(path) ?? path) : uri;
}
