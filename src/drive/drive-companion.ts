import { reportingSuppression } from "../base/reporting-suppression.ts";
import type { DownloadPromptServices } from "../downloads/mobile-data.ts";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import type { PageCompanion } from "../tabs/browser-page-link.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import type { DriveUploadManager } from "./uploads/drive-upload-manager.ts";

/** Lets the browser page open the drive's files, and deletes what was downloaded from the private space when that is locked. */
export function driveCompanion(drive: DriveUploadManager, settings: DownloadPromptServices["settings"]): PageCompanion {
  return (page) => {
    const { api, shell } = drive;
    const clearing = new JobLimit(8);
    shell.page = page;
    shell.settings = settings;
    const releases = [
      reportingSuppression.install(() => api.vaultToken !== null),
      // Nobody continues a film at its end. Without a network the drive keeps its place.
      WatchProgressStore.instance.clearElsewhere.install((films) => {
        for (const { showId, duration } of films)
          clearing.run(() => api.savePosition(showId!, duration, duration)).catch(() => {});
      }),
      api.vault.subscribe(() => {
        if (api.vaultToken === null) logFailure(shell.privateDocuments.deleteAll(), "private documents not deleted: ");
      }),
    ];
    return () => {
      shell.page = null;
      for (const release of releases) release();
    };
  };
}
