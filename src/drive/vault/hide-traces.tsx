/*
 * Clears local traces of a file or folder that has just become private. It gathers the drive ids
 * known to the watch history, the upload queue and the downloads, finds out which of them are now
 * locked, and takes those out of the history and the queue's names at once. Downloaded copies are
 * deleted only after the person agrees.
 */
import { hasErrorCode } from "../../backend/api-exception.ts";
import { counted } from "../../base/counted.ts";
import { driveLocalizationsOf } from "../../base/localizations.ts";
import { downloadManager } from "../../downloads/open-downloads.ts";
import { showConfirmDialog } from "../../kit/overlays/dialogs.tsx";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import { JobLimit } from "../../toolkit/job-limit.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import type { DriveApi } from "../drive-api.ts";
import { driveFileIdOf } from "../drive-download.ts";
import type { DriveFile } from "../drive-file.ts";
import type { DriveParts } from "../drive-parts.ts";

const ASKED_TOGETHER = 8;

/**
 * Takes the names of what has just become private out of the lists that this device keeps itself, and offers to delete
 * what was downloaded of it. Comes after the private space was locked.
 */
export async function hideTraces(
  context: UiContext,
  { api, queue }: Pick<DriveParts, "api" | "queue">,
  file: DriveFile,
): Promise<void> {
  const history = WatchProgressStore.instance;
  // Only history entries with a show id but no item for it are taken, and that id is used as a
  // drive file id. The empty arrays vanish in `flatMap`.
  const films = history.history().flatMap(({ showId }) => (showId && !history.itemOf(showId) ? showId : []));
  const uploads = queue.uploads.flatMap(({ placeId }) => placeId ?? []);
  const manager = await downloadManager();
  // One drive file may have several download tasks, so they are grouped by file id. Without a
  // manager the map is just empty.
  const downloads = Map.groupBy(manager?.tasksWith("driveFile") ?? [], ([hint]) => driveFileIdOf(hint));
  const ids = new Set([...films, ...uploads, ...downloads.keys()]);
  // A single file is known to be private and needs no request.
  const hidden = file.isFolder ? await lockedOf(api, ids) : new Set([file.id]);

  for (const id of hidden) history.removeShow(id);
  queue.hideNames(hidden);
  const copies = [...hidden].flatMap((id) => downloads.get(id) ?? []);
  if (copies.length === 0 || !context.mounted || !(await askToDelete(context, file, copies.length))) return;
  // Copies can only have come from the manager, so it is not null here.
  for (const [, { id }] of copies) await manager!.removeTask(id, { deleteFile: true });
}

/** A folder has taken along whatever it holds, on all levels: only the server knows what that is. */
async function lockedOf(api: DriveApi, ids: ReadonlySet<string>): Promise<ReadonlySet<string>> {
  const requests = new JobLimit(ASKED_TOGETHER);
  // The error is the answer: a link refused with "vault_locked" marks a private file, which is why
  // the space must be locked before. A granted link and other errors both give false, so one
  // failed request does not reject the `Promise.all` below.
  const isLocked = (id: string) =>
    requests
      .run(() => api.downloadLink(id))
      .then(
        () => false,
        (error: unknown) => hasErrorCode(error, "vault_locked"),
      );
  const found = await Promise.all([...ids].map(async (id) => ((await isLocked(id)) ? id : [])));
  return new Set(found.flat());
}

/**
 * `count` is the number of download tasks. A single file downloaded twice therefore gets the
 * English plural title, while its question names just the file.
 */
function askToDelete(context: UiContext, { isFolder, name }: DriveFile, count: number): Promise<boolean> {
  const texts = driveLocalizationsOf(context);
  const question = isFolder
    ? texts.pick(
        `“${name}”里有 ${count} 个文件下载过，在“下载”里谁都能打开。删除后，私密空间里的文件仍会保留。`,
        `Anybody can open ${counted(count, "file")} of “${name}” in Downloads. What is in the private space stays.`,
      )
    : texts.pick(
        `“${name}”下载过，在“下载”里谁都能打开。删除后，私密空间里的文件仍会保留。`,
        `“${name}” is also in Downloads, where anybody can open it. The file in the private space stays.`,
      );
  return showConfirmDialog(context, question, {
    title: texts.pick(
      "同时删除下载的文件？",
      count > 1 ? "Delete the downloaded files, too?" : "Delete the downloaded file, too?",
    ),
    confirmLabel: texts.pick("删除", "Delete"),
    cancelLabel: texts.pick("保留", "Keep"),
  });
}
