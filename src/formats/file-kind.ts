/**
 * Sorts file names into broad kinds by looking up the lower-cased ending in a map built once from
 * these space-separated lists; whatever isn't found there is "other".
 */
const endings = {
  image: "jpg jpeg png gif webp avif svg bmp ico tif tiff heic heif",
  video: "mp4 m4v mkv webm mov avi wmv flv mpg mpeg ts 3gp m3u8 mpd",
  audio: "mp3 m4a aac flac wav ogg oga opus wma mid midi",
  document:
    "pdf epub mobi djvu txt md csv rtf html htm doc docx xls xlsx ppt pptx odt ods odp pages numbers key srt vtt",
  archive: "zip rar 7z tar gz tgz bz2 xz zst iso",
} as const;

export type FileKind = keyof typeof endings | "other";

const kinds = new Map(
  Object.entries(endings).flatMap(([kind, list]) => list.split(" ").map((ending) => [ending, kind as FileKind])),
);

/** What a file is to a person, by the ending of its name. */
export function fileKindOf(name: string): FileKind {
  // Just the last ending counts: "a.tar.gz" is looked up as "gz".
  return kinds.get(/\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? "") ?? "other";
}
