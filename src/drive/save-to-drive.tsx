/*
 * Asks the drive's server to fetch a web address itself, once the person is signed in, and reports
 * by toast. A failure to start ends in a toast too, so callers need not catch it.
 */
import { ensureSignedIn } from "../account/account-home-page.tsx";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { driveErrorMessage } from "./drive-error-texts.ts";
import type { DriveUploadManager } from "./uploads/drive-upload-manager.ts";

/** Has the drive's server get a file of the web, and tells what has become of that. */
export async function saveToDrive(
  context: UiContext,
  drive: DriveUploadManager,
  { url, title }: { readonly url: string; readonly title: string },
): Promise<void> {
  if (!(await ensureSignedIn(context))) return;
  const texts = driveLocalizationsOf(context);
  try {
    await drive.api.startOfflineJob(url, title || null);
    // Not awaited: the toast appears without waiting for the new list.
    void drive.queue.refreshCloudDownloads();
    showToast(
      context,
      texts.pick("网盘正在下载，进度在「传输」里看", "Drive is downloading it; see progress in Transfers"),
    );
  } catch (error) {
    showToast(context, driveErrorMessage(texts, error));
  }
}
