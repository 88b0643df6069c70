/*
 * Lists, restores and finally deletes the entries that have a `trashed` time. A request concerns
 * either the open tree or the private one: #which learns that from the query, #find from the entry
 * itself, and both refuse the private one while it is locked. Deleting one entry, emptying the
 * trash and the expiry run all end in #purge, which works through its list in batches.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import { newestFirst } from "./drive-lists.node.ts";
import type { DriveServices } from "./drive-services.node.ts";
import type { Caller, Entry } from "./entries.node.ts";

/** How many entries are deleted in one go: all other requests wait meanwhile. */
const BATCH = 500;

/** What was deleted and can still come back. The private space has a trash of its own. */
export class Trash {
  readonly #drive: DriveServices;

  constructor(drive: DriveServices) {
    this.#drive = drive;
  }

  routes(): Routes {
    const { database, entries, limits } = this.#drive;
    return {
      "GET /api/v1/drive/trash": (request) => {
        const { account, vaultSession, isPrivate } = this.#which(request);
        return newestFirst(
          request,
          (last, limit) => database.all<Entry & { at: number }>`
            SELECT *, trashed AS at FROM drive_entries
            WHERE account = ${account} AND trashed IS NOT NULL AND private = ${isPrivate}
              AND (trashed, id) < (${last.at}, ${last.id})
            ORDER BY trashed DESC, id DESC LIMIT ${limit}`,
          (entry) => ({
            ...this.#drive.fileOf(entry, vaultSession),
            purge_at: new Date(entry.at + limits.trashLifeMs).toISOString(),
          }),
        );
      },
      "POST /api/v1/drive/trash/:id/restore": (request) =>
        this.#drive.fileFor(request, entries.restore(this.#find(request))),
      "DELETE /api/v1/drive/trash/:id": (request) => this.#purge([this.#find(request)]),
      "DELETE /api/v1/drive/trash": (request) => {
        const { account, isPrivate } = this.#which(request);
        return this.#purge(database.all<Entry>`
          SELECT * FROM drive_entries WHERE account = ${account} AND trashed IS NOT NULL AND private = ${isPrivate}`);
      },
    };
  }

  async endExpired(): Promise<void> {
    const { database, limits, now } = this.#drive;
    // This covers all accounts and both trees. An entry qualifies from the very moment that the
    // list shows as purge_at, and a null `trashed` never satisfies the comparison.
    await this.#purge(database.all<Entry>`SELECT * FROM drive_entries WHERE trashed <= ${now() - limits.trashLifeMs}`);
  }

  async #purge(gone: readonly Entry[]): Promise<void> {
    const { database, entries, contents } = this.#drive;
    for (let start = 0; start < gone.length; start += BATCH) {
      // 1,200 entries make batches of 500, 500 and 200; an empty list makes none.
      const batch = gone.slice(start, start + BATCH);
      // Each batch commits by itself, so a failure later on leaves the earlier ones deleted.
      // Contents are released only after the commit: a rollback would otherwise bring back entries
      // whose bytes are gone.
      const freed = database.transaction(() => batch.flatMap((entry) => entries.purge(entry)));
      // Nobody has to wait for the disk.
      contents.releaseSoon(freed);
      // Without this pause the batches would follow each other with no turn for waiting requests.
      await nextTurn();
    }
  }

  #which(request: CloudRequest): Pick<Caller, "account" | "vaultSession"> & { isPrivate: 0 | 1 } {
    const { account, vaultSession } = this.#drive.callerOf(request);
    // Only the exact value "1" means the private trash. It becomes 1 or 0 below because the
    // queries compare it with an integer column.
    const isPrivate = request.query.get("vault") === "1";
    if (isPrivate && vaultSession === null) throw new CloudError("vault_locked");
    return { account, vaultSession, isPrivate: isPrivate ? 1 : 0 };
  }

  #find(request: CloudRequest): Entry {
    const { account, vaultSession } = this.#drive.callerOf(request);
    const entry = this.#drive.entries.findAnywhere(account, request.params.id!);
    // An entry that isn't in the trash counts as missing, so neither restoring nor deleting for
    // good can reach it from here.
    if (!entry || entry.trashed === null) throw new CloudError("not_found");
    if (entry.private && vaultSession === null) throw new CloudError("vault_locked");
    return entry;
  }
}
