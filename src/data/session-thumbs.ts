import { decodeBase64, encodeBase64 } from "../formats/base64.ts";

const MAX_THUMBNAIL_BYTES = 524_288;

/** A page's picture, if there is one, and the address that it shows. */
export type PageThumbnail = readonly [picture: Uint8Array | null, url: string];

/** The value of the setting "session_thumbs": one element for each tab of "session". */
export function encodeSessionThumbs(thumbnails: readonly PageThumbnail[]): string {
  return JSON.stringify(
    thumbnails.map(([picture, url]) => {
      if (picture === null || picture.length === 0 || picture.length > MAX_THUMBNAIL_BYTES) return null;
      return { u: url, d: encodeBase64(picture) };
    }),
  );
}

/**
 * The pictures of these pages, in their order; null where none was stored. They are written less often than the tabs, so
 * after a sudden end a page's picture may stand at another place than the page.
 */
export function decodeSessionThumbs(text: string | null, urls: readonly string[]): (Uint8Array | null)[] {
  const none = urls.map(() => null);
  if (text === null) return none;
  try {
    const stored: unknown = JSON.parse(text);
    if (!Array.isArray(stored)) return none;
    const entries = stored.map((entry) => (entry ?? {}) as Record<string, unknown>);
    const byUrl = new Map(entries.map(({ u, d }) => [u, d]));
    return urls.map((url, index) => {
      const d = entries[index]?.u === url ? entries[index].d : byUrl.get(url);
      if (typeof d !== "string") return null;
      const picture = decodeBase64(d);
      if (picture === null) throw new Error("a damaged picture");
      return picture;
    });
  } catch {
    // When one picture is damaged, the others can't be trusted either.
    return none;
  }
}

/** The file with a tab's picture, if there is one, and the address of the page that it shows. */
export type PagePicture = [name: string | null, url: string];

/**
 * The pictures of the open tabs lie in files beside the database, and the page knows only their names: with hundreds of
 * tabs they are many megabytes, which would make the page stick at each save.
 */
export interface SessionThumbCalls {
  /**
   * Takes the pictures of the session's tabs, in their order, and stores them when the app ends, or some seconds later;
   * with hundreds of tabs it may be minutes.
   */
  hold(pages: PagePicture[]): Promise<void>;
  /** Stores now what is held. */
  save(): Promise<void>;
  /**
   * Takes the stored pictures out for these pages and answers their names. They start with `run`, as all names
   * of this run of the app do; the files of earlier runs are deleted.
   */
  load(run: string, urls: string[]): Promise<(string | null)[]>;
}

/** Inside the app's temporary directory. */
export const SESSION_THUMBS_DIRECTORY = "tab-thumbnails";
