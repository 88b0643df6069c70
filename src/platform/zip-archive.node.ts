import { crc32, deflateRawSync, inflateRawSync } from "node:zlib";

export interface ZipFile {
  /** The CRC-32 of the content, as the archive tells it. */
  readonly checksum: number;
  /** The length of the content, as the archive tells it. `read` fails when this or the checksum isn't true. */
  readonly size: number;
  read(): Buffer;
}

const END = 0x06054b50;
const ENTRY = 0x02014b50;
const LOCAL_FILE = 0x04034b50;
const STORED = 0;
const DEFLATED = 8;
/** The largest size of all files together: a small archive could fill the memory otherwise. */
const MOST_BYTES = 256 * 1024 * 1024;
const LARGEST_PIECE = 1024 * 1024;

/** The files of a zip archive by their path. Fails when it is damaged, or when a path would lead out of its folder. */
export function readZip(archive: Uint8Array): Map<string, ZipFile> {
  const files = new Map<string, ZipFile>();
  let total = 0;
  for (const [name, file] of listZip(archive)) {
    if (name.endsWith("/")) continue;
    if (!isInFolder(name)) throw new Error(`the archive has a file outside of it: ${name}`);
    total += file.size;
    if (total > MOST_BYTES) throw new Error("the archive is too large");
    files.set(name, file);
  }
  return files;
}

/**
 * Everything that a zip archive lists, unchecked: folders end in "/", and a path may lead out of the archive's folder.
 */
export function* listZip(archive: Uint8Array): Generator<[name: string, file: ZipFile]> {
  const bytes = Buffer.from(archive.buffer, archive.byteOffset, archive.length);
  const end = endOf(bytes);
  let at = bytes.readUInt32LE(end + 16);
  for (let left = bytes.readUInt16LE(end + 10); left > 0; left--) {
    if (bytes.readUInt32LE(at) !== ENTRY) throw new Error("the archive's list of files is damaged");
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map((place) => bytes.readUInt16LE(at + place));
    yield [bytes.toString("utf8", at + 46, at + 46 + nameLength!), fileAt(bytes, at)];
    at += 46 + nameLength! + extraLength! + commentLength!;
  }
}

/** The place of the last record, which says where the list of files begins; only a comment may follow it. */
function endOf(bytes: Buffer): number {
  for (let at = bytes.length - 22; at >= Math.max(0, bytes.length - 22 - 0xffff); at--) {
    if (bytes.readUInt32LE(at) === END) return at;
  }
  throw new Error("this is no zip archive");
}

function fileAt(bytes: Buffer, entry: number): ZipFile {
  const method = bytes.readUInt16LE(entry + 10);
  const isEncrypted = (bytes.readUInt16LE(entry + 8) & 1) === 1;
  const checksum = bytes.readUInt32LE(entry + 16);
  const packedSize = bytes.readUInt32LE(entry + 20);
  const size = bytes.readUInt32LE(entry + 24);
  const start = bytes.readUInt32LE(entry + 42);
  if (isEncrypted || (method !== STORED && method !== DEFLATED))
    throw new Error("the archive is packed in another way");
  return {
    checksum,
    size,
    read() {
      if (bytes.readUInt32LE(start) !== LOCAL_FILE) throw new Error("a file of the archive is damaged");
      const content = start + 30 + bytes.readUInt16LE(start + 26) + bytes.readUInt16LE(start + 28);
      return unpackFile(bytes.subarray(content, content + packedSize), { method, size, checksum });
    },
  };
}

/** A file's content, which must be what the archive says of it. */
export function unpackFile(packed: Buffer, told: { method: number; size: number; checksum: number }): Buffer {
  const { method, size, checksum } = told;
  // The limit can't be 0. A small file is unpacked five times as fast into one piece of its own size.
  const limits = { maxOutputLength: size || 1, chunkSize: Math.min(Math.max(size + 1, 64), LARGEST_PIECE) };
  const file = method === STORED ? packed : inflateRawSync(packed, limits);
  if (file.length !== size || crc32(file) !== checksum) throw new Error("a file of the archive is damaged");
  return file;
}

function isInFolder(name: string): boolean {
  return !/[\\:\0]/.test(name) && name.split("/").every((part) => part !== "" && part !== "." && part !== "..");
}

/** Packs files as a zip archive, by their path in it. */
export function packZip(files: Readonly<Record<string, string | Uint8Array>>): Uint8Array<ArrayBuffer> {
  const pieces: Buffer[] = [];
  const entries: Buffer[] = [];
  let at = 0;
  for (const [path, file] of Object.entries(files)) {
    const name = Buffer.from(path);
    const bytes = Buffer.from(file);
    const content = deflateRawSync(bytes);
    // Both records tell the same: version, flags, method, time, date, checksum, sizes and the length of the name.
    const facts = Buffer.alloc(26);
    facts.writeUInt16LE(20, 0);
    facts.writeUInt16LE(0x0800, 2);
    facts.writeUInt16LE(DEFLATED, 4);
    facts.writeUInt32LE(crc32(bytes), 10);
    facts.writeUInt32LE(content.length, 14);
    facts.writeUInt32LE(bytes.length, 18);
    facts.writeUInt16LE(name.length, 22);
    const rest = Buffer.alloc(14);
    rest.writeUInt32LE(at, 10);
    entries.push(signature(ENTRY), Buffer.from([20, 0]), facts, rest, name);
    const piece = Buffer.concat([signature(LOCAL_FILE), facts, name, content]);
    pieces.push(piece);
    at += piece.length;
  }
  const list = Buffer.concat(entries);
  const end = Buffer.alloc(18);
  end.writeUInt16LE(pieces.length, 4);
  end.writeUInt16LE(pieces.length, 6);
  end.writeUInt32LE(list.length, 8);
  end.writeUInt32LE(at, 12);
  return Buffer.concat([...pieces, list, signature(END), end]);
}

function signature(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}
