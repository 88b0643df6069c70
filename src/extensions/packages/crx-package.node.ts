import { createHash, createPublicKey, type KeyObject, verify } from "node:crypto";
import { DerReader } from "./der-reader.ts";
import { PluginRejected } from "./plugin-rejected.ts";
import { readProtoFields } from "./proto-fields.ts";

/** An extension as it travels: its files in a zip archive, behind a header with signatures. */
export interface Crx3Package {
  /** 32 letters from a to p that follow from the key. */
  readonly crxId: string;
  readonly publicKey: Uint8Array;
  readonly archive: Buffer;
}

type ProofKind = "rsa" | "ecdsa";

interface Proof {
  readonly kind: ProofKind;
  readonly key: Uint8Array;
  readonly signature: Uint8Array;
}

export const CRX_MAGIC = "Cr24";
/** The header's fields, and those of the messages in it. */
export const crxFields = { rsaProof: 2, ecdsaProof: 3, signedData: 10_000, key: 1, signature: 2, id: 1 } as const;
/**
 * The marks at the end of a zip archive. The header may hold none of them: readers that look for one from the front
 * would find another archive there.
 */
const archiveEnds = ["PK\x05\x06", "PK\x06\x07", "PK\x06\x06"];
const RSA = "1.2.840.113549.1.1.1";
const ECDSA = "1.2.840.10045.2.1";
/** P-256, P-384 and P-521. */
const curves: readonly string[] = ["1.2.840.10045.3.1.7", "1.3.132.0.34", "1.3.132.0.35"];

/** Opens a package. Every one of its proofs must hold, not only the one whose key gives the id. */
export function readCrx3(bytes: Uint8Array): Crx3Package {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const refuse = (detail: string) => new PluginRejected("crxHeaderInvalid", detail);
  if (file.length < 12 || file.toString("latin1", 0, 4) !== CRX_MAGIC) throw refuse("magic");
  if (file.readUInt32LE(4) !== 3) throw refuse("version");
  const start = 12 + file.readUInt32LE(8);
  if (start > file.length) throw refuse("header length");
  const header = file.subarray(12, start);
  if (archiveEnds.some((end) => header.includes(end, 0, "latin1"))) throw refuse("eocd");

  const { proofs, signedData } = readHeader(header);
  const crxId = crxIdFromBytes(fieldsOf(signedData).get(crxFields.id) ?? new Uint8Array());
  let publicKey: Uint8Array | null = null;
  const checks = proofs.map(({ kind, key, signature }) => {
    const holds = crxProofVerifierFor(kind, key);
    if (crxId !== "" && crxIdOfKey(key) === crxId) publicKey ??= Uint8Array.from(key);
    return (message: Uint8Array) => holds(message, signature);
  });
  if (!publicKey) throw new PluginRejected("crxProofMissing");
  const archive = file.subarray(start);
  const message = signedMessageOf(signedData, archive);
  if (!checks.every((holds) => holds(message))) throw new PluginRejected("crxSigInvalid");
  return { crxId, publicKey, archive };
}

/** What the signatures of a package are made over. */
export function signedMessageOf(signedData: Uint8Array, archive: Uint8Array): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32LE(signedData.length);
  return Buffer.concat([Buffer.from("CRX3 SignedData\0"), length, signedData, archive]);
}

/** Writes 16 bytes as an extension's id; any other number of bytes is none, "". */
export function crxIdFromBytes(bytes: Uint8Array): string {
  if (bytes.length !== 16) return "";
  return bytes.toHex().replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
}

export function crxIdOfKey(publicKey: Uint8Array): string {
  return crxIdFromBytes(createHash("sha256").update(publicKey).digest().subarray(0, 16));
}

function readHeader(header: Uint8Array): { proofs: readonly Proof[]; signedData: Uint8Array } {
  const proofs: Proof[] = [];
  let signedData: Uint8Array = new Uint8Array();
  for (const [field, bytes] of readProtoFields(header)) {
    if (field === crxFields.signedData) signedData = bytes;
    if (field !== crxFields.rsaProof && field !== crxFields.ecdsaProof) continue;
    const parts = fieldsOf(bytes);
    proofs.push({
      kind: field === crxFields.rsaProof ? "rsa" : "ecdsa",
      key: parts.get(crxFields.key) ?? new Uint8Array(),
      signature: parts.get(crxFields.signature) ?? new Uint8Array(),
    });
  }
  return { proofs, signedData };
}

function fieldsOf(message: Uint8Array): ReadonlyMap<number, Uint8Array> {
  return new Map(readProtoFields(message));
}

/** Checks signatures of one key. The key must be written in the one exact way: Node itself accepts others, too. */
export function crxProofVerifierFor(
  kind: ProofKind,
  key: Uint8Array,
): (message: Uint8Array, signature: Uint8Array) => boolean {
  let publicKey: KeyObject;
  try {
    const outer = new DerReader(key);
    const info = outer.sequence();
    outer.end();
    const algorithm = info.sequence();
    const value = info.bitString();
    info.end();
    publicKey = kind === "rsa" ? rsaKeyOf(algorithm, value) : ecKeyOf(algorithm, value, key);
  } catch (error) {
    throw error instanceof PluginRejected ? error : new PluginRejected("crxKeyInvalid", "spki");
  }
  return (message, signature) => {
    try {
      return verify("sha256", message, publicKey, signature);
    } catch {
      // A key too small for any signature, for example.
      return false;
    }
  };
}

function rsaKeyOf(algorithm: DerReader, value: Uint8Array): KeyObject {
  if (algorithm.objectIdentifier() !== RSA) throw new PluginRejected("crxKeyInvalid", "rsa slot");
  if (!algorithm.isAtEnd) algorithm.null();
  algorithm.end();
  const outer = new DerReader(value);
  const numbers = outer.sequence();
  outer.end();
  const [modulus, exponent] = [numbers.integer(), numbers.integer()];
  numbers.end();
  if (modulus >= 1n << 16_384n || exponent >= 1n << 33n || exponent < 3n) {
    throw new PluginRejected("crxKeyInvalid", "rsa size");
  }
  return createPublicKey({ key: Buffer.from(value), format: "der", type: "pkcs1" });
}

function ecKeyOf(algorithm: DerReader, value: Uint8Array, key: Uint8Array): KeyObject {
  if (algorithm.objectIdentifier() !== ECDSA) throw new PluginRejected("crxKeyInvalid", "ecdsa slot");
  const curve = algorithm.objectIdentifier();
  algorithm.end();
  if (!curves.includes(curve)) throw new PluginRejected("crxKeyInvalid", "curve");
  // The point at infinity, which Node takes: anybody could sign for it.
  if (value.length === 1) throw new PluginRejected("crxKeyInvalid", "point");
  try {
    return createPublicKey({ key: Buffer.from(key), format: "der", type: "spki" });
  } catch {
    throw new PluginRejected("crxKeyInvalid", "point");
  }
}
