/*
 * Takes a download job from playlist to finished file and can go on where an earlier attempt
 * ended. The plan is resolved first, and `HlsJobState` compares it with the job's folder to see
 * what is done. Missing units are then fetched and assembled, while a complete job goes straight
 * to the last step. `stop` is shared by the requests and the fetcher, so one failure ends them
 * all.
 */
import { open } from "node:fs/promises";
import type { DownloadEngine, DownloadJob, TransferRunner } from "../download-engine.ts";
import { DownloadAborted } from "../download-failure.ts";
import { assembleOutput, assemblySpaceNeeded } from "./assemble-output.node.ts";
import { UnitFetcher } from "./fetch-units.node.ts";
import { finishOutput } from "./finish-output.node.ts";
import { HlsJobState } from "./hls-job-state.node.ts";
import { resolveHlsManifest, unsupported } from "./hls-plan.node.ts";
import { HlsRequests } from "./hls-requests.node.ts";

export interface HlsLimits {
  /** How long one request may take as a whole. */
  readonly unitTimeLimitMs: number;
  readonly maxUnitBytes: number;
}

/**
 * Ten minutes for a request and 512 MiB for a unit.
 */
const usualLimits: HlsLimits = { unitTimeLimitMs: 600_000, maxUnitBytes: 512 * 1024 * 1024 };

/** Loads an HLS stream into one file: its units first, then all of them one behind the other, then an MP4 of that. */
export class HlsEngine implements DownloadEngine {
  readonly #limits: HlsLimits;

  constructor(limits: Partial<HlsLimits> = {}) {
    this.#limits = { ...usualLimits, ...limits };
  }

  async run(job: DownloadJob, runner: TransferRunner): Promise<void> {
    const { unitTimeLimitMs, maxUnitBytes } = this.#limits;
    const { hints, outputFile } = job;
    if (typeof hints.audio === "string" && hints.audio !== "") throw unsupported("音视频分开的 HLS 这一版不支持");
    const stop = new AbortController();
    const requests = new HlsRequests(runner, stop.signal, unitTimeLimitMs);
    // Also handed to the fetcher, which calls it again when addresses have expired.
    const resolve = () => resolveHlsManifest(job, (url) => requests.fetchManifestText(url));
    const plan = await resolve();
    const state = new HlsJobState(job, plan);
    try {
      await state.restoreJobState(() => runner.markRestarted());
      if (state.isComplete) runner.reportProgress(state.assembledBytes, state.assembledBytes);
      else {
        const fetcher = new UnitFetcher({ plan, state, requests, runner, stop, maxUnitBytes, resolve });
        fetcher.reportHlsProgress();
        // Once assembly has begun, segments that the playlist would name may already be deleted.
        if (state.assembledPosition < 0) await state.writeJobPlaylist();
        await fetcher.fetchKeys();
        await fetcher.fetchAllUnits();
        await runner.ensureFreeSpace(assemblySpaceNeeded(plan, state));
        // The playlist names segments that are about to be deleted.
        await state.deleteJobPlaylist();
        await assembleOutput(plan, state, outputFile, () => {
          if (runner.isStopped) throw new DownloadAborted();
        });
        runner.reportProgress(state.assembledBytes, state.assembledBytes);
      }
      const hasInit = plan.units.some(({ isInit }) => isInit);
      const finish = async () =>
        finishOutput(outputFile, state.file("remux.part"), runner, await state.jointsOfOutput());
      // Units with an init section already form an MP4 when joined, so they aren't remuxed.
      const extension = hasInit ? ".mp4" : await finish();
      await using output = await open(outputFile);
      // The data must be on the disk before the ending is reported as the result.
      await output.datasync();
      runner.resultExtension = extension;
    } finally {
      // Closes "done.log" after failures and stops too.
      state.close();
    }
  }
}
