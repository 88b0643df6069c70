import { readJson } from "../../formats/json.ts";
import type { UploadSource } from "./upload-source.ts";

/** An upload as it is written down, for an app that is closed before it has arrived. */
export interface KeptUpload {
  /** Whose it is: nobody else may go on with it. */
  readonly account: string;
  /** Milliseconds since 1970, and its place among those that came with it. */
  readonly added: number;
  readonly place: number;
  readonly name: string;
  readonly size: number;
  readonly contentType: string | null;
  readonly targetFolderId: string | null;
  readonly uploadId: string | null;
  readonly partCount: number | null;
  readonly allBytesSent: boolean;
}

/** One that was found at the start. `source` is null when its bytes have gone. */
export interface FoundUpload {
  readonly upload: KeptUpload;
  readonly source: UploadSource | null;
}

export function byTimeOfAdding({ upload: one }: FoundUpload, { upload: other }: FoundUpload): number {
  return one.added - other.added || one.place - other.place;
}

/** Null for a text that is no stored upload. */
export function parseKeptUpload(text: string): KeptUpload | null {
  const json = readJson(text) as Partial<Record<keyof KeptUpload, unknown>> | null;
  const { account, added, place, name, size, allBytesSent } = json ?? {};
  if (typeof account !== "string" || typeof name !== "string" || typeof size !== "number") return null;
  return {
    account,
    name,
    size,
    allBytesSent: allBytesSent === true,
    added: numberOf(added) ?? 0,
    place: numberOf(place) ?? 0,
    contentType: textOf(json?.contentType),
    targetFolderId: textOf(json?.targetFolderId),
    uploadId: textOf(json?.uploadId),
    partCount: numberOf(json?.partCount),
  };
}

function textOf(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}

function numberOf(value: unknown): number | null {
  return typeof value === "number" ? value : null;
}
