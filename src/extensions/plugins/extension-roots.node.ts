import { lstatSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";

/** Where the app keeps extensions, and what it remembers of them. */
export class ExtensionRoots {
  /** What the page engine loads: each extension in a folder named by its id. */
  readonly plugins: string;
  /** The packages that ship with the app. */
  readonly preinstalled: string;
  readonly index: string;
  readonly state: string;
  readonly retiredDone: string;
  readonly retiredTrash: string;
  /** Packages that wait for the next start, each beside its ticket, and where they are written before. */
  readonly updates: string;
  readonly unfinishedUpdates: string;
  readonly updatesChecked: string;

  constructor(appDirectory: string) {
    const at = (name: string) => path.join(appDirectory, name);
    this.plugins = at("plugins");
    this.preinstalled = at("preinstalled");
    this.index = at("preinstalled-index.json");
    this.state = at("extensions-state.json");
    this.retiredDone = at("retired-done.json");
    this.retiredTrash = at("extensions-retired-trash");
    this.updates = at("extensions-updates");
    this.unfinishedUpdates = at("extensions-updates-tmp");
    this.updatesChecked = at("extensions-updates-checked.json");
  }

  folderOf(id: string): string {
    return path.join(this.plugins, id);
  }
}

export type PathKind = "directory" | "file" | "link" | "other";

/** What lies there, a link being a link whatever it leads to; null when there is nothing. */
export function kindOf(place: string): PathKind | null {
  const stats = lstatSync(place, { throwIfNoEntry: false });
  if (!stats) return null;
  if (stats.isDirectory()) return "directory";
  if (stats.isFile()) return "file";
  return stats.isSymbolicLink() ? "link" : "other";
}

/** The text of a small file; null when it can't be read. */
export function readTextOrNull(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}

/** Null when there is no such file, or it isn't JSON. */
export function readJsonOrNull(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}

/** Writes a file as a whole or not at all, whatever happens meanwhile. `unfinished` lies on the same disk. */
export function writeWhole(file: string, content: string | Uint8Array, unfinished = `${file}.tmp`): void {
  mkdirSync(path.dirname(unfinished), { recursive: true });
  writeFileSync(unfinished, content, { flush: true });
  renameSync(unfinished, file);
}
