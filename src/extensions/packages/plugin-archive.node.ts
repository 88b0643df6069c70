import { JsonObject } from "../../formats/json.ts";
import { unpackFile } from "../../platform/zip-archive.node.ts";
import { PluginRejected } from "./plugin-rejected.ts";
import { decodeStrictJson } from "./strict-json.ts";

export interface PluginArchive {
  readonly manifest: JsonObject;
  /** What the plugin tells the app about itself; null without "ovplugin.json". */
  readonly pluginFile: JsonObject | null;
}

interface ArchiveEntry {
  readonly name: string;
  readonly method: number;
  readonly checksum: number;
  readonly size: number;
  /** Where its part of the archive begins, its data begins, and both end. */
  readonly start: number;
  readonly dataStart: number;
  readonly dataEnd: number;
}

/** What a package may hold, so that a small one fills neither memory nor disk. */
export const MAX_FILES = 10_000;
export const MAX_UNPACKED_BYTES = 500 * 1024 * 1024;
const MAX_JSON_BYTES = 1024 * 1024;

const LOCAL_FILE = 0x04034b50;
const ENTRY = 0x02014b50;
const END = 0x06054b50;
const END_LENGTH = 22;
const ENTRY_LENGTH = 46;
const LOCAL_LENGTH = 30;
const IN_ZIP64 = 0xffffffff;

/**
 * Checks an archive down to the last byte of its files, so that every reader finds the same in it: nothing hidden before,
 * between or behind them, and no names that some system reads differently.
 */
export function readPluginArchive(archive: Buffer): PluginArchive {
  const entries = readEntries(archive);
  const lowerNames = new Map(entries.map((entry) => [entry.name.toLowerCase(), entry]));
  const read = (entry: ArchiveEntry) => readContent(archive, entry);
  for (const entry of entries) {
    read(entry);
    if (entry.name.endsWith("/") && entry.size > 0) throw refusal("directory with content");
  }
  refuseFilesAsFolders([...lowerNames.keys()]);

  function readJson(name: string): JsonObject | null {
    const entry = lowerNames.get(name);
    if (!entry) return null;
    if (entry.name !== name) throw refusal(`${name} name`);
    if (entry.size > MAX_JSON_BYTES) throw refusal(`${name} too large`);
    let value: unknown;
    try {
      value = decodeStrictJson(read(entry));
    } catch {
      throw refusal(`${name} json`);
    }
    if (!(value instanceof JsonObject)) throw refusal(`${name} object`);
    return value;
  }

  const manifest = readJson("manifest.json");
  if (!manifest) throw refusal("no manifest");
  if (manifest.get("manifest_version") !== 3n) throw refusal("manifest version");
  if (manifest.has("key")) throw refusal("manifest key");
  return { manifest, pluginFile: readJson("ovplugin.json") };
}

function refusal(detail: string): PluginRejected {
  return new PluginRejected("pkgFormatInvalid", detail);
}

function readEntries(archive: Buffer): readonly ArchiveEntry[] {
  if (archive.length < 26) throw refusal("too short");
  if (archive.readUInt32LE(0) !== LOCAL_FILE) throw refusal("start");
  const end = archive.length - END_LENGTH;
  if (archive.readUInt32LE(end) !== END) throw refusal("eocd");
  // The numbers of two disks.
  if (archive.readUInt32LE(end + 4) !== 0) throw refusal("multi disk");
  const count = archive.readUInt16LE(end + 10);
  const listSize = archive.readUInt32LE(end + 12);
  const listStart = archive.readUInt32LE(end + 16);
  if (archive.readUInt16LE(end + 20) !== 0) throw refusal("comment");
  if (count === 0xffff || listSize === IN_ZIP64 || listStart === IN_ZIP64) throw refusal("zip64");
  if (archive.readUInt16LE(end + 8) !== count) throw refusal("count");
  if (listStart + listSize !== end) throw refusal("central directory");
  if (count > MAX_FILES) throw refusal("too many entries");

  const entries: ArchiveEntry[] = [];
  const names = new Set<string>();
  let at = listStart;
  let total = 0;
  for (let i = 0; i < count; i++) {
    const { entry, next } = readEntry(archive, { at, listStart, listEnd: end, names });
    total += entry.size;
    if (total > MAX_UNPACKED_BYTES) throw refusal("too large");
    names.add(entry.name.toLowerCase());
    entries.push(entry);
    at = next;
  }
  if (at !== end) throw refusal("central directory");
  const inOrder = entries.toSorted((a, b) => a.start - b.start);
  if (inOrder.some(({ start }, i) => i > 0 && start < inOrder[i - 1]!.dataEnd)) throw refusal("overlap");
  return entries;
}

/** One line of the archive's list of files, with the head that the file has of its own. */
function readEntry(
  archive: Buffer,
  list: { at: number; listStart: number; listEnd: number; names: ReadonlySet<string> },
): { entry: ArchiveEntry; next: number } {
  const { at, listStart, listEnd, names } = list;
  if (at + ENTRY_LENGTH > listEnd || archive.readUInt32LE(at) !== ENTRY) throw refusal("central entry");
  const nameEnd = at + ENTRY_LENGTH + archive.readUInt16LE(at + 28);
  const next = nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32);
  if (next > listEnd) throw refusal("central entry");
  const checksum = archive.readUInt32LE(at + 16);
  const packedSize = archive.readUInt32LE(at + 20);
  const size = archive.readUInt32LE(at + 24);
  const start = archive.readUInt32LE(at + 42);
  if ([packedSize, size, start].includes(IN_ZIP64)) throw refusal("zip64");
  const nameBytes = archive.subarray(at + ENTRY_LENGTH, nameEnd);
  if (nameBytes.some((byte) => byte < 0x20 || byte > 0x7e)) throw refusal("name ascii");
  const name = nameBytes.toString("latin1");
  if (!isSafeArchivePath(name)) throw refusal(`name: ${name}`);
  if (archive.readUInt16LE(at + 8) & 1) throw refusal("encrypted");
  const method = archive.readUInt16LE(at + 10);
  if (method !== 0 && method !== 8) throw refusal("method");
  if (((archive.readUInt32LE(at + 38) >>> 16) & 0xf000) === 0xa000) throw refusal("symlink");
  if (names.has(name.toLowerCase())) throw refusal(`duplicate: ${name}`);

  const localNameStart = start + LOCAL_LENGTH;
  if (localNameStart > listStart || archive.readUInt32LE(start) !== LOCAL_FILE) throw refusal("local header");
  const localNameEnd = localNameStart + archive.readUInt16LE(start + 26);
  const dataStart = localNameEnd + archive.readUInt16LE(start + 28);
  const dataEnd = dataStart + packedSize;
  if (dataEnd > listStart) throw refusal("local data");
  if (archive.readUInt16LE(start + 8) !== method) throw refusal("method");
  if (!archive.subarray(localNameStart, localNameEnd).equals(nameBytes)) throw refusal("local name");
  return { entry: { name, method, checksum, size, start, dataStart, dataEnd }, next };
}

function readContent(archive: Buffer, { name, dataStart, dataEnd, ...told }: ArchiveEntry): Buffer {
  try {
    return unpackFile(archive.subarray(dataStart, dataEnd), told);
  } catch {
    throw refusal(`content: ${name}`);
  }
}

/** No name may be a file's and a folder's at once. */
function refuseFilesAsFolders(names: readonly string[]): void {
  // With the least of all letters in place of the slash, a folder's first file comes right after the folder's name.
  const sorted = names.map((name) => name.replaceAll("/", "\0")).sort();
  const isFolder = (name: string, i: number) => !name.endsWith("\0") && sorted[i + 1]?.startsWith(`${name}\0`);
  if (sorted.some(isFolder)) throw refusal("file and dir");
}

/** Whether a name leads to the same place below a folder on every file system. */
export function isSafeArchivePath(name: string): boolean {
  if (/[\\:<>"|?*~]/.test(name)) return false;
  return name
    .replace(/\/$/, "")
    .split("/")
    .every((part) => part !== "" && !/[. ]$/.test(part) && !/^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(part));
}
