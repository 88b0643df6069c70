import type { DriveApi } from "./drive-api.ts";
import type { ShellServices } from "./shell-services.ts";
import type { DriveUploadQueue } from "./uploads/drive-upload-queue.ts";

/** What every screen of the drive works with. It belongs to one account. */
export interface DriveParts {
  readonly api: DriveApi;
  readonly shell: ShellServices;
  readonly queue: DriveUploadQueue;
}
