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
  /** Whether it may be stopped now and go on later: the missing part is then loaded from its address. */
  readonly canWait: boolean;
  /** Whose cookies it was begun with, as `EngineStorages` names them. */
  readonly storage: string;
  /** The address of the page that has begun it; null when the person has. */
  readonly page: string | null;
}

export interface BegunProgress {
  readonly received: number;
  /** Null while it is unknown. */
  readonly total: number | null;
  /** How the download has ended: with the whole file or with a part of it. Null while it goes on. */
  readonly end: "whole" | "part" | null;
  /** The server's "etag" or "last-modified", which tells whether it still has the same file. */
  readonly validator: string | null;
}

/**
 * The downloads that the engine loads until the app's own ones take the file over.
 *
 * The engine keeps each file until it is taken or dropped, even when the engine itself ends in the meantime. Only the
 * downloads of incognito tabs end with the run of the app.
 */
export interface BegunDownloads {
  /** Keeps an announced download; null when the engine knows of none. */
  keep(request: DownloadRequest): Promise<BegunDownload | null>;
  /** All downloads that wait to be taken, including those that the engine has begun on its own. */
  list(): Promise<BegunDownload[]>;
  /** How far a download is: answers after a moment, or as soon as it has ended. Null when there is no such download. */
  follow(id: string): Promise<BegunProgress | null>;
  /** Ends a download early, and keeps the part that has come. */
  stop(id: string): Promise<void>;
  /**
   * Moves the loaded file, or the part that has come, to a path of the app, and forgets the download. False when there
   * is none.
   */
  take(id: string, file: string): Promise<boolean>;
  drop(id: string): Promise<void>;
}

export const BEGUN_DOWNLOADS = "begunDownloads";

export function openBegunDownloads(messenger: Messenger): BegunDownloads {
  return remoteService<BegunDownloads>(messenger, BEGUN_DOWNLOADS);
}
