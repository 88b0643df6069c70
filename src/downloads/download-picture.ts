import { fileKindOf } from "../formats/file-kind.ts";
import { type PictureSource, pictureAt } from "../toolkit/picture-cache.ts";
import type { DownloadTaskView } from "./download-task.ts";
import type { DownloadsHost } from "./downloads-host.ts";
import { titleOf } from "./downloads-view-model.ts";

/** A picture is decoded whole before it is made small: with larger ones a list would take a lot of memory. */
const LARGEST_BYTES = 20 * 1024 * 1024;

/** What a finished picture looks like; null for everything else. Drawings show the icon of their kind. */
export function pictureOf(view: DownloadTaskView, host: Pick<DownloadsHost, "pictureAddress">): PictureSource | null {
  const { state, received, finishedAt, filePath } = view;
  if (state !== "completed" || received > LARGEST_BYTES || fileKindOf(titleOf(view)) !== "image") return null;
  const file = pictureAt(host.pictureAddress(filePath, finishedAt ?? 0));
  return {
    key: file.key,
    async read(signal) {
      const bytes = await file.read(signal);
      // Pictures inside a drawing are decoded whole, whatever their size.
      if (bytes.type.startsWith("image/svg")) throw new Error("a drawing from the web");
      return bytes;
    },
  };
}
