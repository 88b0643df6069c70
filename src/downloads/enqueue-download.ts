import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { DownloadSpec } from "./download-manager.ts";
import { downloadManager } from "./open-downloads.ts";

/** Whose cookies and rules a download has: "incognito" for those of incognito tabs. */
export type DownloadPartition = "incognito" | "";

/** Adds a file to the downloads. Null when that can't be done: the page engine may still load it. */
export function enqueueDownload(
  fileName: string,
  partition: DownloadPartition,
  url: string,
  options: Pick<DownloadSpec, "headers" | "wifiOnly" | "begun" | "size" | "hints"> & { referer?: string | null } = {},
): Promise<string | null> {
  const { referer: pageUrl = null, ...rest } = options;
  return enqueue({ ...rest, fileName, url, pageUrl, incognito: partition === "incognito" }, "download enqueue");
}

/** Adds something other than a plain file. Streams of incognito tabs aren't loaded. */
export async function enqueueSpec(spec: DownloadSpec, partition: DownloadPartition): Promise<string | null> {
  return partition === "incognito" ? null : enqueue(spec, "download enqueueSpec");
}

async function enqueue(spec: DownloadSpec, what: string): Promise<string | null> {
  try {
    return (await (await downloadManager())?.enqueue(spec)) ?? null;
  } catch (error) {
    debugPrint(`${what} failed: ${errorText(error)}`);
    return null;
  }
}
