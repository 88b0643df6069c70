/*
 * Answers the requests that list a folder or change a single entry. The handlers find out who
 * asks, look up the folder or entry for that caller, and leave the work to `entries` and `lists`;
 * what they return becomes the JSON reply. Input that doesn't fit is refused with a `CloudError`
 * and never adjusted.
 */
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { DriveServices } from "./drive-services.node.ts";
import { checkName } from "./entries.node.ts";
import { FolderLists, type ListOrder } from "./folder-lists.node.ts";

/** Looking into one folder, and changing one entry at a time. */
export function browsingRoutes(drive: DriveServices): Routes {
  const { database, entries } = drive;
  const lists = new FolderLists(database, entries);
  // Only for places with ":id": elsewhere the parameter would be undefined, which the `!` hides.
  const find = (request: CloudRequest) => entries.find(drive.callerOf(request), request.params.id!);
  return {
    "GET /api/v1/drive/files": (request) => {
      const { query } = request;
      const caller = drive.callerOf(request);
      const folder = entries.folder(caller, query.get("parent"));
      const [cursor, seek] = [query.get("cursor"), query.get("seek")];
      // A cursor wins over `seek` and continues after its position. `skip` counts only without a
      // cursor; with one it isn't even read, so "skip=abc" is refused on a first page but not on
      // later ones.
      const { ids, next } = lists.page(caller.account, folder.id, orderOf(request), {
        from: cursor ?? seek,
        after: cursor !== null,
        skip: cursor === null ? wholeNumber(query.get("skip") ?? "0") : 0,
        limit: limitOf(request),
        foldersOnly: query.get("kind") === "folder",
      });
      // The `!` holds because nothing waits between `page` and this lookup, so no other request
      // can remove an entry in between.
      const items = ids.map((id) => drive.fileOf(entries.findAnywhere(caller.account, id)!, caller.vaultSession));
      return { items, next_cursor: next };
    },
    "GET /api/v1/drive/files/stats": (request) => {
      const caller = drive.callerOf(request);
      const folder = entries.folder(caller, request.query.get("parent"));
      return lists.stats(caller.account, folder.id, orderOf(request));
    },
    "GET /api/v1/drive/files/:id/path": (request) => {
      const entry = find(request);
      // Only folders have a path here; the id of a file gets a 404.
      if (!entry.folder) throw new CloudError("not_found");
      return { items: entries.pathOf(entry).map((folder) => drive.fileOf(folder)) };
    },
    "GET /api/v1/drive/files/:id/download": (request) => {
      const caller = drive.callerOf(request);
      const entry = entries.find(caller, request.params.id!);
      if (entry.folder) throw new CloudError("bad_request");
      return { url: drive.contents.addressOf(entry, caller.vaultSession), headers: null };
    },
    "POST /api/v1/drive/folders": async (request) => {
      const fields = await request.json();
      const caller = drive.callerOf(request);
      const parent = entries.folder(caller, fields.optionalText("parent_id"));
      return drive.fileOf(entries.createFolder(caller, checkName(fields.text("name", 4096)), parent));
    },
    "POST /api/v1/drive/files/:id/move": async (request) => {
      const fields = await request.json();
      // Target and entry are looked up after the body has arrived, with no further wait, so no
      // other request comes between the lookups and the call of `move`.
      const target = entries.folder(drive.callerOf(request), fields.optionalText("parent_id"));
      return drive.fileFor(request, entries.move(find(request), target));
    },
    "POST /api/v1/drive/files/:id/rename": async (request) => {
      const name = checkName((await request.json()).text("name", 4096));
      return drive.fileFor(request, entries.rename(find(request), name));
    },
    "POST /api/v1/drive/files/:id/star": async (request) => {
      const starred = (await request.json()).boolean("starred");
      return drive.fileFor(request, entries.star(find(request), starred));
    },
    "POST /api/v1/drive/files/:id/trash": (request) => entries.trash(find(request)),
  };
}

export function limitOf({ query }: CloudRequest): number {
  // 50 without a limit. "0" and "201" are refused, not brought into range.
  const limit = wholeNumber(query.get("limit") ?? "50");
  if (limit < 1 || limit > 200) throw new CloudError("bad_request");
  return limit;
}

function wholeNumber(text: string): number {
  // Refuses what `Number` alone would take, such as "", "-1", "1.5" and "1e3". Nine digits stay
  // far below where whole numbers lose precision.
  if (!/^\d{1,9}$/.test(text)) throw new CloudError("bad_request");
  return Number(text);
}

function orderOf({ query }: CloudRequest): ListOrder {
  const [sort, order] = [query.get("sort"), query.get("order")];
  // Neither has a default: a missing one is null and refused like an unknown word.
  if ((sort !== "time" && sort !== "name" && sort !== "size") || (order !== "asc" && order !== "desc")) {
    throw new CloudError("bad_request");
  }
  return { sort, descending: order === "desc" };
}
