import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { encodeBase64 } from "../../formats/base64.ts";
import { JsonObject, stringifyJson } from "../../formats/json.ts";
import { listZip } from "../../platform/zip-archive.node.ts";
import { readCrx3 } from "../packages/crx-package.node.ts";
import { MAX_FILES, MAX_UNPACKED_BYTES } from "../packages/plugin-archive.node.ts";
import { sha256Of } from "../packages/plugin-verifier.node.ts";
import { comparePluginVersions, type PluginVersion, parsePluginVersion } from "../packages/plugin-version.ts";
import { decodeJsonBytes } from "../packages/strict-json.ts";
import type { ExtensionRoots } from "./extension-roots.node.ts";
import { readJsonOrNull, readTextOrNull } from "./small-files.node.ts";

export interface PackageInstallResult {
  readonly id: string;
  readonly sha256: string;
  /** Whether this very package is the brand's own, and not left out for a newer one. */
  readonly trusted: boolean;
}

/** The packages that earlier starts have seen, by their checksums. */
export type PackageIndex = ReadonlyMap<string, Pick<PackageInstallResult, "id" | "trusted">>;

/** In an extension's folder: the checksum of the package that it was unpacked from. */
const INSTALLED = ".installed-sha256";
/** In the same place: the checksum of the last package that was left out, since a newer version was installed. */
const OLDER = ".bundled-older-sha256";

/**
 * Unpacks a package into its folder, unless it is there already or a newer version is. `trustedId` is what its ticket
 * vouches for, if there is a valid one.
 */
export function installPackage(
  crx: Uint8Array,
  { roots, known, trustedId }: { roots: ExtensionRoots; known: PackageIndex; trustedId: string | null },
): PackageInstallResult {
  const sha256 = sha256Of(crx);
  // With a valid ticket, the package has been opened and checked before.
  const id = trustedId ?? readCrx3(crx).crxId;
  const folder = roots.folderOf(id);
  const installed = { id, sha256, trusted: trustedId !== null };
  const leftOut = { id, sha256, trusted: false };
  if (isInstalled(roots, installed)) return installed;
  if (known.get(sha256)?.id === id && readTextOrNull(path.join(folder, OLDER)) === sha256) return leftOut;

  const unpacked = `${folder}.new`;
  try {
    rmSync(unpacked, { recursive: true, force: true });
    const { archive, publicKey } = readCrx3(crx);
    extractPackage(archive, unpacked);
    const newVersion = nameKey(path.join(unpacked, "manifest.json"), publicKey);
    const oldVersion = installedVersion(roots, id);
    if (oldVersion && (!newVersion || comparePluginVersions(oldVersion, newVersion) > 0)) {
      writeFileSync(path.join(folder, OLDER), sha256);
      return leftOut;
    }
    writeFileSync(path.join(unpacked, INSTALLED), sha256);
    // The mark goes first: if the app ends right here, half a folder must not pass for a whole one.
    rmSync(path.join(folder, INSTALLED), { force: true });
    rmSync(folder, { recursive: true, force: true });
    renameSync(unpacked, folder);
    return installed;
  } finally {
    rmSync(unpacked, { recursive: true, force: true });
  }
}

/** Whether the extension's folder holds what is in this package. */
export function isInstalled(
  roots: ExtensionRoots,
  { id, sha256 }: Pick<PackageInstallResult, "id" | "sha256">,
): boolean {
  return readTextOrNull(path.join(roots.folderOf(id), INSTALLED)) === sha256;
}

export function installedVersion(roots: ExtensionRoots, id: string): PluginVersion | null {
  const manifest = readJsonOrNull(path.join(roots.folderOf(id), "manifest.json")) as { version?: unknown } | null;
  return parsePluginVersion(manifest?.version);
}

/** Turns an extension that the app has brought along into one like any other. */
export function releaseExtension(folder: string): void {
  for (const mark of [INSTALLED, OLDER]) rmSync(path.join(folder, mark), { force: true });
}

/** When a package was unpacked there; for other extensions, when their folder has changed. */
export function installTimeOf(folder: string): number {
  const mark = statSync(path.join(folder, INSTALLED), { throwIfNoEntry: false });
  return mark ? mark.mtimeMs : statSync(folder).ctimeMs;
}

/** Unpacks what may come from anybody: nothing gets out of the folder, and no small package fills the disk. */
export function extractPackage(archive: Uint8Array, folder: string): void {
  const folders = new Set<string>();
  const create = (place: string) => {
    if (!folders.has(place)) mkdirSync(place, { recursive: true });
    folders.add(place);
  };
  create(folder);
  let files = 0;
  let bytes = 0;
  for (const [name, file] of listZip(archive)) {
    const parts = name.replaceAll("\\", "/").split("/");
    if (parts[0] === "" || parts[0]!.includes(":") || parts.includes("..")) {
      throw new Error(`unsafe path in crx: ${name}`);
    }
    files++;
    bytes += file.size;
    if (files > MAX_FILES || bytes > MAX_UNPACKED_BYTES) throw new Error("more in the crx than a plugin may have");
    const place = path.join(folder, ...parts);
    create(parts.at(-1) === "" ? place : path.dirname(place));
    if (parts.at(-1) !== "") writeFileSync(place, file.read());
  }
}

/** Writes the package's key into the manifest, from which the page engine takes the id. Answers the version. */
function nameKey(file: string, publicKey: Uint8Array): PluginVersion | null {
  const manifest = decodeJsonBytes(readFileSync(file));
  if (!(manifest instanceof JsonObject)) throw new Error("the manifest is no JSON object");
  manifest.set("key", encodeBase64(publicKey));
  writeFileSync(file, stringifyJson(manifest));
  return parsePluginVersion(manifest.get("version"));
}
