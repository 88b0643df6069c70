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
