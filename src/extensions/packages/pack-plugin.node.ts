/*
 * Builds signed plugin packages in the layout that `readCrx3` opens, and the tickets that vouch
 * for them. The order is fixed: the files are zipped, the archive is signed into a package, and
 * the ticket then names the hash of the finished package. Package and ticket are signed with
 * different keys.
 */
import { createHash, createPublicKey, type KeyObject, sign } from "node:crypto";
import { packZip } from "../../platform/zip-archive.node.ts";
import { CRX_MAGIC, crxFields, crxIdOfKey, signedMessageOf } from "./crx-package.node.ts";
import { keyIdOf, sha256Of, TICKET_SCHEMA } from "./plugin-verifier.node.ts";

/** The private keys that sign packages (P-256) and tickets (Ed25519). */
export interface PluginKeys {
  readonly package: KeyObject;
  readonly tickets: KeyObject;
}

export interface PackedPlugin {
  readonly crxId: string;
  readonly crx: Buffer;
  readonly ticket: Buffer;
}

/** Makes a plugin of its files, as the app ships it and as updates bring it: the package, and the ticket for it. */
export function packPlugin(files: Readonly<Record<string, string | Uint8Array>>, keys: PluginKeys): PackedPlugin {
  const crx = packCrx(packZip(files), keys.package);
  const crxId = crxIdOfKey(publicBytesOf(keys.package));
  // The hash covers the header, too. ECDSA signatures differ each time, so packing the same files
  // again needs a new ticket.
  return { crxId, crx, ticket: signTicket({ crxId, packageSha256: sha256Of(crx) }, keys.tickets) };
}

export function packCrx(archive: Uint8Array, key: KeyObject): Buffer {
  const publicKey = publicBytesOf(key);
  // The id in raw form; `readCrx3` looks for a proof whose key hashes to it.
  const signedData = protoField(crxFields.id, createHash("sha256").update(publicKey).digest().subarray(0, 16));
  const signature = sign("sha256", signedMessageOf(signedData, archive), key);
  const proof = Buffer.concat([protoField(crxFields.key, publicKey), protoField(crxFields.signature, signature)]);
  // The proof goes into the ECDSA field, so an RSA key here would give a package that
  // `crxProofVerifierFor` refuses.
  const header = Buffer.concat([protoField(crxFields.ecdsaProof, proof), protoField(crxFields.signedData, signedData)]);
  // Magic at 0, version at 4, header length at 8, both numbers little-endian; the archive follows
  // the header.
  const start = Buffer.alloc(12);
  start.write(CRX_MAGIC, "latin1");
  start.writeUInt32LE(3, 4);
  start.writeUInt32LE(header.length, 8);
  return Buffer.concat([start, header, archive]);
}

export function signTicket(
  claim: { crxId: string; packageSha256: string; environment?: string },
  key: KeyObject,
): Buffer {
  const { crxId, packageSha256, environment = "production" } = claim;
  const lines = [TICKET_SCHEMA, `environment=${environment}`, `crxId=${crxId}`, `packageSha256=${packageSha256}`];
  // These exact bytes are signed; the ticket carries them as base64.
  const payload = Buffer.from(lines.join("\n"));
  const ticket = {
    schema: TICKET_SCHEMA,
    keyId: keyIdOf(anchorKeyOf(key)),
    payload: payload.toString("base64"),
    signature: sign(null, payload, key).toString("base64"),
  };
  return Buffer.from(`${JSON.stringify(ticket, null, 2)}\n`);
}

/** The public half of the private key that signs tickets: 32 bytes, as the brand pack names it. */
export function anchorKeyOf(key: KeyObject): Uint8Array {
  // For an Ed25519 key, `x` is the raw public key.
  return Buffer.from(key.export({ format: "jwk" }).x!, "base64url");
}

/**
 * The id is a hash of this exact encoding, so another export format would change it.
 */
export function publicBytesOf(key: KeyObject): Uint8Array {
  return createPublicKey(key).export({ format: "der", type: "spki" });
}

export function protoField(number: number, bytes: Uint8Array): Buffer {
  // The 2 marks a field whose length is written before its bytes.
  return Buffer.concat([varint(number * 8 + 2), varint(bytes.length), bytes]);
}

/**
 * Writes seven bits a byte, lowest first, adding 128 while more follow: 80002, the tag of field
 * 10000, becomes 82 f1 04.
 */
function varint(value: number): Buffer {
  const bytes: number[] = [];
  for (let rest = value; ; rest = Math.floor(rest / 128)) {
    if (rest < 128) return Buffer.from([...bytes, rest]);
    bytes.push((rest % 128) + 128);
  }
}
