import type { HttpHeaders } from "../../../src/platform/http.ts";

/** What it takes to go on with a download, also after a restart. */
export interface UnfinishedDownload {
  readonly id: string;
  readonly url: string;
  readonly fileName: string;
  readonly contentType: string;
  readonly headers: HttpHeaders;
  /** The address of the page that has begun it. Null when the person has done so; older records have none. */
  readonly page: string | null;
  /** Whether the address alone gives the file again: not so after a form was sent, or when a page has made it. */
  readonly isRepeatable: boolean;
  readonly wifiOnly: boolean;
  /** Whose cookies it needs: see `Storages`. Older records have none, and mean "". */
  readonly storage: string;
  /** Whether the app's own downloads take it over: then nothing happens to it until they ask. */
  readonly isKept: boolean;
  /** Tells whether the server still has the same file: its "etag" or "last-modified". Null when it can't tell. */
  readonly validator: string | null;
  /** How long the whole file is; null while nobody knows. Older records have none. */
  readonly total?: number | null;
}
