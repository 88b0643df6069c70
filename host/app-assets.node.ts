import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { isInside } from "./is-inside.node.ts";

const folder = path.join(path.dirname(import.meta.dirname), "assets");

/** An asset that ships with the app, by its path in the assets folder; null when there is none. */
export async function readAsset(name: string): Promise<Uint8Array | null> {
  const file = path.join(folder, name);
  return isInside(folder, file) ? readFile(file).catch(() => null) : null;
}

export async function listAssets(): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)));
}
