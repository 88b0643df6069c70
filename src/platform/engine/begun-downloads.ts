import type { HttpHeaders } from "../http.ts";
import type { Messenger } from "../messenger.ts";
import { remoteService } from "../remote-service.ts";
import type { DownloadRequest } from "./engine-messages.ts";

/** A file that the engine has begun to load, since a second request might give something else or nothing. */
export interface BegunDownload {
  readonly id: string;
  readonly url: string;
  readonly fileName: string;
  readonly contentType: string;
  readonly headers: HttpHeaders;
  readonly wifiOnly: boolean;
  /** Whether it may be stopped now and go on later: what is missing then comes from its address. */
  readonly canWait: boolean;
  /** Whose cookies it was begun with, as `EngineStorages` names them. */
  readonly storage: string;
}

export interface BegunProgress {
  readonly received: number;
  /** Null while nobody knows. */
  readonly total: number | null;
  /** Whether it has ended, with the whole file or with what had come of it. */
  readonly end: "whole" | "part" | null;
  /** The server's "etag" or "last-modified", which tells whether it still has the same file. */
  readonly validator: string | null;
}

/**
 * The downloads that the engine loads until the app's own ones take the file over.
 *
 * The engine keeps what it has, over its own end too, until it has been taken or dropped; only what incognito tabs have
 * begun goes with the run of the app.
 */
export interface BegunDownloads {
  /** Keeps an announced download; null when the engine knows of none. */
  keep(request: DownloadRequest): Promise<BegunDownload | null>;
  /** Everything that waits to be taken, with what the engine had begun on its own. */
  list(): Promise<BegunDownload[]>;
  /** Answers a moment later, or at once when it has ended; null when there is no such download. */
  follow(id: string): Promise<BegunProgress | null>;
  /** Ends it early, and keeps what has come. */
  stop(id: string): Promise<void>;
  /** Moves what has come to a file of the app, and forgets the download. False when there is nothing. */
  take(id: string, file: string): Promise<boolean>;
  drop(id: string): Promise<void>;
}

export const BEGUN_DOWNLOADS = "begunDownloads";

export function openBegunDownloads(messenger: Messenger): BegunDownloads {
  return remoteService<BegunDownloads>(messenger, BEGUN_DOWNLOADS);
}
