import { pictureTypeOf } from "../../picture-type.ts";

/** Names of texts that are read as they stand. Many such files have no ending at all. */
const texts = /^[^.]+$|\.(txt|text|log|md|csv|tsv|json|xml|ya?ml|ini|conf|srt|vtt|ass|lrc)$/i;
const utf16 = /^(\xff\xfe|\xfe\xff)/;

/** Chromium needs a hundred times as much memory to show a text. */
const MAX_TEXT_BYTES = 10 * 1024 * 1024;

/**
 * The content type with which Chromium may show a file: a picture, a PDF document or a text; null for all else. The
 * file's first bytes decide, and its name can make no more of it than a text.
 */
export function showableTypeOf(name: string, size: number, start: Uint8Array): string | null {
  const characters = Buffer.from(start).toString("latin1");
  if (characters.startsWith("%PDF-")) return "application/pdf";
  // Texts come first, since one may begin with the two letters that mark some pictures.
  const isText = texts.test(name) && (!characters.includes("\0") || utf16.test(characters));
  if (!isText) return pictureTypeOf(start);
  if (size > MAX_TEXT_BYTES) return null;
  // Chromium recognises other encodings, but wants to be told of UTF-8.
  return isUtf8(start) ? "text/plain; charset=utf-8" : "text/plain";
}

/** Whether the text's beginning is UTF-8; its last character may be cut off. */
function isUtf8(start: Uint8Array): boolean {
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(start, { stream: true });
    return true;
  } catch {
    return false;
  }
}
