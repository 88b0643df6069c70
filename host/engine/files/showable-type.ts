import { pictureTypeOf } from "../../picture-type.ts";

/** What is written to be read as it stands. Many such files have no ending at all. */
const texts = /^[^.]+$|\.(txt|text|log|md|csv|tsv|json|xml|ya?ml|ini|conf|srt|vtt|ass|lrc)$/i;
const utf16 = /^(\xff\xfe|\xfe\xff)/;

/** Chromium needs a hundred times as much memory for a text. */
const MAX_TEXT_BYTES = 10 * 1024 * 1024;

/**
 * As what Chromium may show a file: a picture, a PDF document or a text; null for all else. Its first bytes decide, and
 * its name can make no more of it than a text.
 */
export function showableTypeOf(name: string, size: number, start: Uint8Array): string | null {
  const characters = Buffer.from(start).toString("latin1");
  if (characters.startsWith("%PDF-")) return "application/pdf";
  // Some pictures begin with two letters, as any text may.
  const isText = texts.test(name) && (!characters.includes("\0") || utf16.test(characters));
  if (!isText) return pictureTypeOf(start);
  if (size > MAX_TEXT_BYTES) return null;
  // Chromium recognises the other ways of writing, but wants to be told of this one.
  return isUtf8(start) ? "text/plain; charset=utf-8" : "text/plain";
}

/** Its last character may be cut off. */
function isUtf8(start: Uint8Array): boolean {
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(start, { stream: true });
    return true;
  } catch {
    return false;
  }
}
