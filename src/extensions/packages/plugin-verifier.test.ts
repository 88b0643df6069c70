/*
 * Checks tickets and packages by altering valid ones and expecting the exact rejection. Ticket
 * cases run through `PluginVerifier`; `ticketFor` signs odd payloads properly, so that they get
 * past the signature check to the rule they are meant to break. Package cases go straight to
 * `readCrx3`, many with packages that `crxOf` builds field by field around one small archive. The
 * last test joins both halves, with a good ticket for a package whose archive is refused.
 */
import assert from "node:assert/strict";
import { generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import { test } from "node:test";
import { packZip } from "../../platform/zip-archive.node.ts";
import { crxFields, crxIdOfKey, readCrx3, signedMessageOf } from "./crx-package.node.ts";
import { packCrx, protoField, publicBytesOf, signTicket } from "./pack-plugin.node.ts";
import type { PluginTrustAnchor } from "./plugin-brand.ts";
import { PluginVerifier, sha256Of } from "./plugin-verifier.node.ts";
import { anchorOf, newPluginKeys, packTestPlugin } from "./test-plugins.node.ts";

const keys = newPluginKeys();
const others = newPluginKeys();
const plugin = packTestPlugin(keys, "1.2");
const verifier = new PluginVerifier([anchorOf(keys)]);
/**
 * The constructor of `PluginRejected` puts a space before the detail even when that is empty, so
 * expected texts without a detail end in a space.
 */
const rejected = (text: string) => ({ message: `PluginRejected(${text})` });

test("a package with its ticket is accepted, and an anchor that is there twice is not", () => {
  const { crxId, manifest } = verifier.verifyTicket(plugin.ticket, plugin.crx);
  assert.deepEqual([crxId, manifest.get("version")], [plugin.crxId, "1.2"]);
  assert.throws(() => new PluginVerifier([anchorOf(keys), anchorOf(keys, { revoked: true })]), /duplicate/);
});

type Ticket = Record<"schema" | "keyId" | "payload" | "signature", string>;

/** Signed by the right key, whatever it says. */
function ticketFor(payload: string): Partial<Ticket> {
  // Latin-1 writes one byte per character, so "\xe9" becomes the single byte 0xE9, which isn't
  // valid UTF-8, while a payload in ASCII stays as it is.
  const bytes = Buffer.from(payload, "latin1");
  return { payload: bytes.toString("base64"), signature: sign(null, bytes, keys.tickets).toString("base64") };
}

const good = JSON.parse(plugin.ticket.toString()) as Ticket;
const payload = Buffer.from(good.payload, "base64").toString();
const signature = Buffer.from(good.signature, "base64");
/** The same signature with the order of the group added to its number: some readers take it for another valid one. */
const order = 2n ** 252n + 27742317777372353535851937790883648493n;
/**
 * The last 32 bytes are a number with its lowest byte first, hence the reversal. `Buffer.from`
 * copies them, because `reverse` works in place and would spoil `signature`. The sum stays below
 * 2^254, so it still fits in 64 hex digits.
 */
const scalar = BigInt(`0x${Buffer.from(signature.subarray(32)).reverse().toString("hex")}`) + order;
const twin = Buffer.concat([
  signature.subarray(0, 32),
  Buffer.from(scalar.toString(16).padStart(64, "0"), "hex").reverse(),
]);

/**
 * `changes` is either the ticket's whole text or members laid over the good ticket. A member set
 * to undefined vanishes in `JSON.stringify`, so the case with "keyID" still has four members and
 * fails for the missing name. The 86 letters and "==" decode to 64 bytes, which gets the forged
 * signature past the length check. For another package, the last digit of the digest becomes a
 * different valid digit, so the payload stays well-formed and only the comparison of digests can
 * refuse it.
 */
const tickets: [what: string, changes: object | string, expected: string, anchor?: Partial<PluginTrustAnchor>][] = [
  ["that is no JSON", "{", "TICKET_MALFORMED json"],
  ["with a byte-order mark", `\uFEFF${JSON.stringify(good)}`, "TICKET_MALFORMED json"],
  ["with a fifth member", { comment: "" }, "TICKET_MALFORMED fields"],
  ["with a number for a text", { keyId: 1 }, "TICKET_MALFORMED fields"],
  ["without a needed member", { keyId: undefined, keyID: good.keyId }, "TICKET_MALFORMED fields"],
  ["in base64 with a line break", { payload: `${good.payload}\n` }, "TICKET_MALFORMED base64"],
  ["in base64 without its end", { signature: good.signature.slice(0, -2) }, "TICKET_MALFORMED base64"],
  ["with half a signature", { signature: signature.subarray(1).toString("base64") }, "TICKET_MALFORMED signature"],
  ["of another schema", { schema: "ovplugin-ticket/2" }, "SCHEMA_UNSUPPORTED "],
  ["of an unknown key", { keyId: good.keyId.toUpperCase() }, "KEY_UNKNOWN "],
  ["of a key for development", {}, "KEY_UNKNOWN ", { environments: ["development"] }],
  ["of a revoked key, forged or not", { signature: "A".repeat(86).concat("==") }, "KEY_REVOKED ", { revoked: true }],
  [
    "with another signature",
    { signature: sign(null, Buffer.from("x"), keys.tickets).toString("base64") },
    "SIG_INVALID ",
  ],
  ["with a signature's twin", { signature: twin.toString("base64") }, "SIG_INVALID "],
  [
    "that says something else than was signed",
    { payload: Buffer.from(`${payload}0`).toString("base64") },
    "SIG_INVALID ",
  ],
  ["with a payload in Latin-1", ticketFor("\xe9"), "PAYLOAD_MALFORMED utf-8"],
  ["with a payload behind a byte-order mark", ticketFor("\xef\xbb\xbf\xe9"), "PAYLOAD_MALFORMED bom"],
  ["with Windows lines", ticketFor(payload.replaceAll("\n", "\r\n")), "PAYLOAD_MALFORMED bom or cr"],
  ["with a payload of another schema", ticketFor("x"), "SCHEMA_UNSUPPORTED "],
  ["with a line more", ticketFor(`${payload}\n`), "PAYLOAD_MALFORMED fields"],
  ["with lines in another order", ticketFor(payload.replace(/(crx.*)\n(.*)/, "$2\n$1")), "PAYLOAD_MALFORMED fields"],
  ["with an odd digest", ticketFor(payload.replace(/.$/, "F")), "PAYLOAD_MALFORMED value"],
  ["for an odd id", ticketFor(payload.replace(/crxId=./, "crxId=z")), "PAYLOAD_MALFORMED value"],
  ["for development", ticketFor(payload.replace("production", "development")), "DOMAIN_MISMATCH "],
  [
    "for another package",
    ticketFor(payload.replace(/.$/, (digit) => (digit === "0" ? "1" : "0"))),
    "PKG_SHA_MISMATCH ",
  ],
  ["for another id", ticketFor(payload.replace(/crxId=.*/, `crxId=${"a".repeat(32)}`)), "CLAIM_MISMATCH "],
];
for (const [what, changes, expected, anchor] of tickets) {
  test(`a ticket ${what}`, () => {
    const text = typeof changes === "string" ? changes : JSON.stringify({ ...good, ...changes });
    const check = () => new PluginVerifier([anchorOf(keys, anchor)]).verifyTicket(Buffer.from(text), plugin.crx);
    assert.throws(check, rejected(expected));
  });
}

interface Proof {
  readonly field: number;
  readonly key: KeyObject;
  /**
   * Written into the proof in place of the public half of `key`, which still does the signing.
   */
  readonly keyBytes?: Uint8Array;
  /** What is signed in place of the archive. */
  readonly signed?: string;
  changeSignature?(signature: Buffer): Uint8Array;
}

/**
 * It has no manifest, yet `readCrx3` must accept it: what the archive holds is judged later, by
 * `readPluginArchive`.
 */
const archive = Buffer.from(packZip({ "a.txt": "a" }));
const rsa = generateKeyPairSync("rsa", { modulusLength: 1024 }).privateKey;
const { rsaProof, ecdsaProof } = crxFields;

/** A package with these proofs, and the id of the last one's key. */
function crxOf(proofs: readonly Proof[], { id, extra }: { id?: Uint8Array; extra?: Uint8Array } = {}): Buffer {
  const keyOf = ({ key, keyBytes }: Proof) => keyBytes ?? publicBytesOf(key);
  // A package's id is the first 16 bytes of the SHA-256 of its key. Without `id`, `proofs` must
  // not be empty, as the last one supplies the key.
  const idBytes = id ?? Buffer.from(sha256Of(keyOf(proofs.at(-1)!)), "hex").subarray(0, 16);
  const signedData = protoField(crxFields.id, idBytes);
  const fields = proofs.map((proof) => {
    const message = signedMessageOf(signedData, proof.signed === undefined ? archive : Buffer.from(proof.signed));
    const made = sign("sha256", message, proof.key);
    const { changeSignature = (same: Buffer) => same } = proof;
    const parts = [protoField(crxFields.key, keyOf(proof)), protoField(crxFields.signature, changeSignature(made))];
    return protoField(proof.field, Buffer.concat(parts));
  });
  return withHeader(Buffer.concat([...fields, protoField(crxFields.signedData, signedData), extra ?? Buffer.alloc(0)]));
}

function withHeader(header: Uint8Array): Buffer {
  // Twelve bytes: the magic "Cr24", the version 3 and the header's length, both numbers with the
  // lowest byte first. The length is filled in next.
  const start = Buffer.from("Cr24\x03\0\0\0\0\0\0\0", "latin1");
  start.writeUInt32LE(header.length, 8);
  return Buffer.concat([start, header, archive]);
}

test("a package may have proofs of several keys, and only the first that gives its id counts as its own", () => {
  for (const own of [
    { field: rsaProof, key: rsa },
    { field: ecdsaProof, key: keys.package },
    { field: ecdsaProof, key: generateKeyPairSync("ec", { namedCurve: "P-521" }).privateKey },
  ]) {
    // The foreign proof comes first but its key gives another id, so the reader has to pass over
    // it and return the key of the second.
    const opened = readCrx3(crxOf([{ field: ecdsaProof, key: others.package }, own]));
    const publicKey = publicBytesOf(own.key);
    assert.deepEqual([opened.crxId, Buffer.from(opened.publicKey)], [crxIdOfKey(publicKey), Buffer.from(publicKey)]);
    assert.deepEqual(opened.archive, archive);
  }
});

const own: Proof = { field: ecdsaProof, key: keys.package };
const secp256k1 = generateKeyPairSync("ec", { namedCurve: "secp256k1" }).privateKey;
const point = Buffer.from(publicBytesOf(keys.package));
/**
 * A key whose point is the single byte 0, the point at infinity. Bytes 2 to 22 of the real key
 * name the algorithm and curve; these 21 bytes and the 4 of the bit string behind them make the
 * length of 25.
 */
const infinity = Buffer.concat([Buffer.from([0x30, 25]), point.subarray(2, 23), Buffer.from([3, 2, 0, 0])]);
/**
 * Flipping the lowest bit of the last byte changes y and leaves x, so the point no longer fits the
 * curve's equation.
 */
const offCurve = Buffer.concat([point.subarray(0, -1), Buffer.from([point.at(-1)! ^ 1])]);
/** "r" with a zero byte in front that it doesn't need. */
function withLongR(made: Buffer): Uint8Array {
  // `made` is a DER sequence: byte 3 holds the length of "r", which starts at 4, and `rest` is "s"
  // with its own head. An "r" of 32 bytes gets length 33, and the sequence grows by one byte.
  // Single-byte lengths suffice, as the content for this curve stays below 128.
  const [r, rest] = [made.subarray(4, 4 + made[3]!), made.subarray(4 + made[3]!)];
  const content = Buffer.concat([Buffer.from([2, r.length + 1, 0]), r, rest]);
  return Buffer.concat([Buffer.from([0x30, content.length]), content]);
}
const exponentOne = Buffer.from("301a300d06092a864886f70d01010105000309003006020137020101", "hex");

/**
 * Some headers are raw bytes for the field reader. 0x0b is field 1 with wire type 3, which the
 * reader refuses; twelve bytes of 0x80 each announce another byte, so the number never ends; 0x12,
 * 5, 0 promises five bytes where one is left. With two proofs, the bad one spoils the package
 * though the other is good and gives the id.
 */
const packages: [what: string, crx: Uint8Array, expected: string][] = [
  ["cut off", plugin.crx.subarray(0, 11), "CRX_HEADER_INVALID magic"],
  ["that is a bare archive", archive, "CRX_HEADER_INVALID magic"],
  ["of version 2", Buffer.from("Cr24\x02\0\0\0\0\0\0\0", "latin1"), "CRX_HEADER_INVALID version"],
  ["without the end of its header", plugin.crx.subarray(0, 40), "CRX_HEADER_INVALID header length"],
  [
    "with an archive's end in its header",
    crxOf([own], { extra: protoField(9, Buffer.from("PK\x05\x06")) }),
    "CRX_HEADER_INVALID eocd",
  ],
  ["with a group", withHeader(Buffer.from([0x0b])), "CRX_HEADER_INVALID wire type"],
  ["with an endless number", withHeader(Buffer.alloc(12, 0x80)), "CRX_HEADER_INVALID varint"],
  ["with a field longer than the rest", withHeader(Buffer.from([0x12, 5, 0])), "CRX_HEADER_INVALID length"],
  ["without proofs", withHeader(Buffer.alloc(0)), "CRX_PROOF_MISSING "],
  ["with a long id", crxOf([own], { id: Buffer.alloc(17) }), "CRX_PROOF_MISSING "],
  ["with somebody else's id", crxOf([own], { id: Buffer.alloc(16) }), "CRX_PROOF_MISSING "],
  ["with an RSA key among the curves", crxOf([{ ...own, key: rsa }]), "CRX_KEY_INVALID ecdsa slot"],
  ["with a curve among the RSA keys", crxOf([{ ...own, field: rsaProof }]), "CRX_KEY_INVALID rsa slot"],
  ["on another curve", crxOf([{ ...own, key: secp256k1 }]), "CRX_KEY_INVALID curve"],
  ["with a key beside its curve", crxOf([{ ...own, keyBytes: offCurve }]), "CRX_KEY_INVALID point"],
  ["with everybody's key", crxOf([{ ...own, keyBytes: infinity }]), "CRX_KEY_INVALID point"],
  [
    "with bytes behind its key",
    crxOf([{ ...own, keyBytes: Buffer.concat([point, Buffer.alloc(1)]) }]),
    "CRX_KEY_INVALID spki",
  ],
  [
    "whose RSA key signs anything",
    crxOf([{ field: rsaProof, key: rsa, keyBytes: exponentOne }]),
    "CRX_KEY_INVALID rsa size",
  ],
  ["with another archive", crxOf([{ ...own, signed: "x" }]), "CRX_SIG_INVALID "],
  ["with one good proof of two", crxOf([{ field: rsaProof, key: rsa, signed: "x" }, own]), "CRX_SIG_INVALID "],
  [
    "with a short RSA signature",
    crxOf([{ field: rsaProof, key: rsa, changeSignature: (made) => made.subarray(1) }]),
    "CRX_SIG_INVALID ",
  ],
  ["with a signature in a longer form", crxOf([{ ...own, changeSignature: withLongR }]), "CRX_SIG_INVALID "],
];
for (const [what, crx, expected] of packages) {
  test(`a package ${what}`, () => assert.throws(() => readCrx3(crx), rejected(expected)));
}

test("a valid ticket opens no package whose archive has a fault", () => {
  const crx = packCrx(packZip({ "manifest.json": '{"manifest_version": 2}' }), keys.package);
  // The ticket is signed for the digest of this very package, so the earlier checks pass and the
  // refusal comes from reading the archive.
  const ticket = signTicket({ crxId: plugin.crxId, packageSha256: sha256Of(crx) }, keys.tickets);
  assert.throws(() => verifier.verifyTicket(ticket, crx), rejected("PKG_FORMAT_INVALID manifest version"));
});
