/*
 * Installs updates that wait in a folder as pairs of a package and its ticket, both named after
 * the plugin's id. The folder is first reduced to complete pairs; each pair is then read, verified
 * and handed to `installPackage`. A pair that is rejected gets deleted, while one that met a file
 * error stays and sets `hasFailed`, on which the caller's handling of withdrawn plugins depends.
 */
import { readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import type { BrandPluginVerifier } from "./brand-plugin-verifier.node.ts";
import type { ExtensionRoots } from "./extension-roots.node.ts";
import { installPackage, type PackageIndex, type PackageInstallResult } from "./install-package.node.ts";
import { kindOf } from "./small-files.node.ts";

/**
 * Both limits are inclusive: a package of exactly 52428800 bytes still passes.
 */
export const MAX_PACKAGE_BYTES = 50 * 1024 * 1024;
export const MAX_TICKET_BYTES = 16 * 1024;

/** An update that waits for the next start: the package beside its ticket. */
export interface StagedPair {
  readonly crx: Buffer;
  readonly ticket: Buffer;
}

/**
 * The order counts: `readStagedPair` takes the two names apart by position.
 */
export function pairNames(id: string): readonly [crx: string, ticket: string] {
  return [`${id}.crx`, `${id}.ticket.json`];
}

/** Null when there is no complete pair, or one that no update can be. */
export function readStagedPair(folder: string, id: string): StagedPair | null {
  const [crx, ticket] = pairNames(id).map((name) => path.join(folder, name)) as [string, string];
  // `kindOf` doesn't follow links, so a link in place of either half makes the pair count as
  // absent.
  if (kindOf(crx) !== "file" || kindOf(ticket) !== "file") return null;
  // Measured before reading, so that an oversized file is never loaded into memory.
  if (statSync(crx).size > MAX_PACKAGE_BYTES || statSync(ticket).size > MAX_TICKET_BYTES) return null;
  return { crx: readFileSync(crx), ticket: readFileSync(ticket) };
}

export function deleteStagedPair(folder: string, id: string): void {
  for (const name of pairNames(id)) deletePlain(path.join(folder, name));
}

/** Installs what the last runs have fetched. `hasFailed` when files couldn't be written: the next start tries again. */
export function applyStagedUpdates(
  roots: ExtensionRoots,
  known: PackageIndex,
  verifier: BrandPluginVerifier,
): { hasFailed: boolean; applied: readonly PackageInstallResult[] } {
  // Applied pairs stay in the folder; `sync` deletes them once something else turns out to be
  // installed.
  const applied: PackageInstallResult[] = [];
  let hasFailed = false;
  let ids: readonly string[] = [];
  try {
    ids = listStagedIds(roots.updates);
  } catch (error) {
    hasFailed = true;
    debugPrint(`preinstalled extensions: updates: ${errorText(error)}`);
  }
  for (const id of ids) {
    try {
      const result = applyUpdate(id, roots, known, verifier);
      if (result) applied.push(result);
      else deleteStagedPair(roots.updates, id);
    } catch (error) {
      // The pair isn't deleted on this path, and the remaining ids still get their turn.
      hasFailed = true;
      debugPrint(`preinstalled extensions: updates: ${id}: ${errorText(error)}`);
    }
  }
  return { hasFailed, applied };
}

/** Null when it can't be installed, now or ever. */
function applyUpdate(
  id: string,
  roots: ExtensionRoots,
  known: PackageIndex,
  verifier: BrandPluginVerifier,
): PackageInstallResult | null {
  const pair = readStagedPair(roots.updates, id);
  if (!pair) {
    debugPrint(`preinstalled extensions: updates: ${id} is larger than an update can be, removed`);
    return null;
  }
  try {
    const { crxId } = verifier.verify(pair.crx, pair.ticket);
    // A package that verifies under another id than its file name falls through to the rejection
    // below.
    if (crxId === id) return installPackage(pair.crx, { roots, known, trustedId: id });
  } catch (error) {
    // Must be thrown on: returning null would make the caller delete a pair that may be fine.
    if (isFileError(error)) throw error;
    debugPrint(`preinstalled extensions: updates: ${id}: ${errorText(error)}`);
  }
  debugPrint(`preinstalled extensions: updates: ${id} rejected, removed`);
  return null;
}

/** The ids of complete pairs. Deletes everything else in the folder but folders: nobody can say whose those are. */
function listStagedIds(folder: string): readonly string[] {
  if (kindOf(folder) !== "directory") return [];
  const entries = readdirSync(folder, { withFileTypes: true });
  // Links aren't files here, so they complete no pair and are dropped further down.
  const files = new Set(entries.filter((entry) => entry.isFile()).map(({ name }) => name));
  const ids = [...files].flatMap((name) => {
    const [, id] = /^([a-p]{32})\.crx$/.exec(name) ?? [];
    return id !== undefined && pairNames(id).every((half) => files.has(half)) ? id : [];
  });
  // Holds both names of each complete pair. A package without its ticket, or a ticket without its
  // package, is missing here and gets deleted.
  const known = new Set(ids.flatMap(pairNames));
  for (const entry of entries) {
    if (known.has(entry.name)) continue;
    if (entry.isDirectory()) {
      debugPrint(`preinstalled extensions: updates: unexpected directory ${entry.name} left alone`);
      continue;
    }
    debugPrint(`preinstalled extensions: updates: dropping ${entry.name}`);
    deletePlain(path.join(folder, entry.name));
  }
  return ids;
}

/**
 * A missing file is no error, and a failed deletion is only logged, so it doesn't set `hasFailed`.
 */
function deletePlain(place: string): void {
  try {
    if (kindOf(place) !== "directory") rmSync(place, { force: true });
  } catch (error) {
    debugPrint(`preinstalled extensions: delete ${place}: ${errorText(error)}`);
  }
}

/** Whether the disk is to blame, and not the package. */
function isFileError(error: unknown): boolean {
  // Node puts `syscall` on errors of the operating system, such as a write to a full disk.
  return error instanceof Error && "syscall" in error;
}
