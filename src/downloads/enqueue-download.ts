import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { DownloadSpec } from "./download-manager.ts";
import { downloadManager } from "./open-downloads.ts";

/**
 * Adds a file to the downloads. Null when that can't be done: the page engine may still load it. `storage` says whose
 * cookies it has: see `BrowserTab.storage`.
 */
export function enqueueDownload(
  fileName: string,
  storage: string,
  url: string,
  options: Pick<DownloadSpec, "headers" | "wifiOnly" | "begun" | "size" | "hints"> & { referer?: string | null } = {},
): Promise<string | null> {
  const { referer: pageUrl = null, ...rest } = options;
  return enqueue({ ...rest, fileName, url, pageUrl, storage }, "download enqueue");
}

/** Adds something other than a plain file. Streams of incognito tabs aren't loaded. */
export async function enqueueSpec(spec: DownloadSpec, storage: string): Promise<string | null> {
  return storage === "incognito" ? null : enqueue({ ...spec, storage }, "download enqueueSpec");
}

async function enqueue(spec: DownloadSpec, what: string): Promise<string | null> {
  try {
    return (await (await downloadManager())?.enqueue(spec)) ?? null;
  } catch (error) {
    debugPrint(`${what} failed: ${errorText(error)}`);
    return null;
  }
}
