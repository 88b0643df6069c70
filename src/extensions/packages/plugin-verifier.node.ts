/*
 * Accepts a packaged plugin only when a signed ticket vouches for exactly its bytes. A ticket is
 * JSON with four texts; its key id picks one of the brand's anchors, and that anchor's key must
 * have signed the payload. Only after that is the payload parsed and compared with the package's
 * digest and id, and the archive inside is read last. This order decides which reason a caller
 * sees when several rules are broken, since the first failure throws.
 */
import { createHash, createPublicKey, verify } from "node:crypto";
import { decodeBase64, encodeBase64Url } from "../../formats/base64.ts";
import { JsonObject } from "../../formats/json.ts";
import { decodeUtf8 } from "../../formats/utf8.ts";
import { readCrx3 } from "./crx-package.node.ts";
import { readPluginArchive } from "./plugin-archive.node.ts";
import type { PluginTrustAnchor } from "./plugin-brand.ts";
import { PluginRejected } from "./plugin-rejected.ts";
import { decodeJsonBytes } from "./strict-json.ts";

export interface VerifiedPlugin {
  readonly crxId: string;
  readonly manifest: JsonObject;
}

/** What a ticket says. */
export interface TicketClaim {
  readonly crxId: string;
  readonly environment: string;
  readonly packageSha256: string;
}

/** The first line of a ticket's payload, and its schema. */
export const TICKET_SCHEMA = "ovplugin-ticket/1";
/**
 * Used twice: an anchor must list it, and the signed payload must name it.
 */
const ENVIRONMENT = "production";

/** Decides whether a package is what its ticket vouches for, and whether the ticket is the brand's own. */
export class PluginVerifier {
  readonly #anchors = new Map<string, PluginTrustAnchor>();

  constructor(anchors: readonly PluginTrustAnchor[]) {
    for (const anchor of anchors) {
      const keyId = keyIdOf(anchor.publicKey);
      // Of two anchors with the same key, one could be revoked.
      if (this.#anchors.has(keyId)) throw new Error("duplicate plugin trust anchor");
      this.#anchors.set(keyId, anchor);
    }
  }

  /** Fails with a `PluginRejected` for the first rule that is broken. */
  verifyTicket(ticket: Uint8Array, crx: Uint8Array): VerifiedPlugin {
    // `schema` and `keyId` lie outside the signed payload, so the signature covers only the schema
    // in the payload's own first line.
    const { schema, keyId, payload, signature } = readTicket(ticket);
    if (schema !== TICKET_SCHEMA) throw new PluginRejected("schemaUnsupported");
    const anchor = this.#anchors.get(keyId);
    // With no anchor the optional chain gives undefined, so an unknown key and one that isn't for
    // production get the same reason.
    if (!anchor?.environments.includes(ENVIRONMENT)) throw new PluginRejected("keyUnknown");
    // Comes before the signature check, so a forged ticket of a revoked key is reported as revoked
    // too.
    if (anchor.revoked) throw new PluginRejected("keyRevoked");
    if (!verifyEd25519(anchor.publicKey, signature, payload)) throw new PluginRejected("sigInvalid");
    const claim = parseTicketPayload(payload);
    if (claim.environment !== ENVIRONMENT) throw new PluginRejected("domainMismatch");
    // The digest covers the whole package, and it is compared before `readCrx3` parses any of it.
    if (sha256Of(crx) !== claim.packageSha256) throw new PluginRejected("pkgShaMismatch");
    const { crxId, archive } = readCrx3(crx);
    if (crxId !== claim.crxId) throw new PluginRejected("claimMismatch");
    return { crxId, manifest: readPluginArchive(archive).manifest };
  }
}

/** The name by which tickets call their anchor. */
export function keyIdOf(publicKey: Uint8Array): string {
  return sha256Of(publicKey);
}

/** 64 digits in lower case, many times faster than the hashes that the page has. */
export function sha256Of(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

function readTicket(bytes: Uint8Array) {
  let ticket: unknown;
  try {
    ticket = decodeJsonBytes(bytes);
  } catch {
    throw new PluginRejected("ticketMalformed", "json");
  }
  // Anything but an object becomes an empty one, whose size of 0 fails the test for four members
  // below.
  const members = ticket instanceof JsonObject ? ticket : new JsonObject();
  const [schema, keyId, payload, signature] = ["schema", "keyId", "payload", "signature"].map((name) => {
    const value = members.get(name);
    // Four required names and a size of exactly 4 leave no room for an unknown member.
    if (members.size !== 4 || typeof value !== "string") throw new PluginRejected("ticketMalformed", "fields");
    return value;
  }) as [string, string, string, string];
  const fields = {
    schema,
    keyId,
    payload: decodeCanonicalBase64(payload),
    signature: decodeCanonicalBase64(signature),
  };
  if (fields.signature.length !== 64) throw new PluginRejected("ticketMalformed", "signature");
  return fields;
}

function decodeCanonicalBase64(text: string): Uint8Array {
  const bytes = decodeBase64(text);
  if (bytes === null) throw new PluginRejected("ticketMalformed", "base64");
  return bytes;
}

export function parseTicketPayload(payload: Uint8Array): TicketClaim {
  const refuse = (detail: string) => new PluginRejected("payloadMalformed", detail);
  if (payload.subarray(0, 3).toHex() === "efbbbf") throw refuse("bom");
  const text = decodeUtf8(payload);
  if (text === null) throw refuse("utf-8");
  if (text.includes("\r")) throw refuse("bom or cr");
  // A line break at the end gives a fifth, empty line, which the count below refuses.
  const lines = text.split("\n");
  if (lines[0] !== TICKET_SCHEMA) throw new PluginRejected("schemaUnsupported");
  if (lines.length !== 4) throw refuse("fields");
  // The order is fixed: the key at index 1, "crxId=", must open `lines[2]`, and what follows its
  // six characters is the value.
  const [environment, crxId, packageSha256] = ["environment=", "crxId=", "packageSha256="].map((key, i) => {
    const line = lines[i + 1]!;
    if (!line.startsWith(key)) throw refuse("fields");
    return line.slice(key.length);
  }) as [string, string, string];
  const isWellFormed =
    /^(development|production)$/.test(environment) && /^[a-p]{32}$/.test(crxId) && /^[0-9a-f]{64}$/.test(packageSha256);
  if (!isWellFormed) throw refuse("value");
  return { environment, crxId, packageSha256 };
}

/** `publicKey` has 32 bytes. False, and no error, for what can't be checked. */
function verifyEd25519(publicKey: Uint8Array, signature: Uint8Array, message: Uint8Array): boolean {
  try {
    const key = createPublicKey({ key: { kty: "OKP", crv: "Ed25519", x: encodeBase64Url(publicKey) }, format: "jwk" });
    // Ed25519 has its hash built in, so the algorithm is null.
    return verify(null, message, key, signature);
  } catch {
    return false;
  }
}
