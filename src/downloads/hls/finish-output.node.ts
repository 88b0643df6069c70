import { rename, rm, stat } from "node:fs/promises";
import type { TransferRunner } from "../download-engine.ts";
import { DownloadAborted } from "../download-failure.ts";
import { remuxTsToMp4 } from "../remux/remux-ts-to-mp4.node.ts";
import { looksLikePlainAac, looksLikeTransportStream, mp4ExtensionOf } from "./container-kind.node.ts";

/**
 * Makes an MP4 of a film that is a transport stream, and answers the ending that its name should get. What can't become
 * one stays as it is: that is no failure, since most players open it too. `joints`: see `remuxTsToMp4`.
 */
export async function finishOutput(
  outputFile: string,
  target: string,
  runner: Pick<TransferRunner, "isStopped" | "ensureFreeSpace">,
  joints: readonly number[],
): Promise<".mp4" | ".m4a" | ".aac" | ".ts"> {
  const known = mp4ExtensionOf(outputFile);
  if (known) return known;
  // Players that go by the name take ".ts" for a film.
  if (looksLikePlainAac(outputFile)) return ".aac";
  if (!looksLikeTransportStream(outputFile)) return ".ts";
  try {
    await runner.ensureFreeSpace((await stat(outputFile)).size);
    const checkStop = () => {
      if (runner.isStopped) throw new DownloadAborted();
    };
    const { hasVideo } = await remuxTsToMp4(outputFile, target, checkStop, joints);
    await rename(target, outputFile);
    return hasVideo ? ".mp4" : ".m4a";
  } catch (error) {
    await rm(target, { force: true }).catch(() => {});
    if (error instanceof DownloadAborted) throw error;
    return ".ts";
  }
}
