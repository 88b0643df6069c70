import { recordOf } from "../base/record.ts";
import type { DriveReply } from "./drive-reply.ts";

const states = ["queued", "running", "done", "failed", "cancelled"] as const;
export type DriveOfflineState = (typeof states)[number];

/** A cloud download: the server gets a web address and keeps the file in the drive. */
export class DriveOfflineJob extends recordOf<{
  readonly id: string;
  readonly url: string;
  /** "" without one. */
  readonly title: string;
  readonly state: DriveOfflineState;
  /** The server's word for what is wrong. A queued job that has one will be tried again. */
  readonly error: string | null;
  readonly bytesDone: number;
  /** Null while nobody knows. */
  readonly bytesTotal: number | null;
}>() {
  get isActive(): boolean {
    return this.state === "queued" || this.state === "running";
  }
}

export function driveOfflineJobFromJson(json: DriveReply): DriveOfflineJob {
  json.optionalText("file_id");
  return new DriveOfflineJob({
    id: json.text("id"),
    url: json.text("url"),
    title: json.optionalText("title") ?? "",
    state: states.find((state) => json.is("state", state)) ?? "failed",
    error: json.optionalText("error"),
    bytesDone: json.optionalInteger("bytes_done") ?? 0,
    bytesTotal: json.optionalInteger("bytes_total"),
  });
}
