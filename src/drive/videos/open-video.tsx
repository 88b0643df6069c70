import type { UiContext } from "../../toolkit/ui-context.ts";
import type { DriveFile } from "../drive-file.ts";
import type { DriveParts } from "../drive-parts.ts";
import { openDriveEntry } from "../open-drive-file.tsx";
import type { VideoResumes } from "./video-resumes.ts";

/** Plays a film from where it was stopped, and looks afterwards how far it was watched. */
export async function openVideoAndRefresh(
  context: UiContext,
  drive: DriveParts,
  resumes: VideoResumes,
  file: DriveFile,
): Promise<void> {
  resumes.prepare(file);
  await openDriveEntry(context, drive, file);
  if (context.mounted) await resumes.refresh();
}
