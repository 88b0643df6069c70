import type { DownloadPromptServices } from "../downloads/mobile-data.ts";
import type { Platform } from "../platform/platform.ts";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import { UploadCache } from "./uploads/upload-cache.ts";
import { UploadTransport } from "./uploads/upload-transport.ts";
import { PrivateDocuments } from "./vault/private-documents.ts";

/** What the drive needs of the device. */
export class ShellServices {
  readonly transport: UploadTransport;
  readonly uploadCache: UploadCache;
  readonly privateDocuments: PrivateDocuments;
  /** The keys of pictures that were read while the private space was open. */
  readonly privatePictures = new Set<string>();
  /** Opens files. Null while there is none. */
  page: BrowserPageLink | null = null;
  /** Null as long as that. */
  settings: DownloadPromptServices["settings"] | null = null;

  constructor({ files, workers, directories }: Pick<Platform, "files" | "workers" | "directories">) {
    this.transport = new UploadTransport(workers);
    this.uploadCache = new UploadCache(files, directories.support);
    this.privateDocuments = new PrivateDocuments(files, directories.support);
  }
}
