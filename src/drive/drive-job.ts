import { recordOf } from "../base/record.ts";
import type { DriveReply } from "./drive-reply.ts";

/** Something that the server does with many entries while the app goes on. */
export class DriveJob extends recordOf<{
  readonly id: string;
  readonly isMove: boolean;
  /** Copies a shared file into the drive. */
  readonly isSave: boolean;
  /** "running", "done" or "cancelled"; everything else has failed. */
  readonly state: string;
  readonly total: number;
  readonly processed: number;
  /** How many of the processed ones had to be skipped. */
  readonly failed: number;
  readonly pollAfterMs: number;
}>() {
  get isRunning(): boolean {
    return this.state === "running";
  }

  withState(state: string): DriveJob {
    return new DriveJob({ ...this, state });
  }
}

export function driveJobFromJson(json: DriveReply): DriveJob {
  return new DriveJob({
    id: json.text("id"),
    isMove: json.is("action", "move"),
    isSave: json.is("action", "save"),
    state: json.text("state"),
    total: json.integer("total"),
    processed: json.integer("processed"),
    failed: json.integer("failed"),
    pollAfterMs: json.integer("poll_after_ms"),
  });
}
