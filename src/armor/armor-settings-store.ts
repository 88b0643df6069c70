import { JsonFileStore, type JsonFileStoreOptions } from "../data/json-file-store.ts";
import { decodeUtf8 } from "../formats/utf8.ts";
import type { Files } from "../platform/files.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { delay } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { ArmorIdentity } from "./armor-identity.ts";
import { ArmorSettings } from "./armor-settings.ts";
import { isValidFixedIdentity } from "./parse-identity-values.ts";

export type ArmorFileOptions = JsonFileStoreOptions & { readonly files: Files };

const RETRY_MS = 200;
const MOST_BACKUPS = 999;

/**
 * Holds the armor's settings and saves every change.
 *
 * A file that can't be read, was written by a later version or is broken and can't be put aside stays as it is: nothing
 * is changed then.
 */
export class ArmorSettingsStore extends ChangeNotifier {
  readonly settings: ArmorSettings;
  readonly #file: JsonFileStore;
  /** The version of the browser that all identities show. */
  readonly engineMajorVersion: number;
  readonly readOnly: boolean;
  #snapshot: ArmorSettings | null = null;

  constructor(settings: ArmorSettings, file: JsonFileStore, engineMajorVersion: number, readOnly: boolean) {
    super();
    this.settings = settings;
    this.#file = file;
    this.engineMajorVersion = engineMajorVersion;
    this.readOnly = readOnly || settings.newerSchema;
  }

  /** The present settings: the same object until one of them changes. */
  get snapshot(): ArmorSettings {
    this.#snapshot ??= this.settings.frozenCopy();
    return this.#snapshot;
  }

  /** Whether `mutation` was allowed and has changed something. */
  update(mutation: (settings: ArmorSettings) => boolean): boolean {
    if (this.readOnly || !mutation(this.settings)) return false;
    this.save();
    return true;
  }

  /** Adds a made-up device; answers the id that it has got, or null when it can't be one. */
  addIdentity(identity: ArmorIdentity): string | null {
    if (!isValidFixedIdentity(identity)) return null;
    let id = identity.id;
    for (let count = 2; this.settings.identityById(id); count++) id = `${identity.id}-${count}`;
    return this.update((settings) => settings.appendIdentity(identity.copyWith({ id }))) ? id : null;
  }

  save(): void {
    this.#snapshot = null;
    // At once: settings change rarely, and the app may end before a delayed write.
    if (!this.readOnly) void this.#file.flush(() => this.settings.toJson());
    this.notify();
  }
}

/** Reads and repairs the settings; a broken file is put aside first. */
export async function readArmorSettings(
  path: string,
  engineMajorVersion: number,
  options: ArmorFileOptions,
): Promise<ArmorSettingsStore> {
  const open = (settings: ArmorSettings, readOnly: boolean) =>
    new ArmorSettingsStore(settings, new JsonFileStore(path, options), engineMajorVersion, readOnly);
  let text: string | null;
  try {
    text = await readText(path, options).catch(async (error: unknown) => {
      debugPrint(`armor settings are read again: ${errorText(error)}`);
      await delay(options.clock, RETRY_MS);
      return readText(path, options);
    });
  } catch (error) {
    debugPrint(`armor settings can't be read, and stay as they are: ${errorText(error)}`);
    return open(ArmorSettings.fromJson(null), true);
  }
  if (text === null) return open(ArmorSettings.fromJson(null), false);
  const settings = ArmorSettings.fromJson(parse(text));
  if (!settings.repaired || settings.newerSchema) return open(settings, false);
  try {
    await backupSettingsFile(path, options.files);
    return open(settings, false);
  } catch (error) {
    debugPrint(`broken armor settings can't be put aside, and stay as they are: ${errorText(error)}`);
    return open(settings, true);
  }
}

/** Null when there is no such file. */
async function readText(path: string, { files }: ArmorFileOptions): Promise<string | null> {
  if ((await files.info(path)) === null) return null;
  const text = decodeUtf8(await files.read(path));
  if (text === null) throw new PlatformCallError("failed", `${path} isn't UTF-8`);
  return text;
}

/** Text that isn't JSON is answered as it is: the reader of the settings takes any text for a broken document. */
function parse(text: string): unknown {
  try {
    return JSON.parse(text) ?? text;
  } catch {
    return text;
  }
}

/** Copies the file beside itself, unless one of the copies there has the same bytes. */
async function backupSettingsFile(path: string, files: Files): Promise<void> {
  const bytes = await files.read(path);
  for (let count = 1; count <= MOST_BACKUPS; count++) {
    const backup = `${path}.bak${count === 1 ? "" : count}`;
    const info = await files.info(backup);
    if (info === null) return files.writeAtomic(backup, bytes);
    if (info.kind !== "file" || info.size !== bytes.length) continue;
    const other = await files.read(backup);
    if (other.every((byte, at) => byte === bytes[at])) return;
  }
  throw new PlatformCallError("failed", "too many backups");
}
