import { decodeUriText } from "../../../src/formats/uri.ts";
import { fileEndingOf } from "../../content-types.ts";

/** File systems take 255 bytes; the rest is for " (1)" and the like. */
const MAX_BYTES = 200;

/**
 * A name that is safe on this machine and on those where the file may go: without folders, control and direction
 * marks, and not hidden. Where the name has no ending, the type of the content gives one.
 */
export function downloadFileName(wanted: string, contentType: string): string {
  const name = wanted
    .toWellFormed()
    .replace(/[\p{Cc}\p{Cf}\u2028\u2029]/gu, "")
    .replace(/[/\\:*?"<>|]/g, "_")
    // Only whole runs count, or a name of nothing else would take for ever.
    .replace(/^[. ]+|(?<![. ])[. ]+$/g, "");
  const [, stem = "", ending = ""] = /^(.*?)(\.[^. ]{1,16})?$/.exec(name || "download")!;
  const usual = ending ? null : fileEndingOf(contentType);
  return cutTo(stem, MAX_BYTES - Buffer.byteLength(ending)) + (usual ? `.${usual}` : ending);
}

function cutTo(text: string, bytes: number): string {
  // No character takes less than a byte.
  const characters = [...text.substring(0, bytes)];
  while (Buffer.byteLength(characters.join("")) > bytes) characters.pop();
  return characters.join("");
}

/** The name that a server gives a file in its header "content-disposition"; "" when it gives none. */
export function fileNameIn(contentDisposition: string): string {
  const [, encoded] = /;\s*filename\*\s*=\s*utf-8'[^']*'([^;\s]+)/i.exec(contentDisposition) ?? [];
  const [, quoted, plain] = /;\s*filename\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^;\s]+))/i.exec(contentDisposition) ?? [];
  return (encoded && decodeUriText(encoded)) || (quoted?.replace(/\\(.)/g, "$1") ?? plain ?? "");
}
