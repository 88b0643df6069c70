import { mkdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import { membersOf } from "../../formats/json.ts";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import type { ExtensionRoots } from "./extension-roots.node.ts";
import { kindOf, readTextOrNull, writeWhole } from "./small-files.node.ts";

/** What has been done about withdrawn plugins, each by its id, so that nothing is done twice. */
interface RetiredDone {
  /** The plugins whose folders are gone. */
  readonly dirs: Set<string>;
  /** The plugins whose stored data is gone, too. */
  readonly storage: Set<string>;
}

/** Takes withdrawn plugins out of the page engine's folder and forgets what was set for them. */
export function retireDirectories(
  roots: ExtensionRoots,
  {
    retiredIds,
    keptIds,
    isAllowed,
  }: { retiredIds: readonly string[]; keptIds: ReadonlySet<string>; isAllowed: boolean },
): void {
  if (retiredIds.length === 0) return;
  if (!isAllowed || retiredIds.some((id) => keptIds.has(id))) {
    debugPrint(
      "preinstalled extensions: plugins_retired not applied this run (a bundled crx failed, or the list names a bundled or invalid id)",
    );
    return;
  }
  emptyTrash(roots.retiredTrash);
  const done = readRetiredDone(roots.retiredDone);
  if (!done) return;
  const before = done.dirs.size;
  for (const id of retiredIds) {
    if (done.dirs.has(id)) continue;
    try {
      if (!removeDirectory(roots, id)) continue;
      forgetExtensionState(roots.state, id);
      done.dirs.add(id);
    } catch (error) {
      debugPrint(`preinstalled extensions: retire ${id}: ${errorText(error)}`);
    }
  }
  if (done.dirs.size > before) writeRetiredDone(roots.retiredDone, done);
}

/** Forgets that plugins were withdrawn which ship again now: they may have to be withdrawn once more. */
export function forgetRetirement(roots: ExtensionRoots, shippedIds: ReadonlySet<string>): void {
  const done = readRetiredDone(roots.retiredDone);
  if (!done || done.dirs.isDisjointFrom(shippedIds)) return;
  const { dirs, storage } = done;
  writeRetiredDone(roots.retiredDone, { dirs: dirs.difference(shippedIds), storage: storage.difference(shippedIds) });
}

/**
 * Has the page engine clear what withdrawn plugins have stored, once it has let go of them. What it refuses is asked
 * again at the next start.
 */
export async function retireStorage(
  roots: ExtensionRoots,
  { retiredIds, keptIds }: { retiredIds: readonly string[]; keptIds: ReadonlySet<string> },
  clear: (id: string) => Promise<boolean>,
): Promise<void> {
  if (retiredIds.length === 0 || retiredIds.some((id) => keptIds.has(id))) return;
  const done = readRetiredDone(roots.retiredDone);
  if (!done) return;
  const before = done.storage.size;
  for (const id of retiredIds) {
    if (!done.dirs.has(id) || done.storage.has(id) || kindOf(roots.folderOf(id)) !== null) continue;
    try {
      if (await clear(id)) done.storage.add(id);
    } catch (error) {
      debugPrint(`preinstalled extensions: retire storage ${id}: ${errorText(error)}`);
    }
  }
  if (done.storage.size > before) writeRetiredDone(roots.retiredDone, done);
}

function emptyTrash(trash: string): void {
  try {
    if (kindOf(trash) === "directory") rmSync(trash, { recursive: true });
  } catch (error) {
    debugPrint(`preinstalled extensions: retired trash: ${errorText(error)}`);
  }
}

/** False when something else than a folder lies there. */
function removeDirectory(roots: ExtensionRoots, id: string): boolean {
  const folder = roots.folderOf(id);
  const kind = kindOf(folder);
  if (kind === null) return true;
  if (kind !== "directory") {
    debugPrint(`preinstalled extensions: retire ${id}: not a plain directory, left alone`);
    return false;
  }
  // At once and as a whole, so that the engine never finds half of it.
  const moved = path.join(roots.retiredTrash, id);
  mkdirSync(roots.retiredTrash, { recursive: true });
  renameSync(folder, moved);
  try {
    rmSync(moved, { recursive: true });
  } catch (error) {
    debugPrint(`preinstalled extensions: retire ${id}: leftovers in trash: ${errorText(error)}`);
  }
  return true;
}

/** Null when it can't be told what was done: then nothing is done at all. */
function readRetiredDone(file: string): RetiredDone | null {
  if (kindOf(file) === null) return { dirs: new Set(), storage: new Set() };
  try {
    const { dirs, storage } = (JSON.parse(readFileSync(file, "utf8")) ?? {}) as Record<string, unknown>;
    if (isTextList(dirs) && isTextList(storage)) return { dirs: new Set(dirs), storage: new Set(storage) };
    debugPrint("preinstalled extensions: retired-done: unexpected content, plugins_retired not applied");
  } catch (error) {
    debugPrint(`preinstalled extensions: retired-done unreadable, plugins_retired not applied: ${errorText(error)}`);
  }
  return null;
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === "string");
}

function writeRetiredDone(file: string, { dirs, storage }: RetiredDone): void {
  try {
    writeWhole(file, JSON.stringify({ dirs: [...dirs].sort(), storage: [...storage].sort() }));
  } catch (error) {
    debugPrint(`preinstalled extensions: retired-done: ${errorText(error)}`);
  }
}

/** Takes an extension out of the lists of those that are switched off or pinned. */
function forgetExtensionState(file: string, id: string): void {
  try {
    const lists = membersOf(JSON.parse(readTextOrNull(file) ?? "null"));
    if (!lists) return;
    const changed = ["disabled", "pinned"].filter((name) => {
      const list = lists[name];
      return Array.isArray(list) && list.includes(id);
    });
    if (changed.length === 0) return;
    const without = changed.map((name) => [name, (lists[name] as unknown[]).filter((item) => item !== id)]);
    writeWhole(file, JSON.stringify({ ...lists, ...Object.fromEntries(without) }));
  } catch (error) {
    debugPrint(`extension admin state: forget ${id}: ${errorText(error)}`);
  }
}
