import type { DownloadTaskView } from "./download-task.ts";

/** What the app lends to the downloads. */
export interface DownloadsHost {
  openPage(url: string): unknown;
  /** Plays a finished film or song; without it other apps do. */
  readonly play?: (view: DownloadTaskView) => unknown;
  /** The address under which a picture among the downloads can be shown. */
  pictureAddress(path: string, version: number): string;
}
