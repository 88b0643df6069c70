import { setImmediate as nextTurn } from "node:timers/promises";
import { reportError } from "../../src/toolkit/error-reporter.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { DriveServices } from "./drive-services.node.ts";
import { newId } from "./entries.node.ts";

type JobState = "running" | "done" | "cancelled" | "failed";

interface Job {
  readonly id: string;
  readonly account: string;
  readonly action: "move" | "trash" | "save";
  state: JobState;
  readonly total: number;
  processed: number;
  /** How many of the processed entries had to be skipped. */
  failed: number;
  ended: number | null;
}

/** How many entries are changed in one go: all other requests wait meanwhile. */
const BATCH = 100;

/** Work on many entries that goes on after its answer. A restart ends it, and nobody knows of it any more. */
export class Jobs {
  readonly #drive: DriveServices;
  readonly #jobs = new Map<string, Job>();

  constructor(drive: DriveServices) {
    this.#drive = drive;
  }

  routes(): Routes {
    const { database, entries } = this.#drive;
    return {
      "POST /api/v1/drive/jobs": async (request) => {
        const fields = await request.json();
        const caller = this.#drive.callerOf(request);
        const action = fields.text("action");
        if (action !== "move" && action !== "trash") throw new CloudError("bad_request");
        const parent = entries.folder(caller, fields.optionalText("parent_id"));
        const targetId = fields.optionalText("target_id");
        if (action === "move") entries.folder(caller, targetId);
        const excluded = new Set(fields.has("exclude") ? fields.list("exclude") : []);
        const ids = fields.has("ids")
          ? [...new Set(fields.list("ids"))]
          : database.all<{ id: string }>`
              SELECT id FROM drive_entries
              WHERE account = ${caller.account} AND parent = ${parent.id} AND trash IS NULL`.map(({ id }) => id);
        const selected = ids.filter((id) => !excluded.has(id));
        if (!selected.every((id) => typeof id === "string")) throw new CloudError("bad_request");
        // The job keeps the rights that it began with, but its target may go meanwhile.
        return this.#start(caller.account, action, selected, (id) => {
          const isGone = entries.findAnywhere(caller.account, id)?.trash !== null;
          // Another device was faster.
          if (action === "trash" && isGone) return;
          const entry = entries.find(caller, id);
          if (action === "trash") entries.trash(entry);
          else entries.move(entry, entries.folder(caller, targetId));
        });
      },
      "GET /api/v1/drive/jobs/:id": (request) => jobJson(this.#find(request)),
      "POST /api/v1/drive/jobs/:id/cancel": (request) => {
        const job = this.#find(request);
        if (job.state === "running") this.#end(job, "cancelled");
        return jobJson(job);
      },
    };
  }

  /** Something that was done at once, for callers who expect a job. */
  done(account: string, action: Job["action"]) {
    const job: Job = { id: newId(), account, action, state: "running", total: 1, processed: 1, failed: 0, ended: null };
    this.#jobs.set(job.id, job);
    this.#end(job, "done");
    return jobJson(job);
  }

  endExpired(): void {
    const oldest = this.#drive.now() - this.#drive.limits.jobLifeMs;
    for (const { id, ended } of this.#jobs.values()) if (ended !== null && ended <= oldest) this.#jobs.delete(id);
  }

  /** Small ones are done before their answer. */
  #start(account: string, action: Job["action"], ids: readonly string[], work: (id: string) => void) {
    const { length: total } = ids;
    const job: Job = { id: newId(), account, action, state: "running", total, processed: 0, failed: 0, ended: null };
    this.#jobs.set(job.id, job);
    void this.#run(job, ids, work);
    return jobJson(job);
  }

  async #run(job: Job, ids: readonly string[], work: (id: string) => void): Promise<void> {
    try {
      while (job.state === "running") {
        const batch = ids.slice(job.processed, job.processed + BATCH);
        this.#drive.database.transaction(() => {
          for (const id of batch) if (!isDone(() => work(id))) job.failed++;
        });
        job.processed += batch.length;
        if (job.processed === ids.length) return this.#end(job, "done");
        await nextTurn();
      }
    } catch (error) {
      reportError(error, "drive job");
      this.#end(job, "failed");
    }
  }

  #end(job: Job, state: JobState): void {
    job.state = state;
    job.ended = this.#drive.now();
  }

  #find(request: CloudRequest): Job {
    const job = this.#jobs.get(request.params.id!);
    if (job?.account !== this.#drive.callerOf(request).account) throw new CloudError("not_found");
    return job;
  }
}

/** False when it was refused: nothing has changed then. */
function isDone(work: () => void): boolean {
  try {
    work();
    return true;
  } catch (error) {
    if (error instanceof CloudError) return false;
    throw error;
  }
}

function jobJson({ id, action, state, total, processed, failed }: Job) {
  return { id, action, state, total, processed, failed, poll_after_ms: 1000 };
}
