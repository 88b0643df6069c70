import type { NimbrelDriveLocalizations } from "../../base/localizations.ts";
import type { DriveUploadItem } from "./drive-upload-queue.ts";

/** What an upload may be called at the moment: what goes into the private space has a name only while that is open. */
export function uploadNameOf(
  texts: NimbrelDriveLocalizations,
  { isPrivate, source }: DriveUploadItem,
  isVaultOpen: boolean,
): string {
  return isPrivate && !isVaultOpen ? texts.pick("私密文件", "Private file") : source.name;
}
