import { readdirSync } from "node:fs";
import path from "node:path";
import { decodeBase64Lenient } from "../../formats/base64.ts";
import { type JsonMembers, membersOf } from "../../formats/json.ts";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import { crxIdOfKey } from "../packages/crx-package.node.ts";
import type { ExtensionRoots } from "./extension-roots.node.ts";
import { installTimeOf } from "./install-package.node.ts";
import { kindOf, readJsonOrNull, readTextOrNull } from "./small-files.node.ts";

/** An extension that lies in the page engine's folder. */
export interface ExtensionAdminInfo {
  /** Null when neither its manifest nor the engine tells it. */
  readonly id: string | null;
  readonly dirName: string;
  readonly dirPath: string;
  readonly displayName: string;
  readonly enabled: boolean;
}

export interface AiSearchPage {
  readonly id: string;
  /** The page's path in the extension, with query and fragment. */
  readonly page: string;
  readonly url: string;
}

/** What the app knows of the extensions that are installed. */
export class ExtensionAdmin {
  readonly #roots: ExtensionRoots;
  readonly #scan: () => Promise<string>;
  #entries: readonly ExtensionAdminInfo[] = [];
  #idsByDir: ReadonlyMap<string, string> = new Map();

  /** `scan` brings the page engine in line with its folder and answers what it has, as JSON. */
  constructor(roots: ExtensionRoots, scan: () => Promise<string>) {
    this.#roots = roots;
    this.#scan = scan;
  }

  /** Sorted by name. */
  get entries(): readonly ExtensionAdminInfo[] {
    return this.#entries;
  }

  /** The ids of all extensions that the page engine runs. */
  get runningIds(): ReadonlySet<string> {
    return new Set(this.#idsByDir.values());
  }

  async reload(): Promise<void> {
    this.#idsByDir = new Map();
    try {
      const running = JSON.parse(await this.#scan()) as readonly { id: string; dir: string; retired: boolean }[];
      const known = running.filter(({ retired }) => !retired).map(({ id, dir }) => [path.basename(dir), id] as const);
      this.#idsByDir = new Map(known);
    } catch (error) {
      // The page engine may just be starting again: whoever misses an extension looks once more.
      debugPrint(`extension admin list: ${errorText(error)}`);
    }
    const disabled = readDisabled(this.#roots.state);
    const names = readdirSync(this.#roots.plugins).filter((name) => !/^\.|\.new$/.test(name));
    this.#entries = names
      .map((name) => path.join(this.#roots.plugins, name))
      .filter((folder) => kindOf(folder) === "directory" && kindOf(path.join(folder, "manifest.json")) === "file")
      .map((folder) => this.#read(folder, disabled))
      .sort(
        (a, b) => compare(a.displayName.toLowerCase(), b.displayName.toLowerCase()) || compare(a.dirName, b.dirName),
      );
  }

  /** The page that a trusted plugin offers for the AI search; of several that which was installed first. */
  findAiSearchPage(trustedIds: ReadonlySet<string>): AiSearchPage | null {
    const pages = this.#entries.flatMap(({ id, dirPath, enabled }) => {
      const page = id !== null && enabled && trustedIds.has(id) ? readAiSearchSurface(dirPath) : null;
      return page === null ? [] : { id: id!, page, installedAt: installTimeOf(dirPath) };
    });
    const [first] = pages.sort((a, b) => a.installedAt - b.installedAt);
    return first ? { id: first.id, page: first.page, url: `chrome-extension://${first.id}/${first.page}` } : null;
  }

  #read(dirPath: string, disabled: ReadonlySet<string>): ExtensionAdminInfo {
    const dirName = path.basename(dirPath);
    const manifest = readObject(path.join(dirPath, "manifest.json"));
    return {
      id: manifest && (extensionIdFromKey(manifest.key) ?? this.#idsByDir.get(dirName) ?? null),
      dirName,
      dirPath,
      displayName: (manifest && readManifestName(dirPath, manifest)) || dirName,
      enabled: !disabled.has(dirName),
    };
  }
}

/** The id that follows from the key in a manifest. */
export function extensionIdFromKey(key: unknown): string | null {
  const bytes = typeof key === "string" ? decodeBase64Lenient(key) : null;
  return bytes && crxIdOfKey(bytes);
}

/** The extension's name in the first language that it has of ours; "" without a name. */
export function readManifestName(folder: string, { name, default_locale: own }: JsonMembers): string {
  if (typeof name !== "string") return "";
  const wanted = /^__MSG_(.+)__$/.exec(name)?.[1]?.toLowerCase();
  if (wanted === undefined) return name;
  for (const locale of ["zh_CN", "zh", own, "en", "en_US"]) {
    if (typeof locale !== "string" || !/^\w+$/.test(locale)) continue;
    const messages = Object.entries(readObject(path.join(folder, "_locales", locale, "messages.json")) ?? {});
    const text = messages.findLast(([key, value]) => key.toLowerCase() === wanted && messageOf(value) !== null);
    if (text) return messageOf(text[1])!;
  }
  return name;
}

/** The page of the AI search that a plugin names in "ovplugin.json". Null unless that is a file in its folder. */
export function readAiSearchSurface(folder: string): string | null {
  const surfaces = readObject(path.join(folder, "ovplugin.json"))?.surfaces;
  const surface = (Array.isArray(surfaces) ? (surfaces as readonly (JsonMembers | null)[]) : []).find(
    (item) => item?.id === "page" && item.page_id === "ai-search",
  );
  const page = surface?.page;
  if (typeof page !== "string") return null;
  const parts = page
    .replace(/[?#].*/s, "")
    .replaceAll("\\", "/")
    .split("/");
  if (parts[0] === "" || parts[0]!.includes(":") || parts.includes("..")) return null;
  return kindOf(path.join(folder, ...parts)) === "file" ? page : null;
}

function readDisabled(file: string): ReadonlySet<string> {
  const text = readTextOrNull(file);
  try {
    const { disabled } = (text === null ? {} : JSON.parse(text)) as { disabled?: readonly string[] };
    if (disabled && !Array.isArray(disabled)) throw new Error('"disabled" is no list');
    return new Set(disabled);
  } catch (error) {
    debugPrint(`extension admin state: ${errorText(error)}`);
    return new Set();
  }
}

function readObject(file: string): JsonMembers | null {
  return membersOf(readJsonOrNull(file));
}

function messageOf(value: unknown): string | null {
  const message = (value as { message?: unknown } | null)?.message;
  return typeof message === "string" ? message : null;
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
