/**
 * Translates between file endings and content types with one table, read in both directions. The
 * order of its entries matters: where several endings share a type, `fileEndingOf` answers the
 * first, so "image/jpeg" gives "jpg".
 */
const types: Readonly<Record<string, string>> = {
  html: "text/html; charset=utf-8",
  htm: "text/html; charset=utf-8",
  js: "text/javascript; charset=utf-8",
  mjs: "text/javascript; charset=utf-8",
  css: "text/css; charset=utf-8",
  json: "application/json",
  map: "application/json",
  webmanifest: "application/manifest+json",
  txt: "text/plain; charset=utf-8",
  csv: "text/csv; charset=utf-8",
  xml: "text/xml; charset=utf-8",
  vtt: "text/vtt; charset=utf-8",
  svg: "image/svg+xml",
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
  ico: "image/x-icon",
  woff2: "font/woff2",
  woff: "font/woff",
  ttf: "font/ttf",
  otf: "font/otf",
  wasm: "application/wasm",
  mp3: "audio/mpeg",
  m4a: "audio/mp4",
  ogg: "audio/ogg",
  wav: "audio/wav",
  mp4: "video/mp4",
  webm: "video/webm",
  pdf: "application/pdf",
  zip: "application/zip",
  apk: "application/vnd.android.package-archive",
};

/** What a file's name says of its content; null when it says nothing. */
export function contentTypeOf(fileName: string): string | null {
  // Only what follows the last point counts: "a.tar.ZIP" gives "zip". Without an ending this is
  // "", which is no key of the table.
  const ending = /\.(\w+)$/.exec(fileName)?.[1]?.toLowerCase() ?? "";
  // A plain lookup would also find inherited members, as for a file named "a.constructor".
  return Object.hasOwn(types, ending) ? types[ending]! : null;
}

/** The usual ending of such files without its point; null for a type without one. */
export function fileEndingOf(contentType: string): string | null {
  const type = contentType.replace(/;.*/, "").trim().toLowerCase();
  // Parameters are cut off on both sides, so "text/html" and "text/html; charset=ascii" both find
  // "html".
  return Object.keys(types).find((ending) => types[ending]!.replace(/;.*/, "") === type) ?? null;
}
