import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { isInside } from "./is-inside.node.ts";

const root = path.resolve(import.meta.dirname, "../..");
const folder = path.join(root, "assets");
/** Pages that open in tabs are packed by the build. */
const builtFolder = path.join(root, "dist", "plugins");

/** An asset that ships with the app, by its path; null when there is none. */
export async function readAsset(name: string): Promise<Uint8Array | null> {
  const candidates = [
    [folder, path.join(folder, name)],
    [builtFolder, path.join(root, "dist", name)],
  ] as const;
  for (const [place, file] of candidates) {
    const content = isInside(place, file) ? await readFile(file).catch(() => null) : null;
    if (content) return content;
  }
  return null;
}

export async function listAssets(): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)));
}
