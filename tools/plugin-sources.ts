import { readdir, readFile } from "node:fs/promises";
import path from "node:path";

const root = path.dirname(import.meta.dirname);

/** Where the plugins that ship with the app are packed, as NAME.crx beside NAME.ticket.json. */
export const packedPlugins = path.join(root, "assets", "plugins");

/** What each of them is packed from, by its name. */
export const pluginSources: Readonly<Record<string, string>> = {
  "ai-search": path.join(root, "src", "extensions", "ai-search"),
};

/** All files of a folder by their paths in it. */
export async function readSources(folder: string): Promise<Readonly<Record<string, Uint8Array>>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name));
  const read = files.sort().map(async (file) => [path.relative(folder, file), await readFile(file)] as const);
  return Object.fromEntries(await Promise.all(read));
}
