import type { Platform } from "../platform/platform.ts";
import { UploadCache } from "./upload-cache.ts";
import { UploadTransport } from "./upload-transport.ts";

/** What the drive needs of the device. */
export class ShellServices {
  readonly transport: UploadTransport;
  readonly uploadCache: UploadCache;

  constructor({ files, workers, directories }: Pick<Platform, "files" | "workers" | "directories">) {
    this.transport = new UploadTransport(workers);
    this.uploadCache = new UploadCache(files, directories.temporary);
  }
}
