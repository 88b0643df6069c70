import type { Platform } from "../platform/platform.ts";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import { PrivateDocuments } from "./private-documents.ts";
import { UploadCache } from "./upload-cache.ts";
import { UploadTransport } from "./upload-transport.ts";

/** What the drive needs of the device. */
export class ShellServices {
  readonly transport: UploadTransport;
  readonly uploadCache: UploadCache;
  readonly privateDocuments: PrivateDocuments;
  /** The keys of pictures that were read while the private space was open. */
  readonly privatePictures = new Set<string>();
  /** Opens files. Null while there is none. */
  page: BrowserPageLink | null = null;

  constructor({ files, workers, directories }: Pick<Platform, "files" | "workers" | "directories">) {
    this.transport = new UploadTransport(workers);
    this.uploadCache = new UploadCache(files, directories.support);
    this.privateDocuments = new PrivateDocuments(files, directories.support);
  }
}
