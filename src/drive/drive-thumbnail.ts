import { HookSlot } from "../base/hook-slot.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import type { DriveFile } from "./drive-file.ts";

/** Gets the bytes of a thumbnail. They are kept nowhere but in memory: some are private. */
export const thumbnailReader = new HookSlot<(source: DriveThumbnailImage, signal: AbortSignal) => Promise<Blob>>();

/** The picture of a file, by its id: the address is another one after a while. */
export class DriveThumbnailImage implements PictureSource {
  readonly key: string;
  readonly address: string;

  constructor(fileId: string, address: string) {
    this.key = `drive file ${fileId}`;
    this.address = address;
  }

  async read(signal: AbortSignal): Promise<Blob> {
    const read = thumbnailReader.current;
    if (!read) throw new Error("there is no drive");
    return read(this, signal);
  }
}

export function driveThumbnailOf({ id, thumbUrl }: DriveFile): DriveThumbnailImage | null {
  return thumbUrl === null ? null : new DriveThumbnailImage(id, thumbUrl);
}
