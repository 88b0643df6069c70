import { reportingSuppression } from "../base/reporting-suppression.ts";
import type { PageCompanion } from "../tabs/browser-page-link.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { pictures } from "../toolkit/pictures.tsx";
import type { DriveUploadManager } from "./drive-upload-manager.ts";

/** Lets the browser page open the drive's files, and leaves nothing of the private space behind when it is locked. */
export function driveCompanion(drive: DriveUploadManager): PageCompanion {
  return (page) => {
    const { api, shell, privatePictures } = drive;
    shell.page = page;
    const releases = [
      reportingSuppression.install(() => api.vaultToken !== null),
      api.vault.subscribe(() => {
        if (api.vaultToken !== null) return;
        for (const key of privatePictures) pictures.evict(key);
        privatePictures.clear();
        logFailure(shell.privateDocuments.deleteAll(), "private documents not deleted: ");
      }),
    ];
    return () => {
      shell.page = null;
      for (const release of releases) release();
    };
  };
}
