import { decodeBase64Lenient } from "../formats/base64.ts";

/** A key that may sign the brand's plugins, as the brand pack lists it. */
export interface PluginTrustEntry {
  readonly keyId: string;
  /** An Ed25519 public key: 32 bytes. */
  readonly publicKey: Uint8Array;
  readonly environmentNames: ReadonlySet<string>;
  readonly revoked: boolean;
}

/** Reads the brand pack's list of keys. Each bad entry is left out and adds a line to `warnings`. */
export function parsePluginTrustAnchors(value: unknown, warnings: string[]): readonly PluginTrustEntry[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) {
    warnings.push("plugin_trust is not a list; ignored");
    return [];
  }
  const entries: PluginTrustEntry[] = [];
  for (const [i, item] of value.entries()) {
    const entry = readEntry(item);
    if (entry === null) {
      warnings.push(
        `plugin_trust[${i}] needs key_id, a 32-byte base64 public_key and environments (development / production); ignored`,
      );
    } else if (entries.some((other) => other.keyId === entry.keyId)) {
      warnings.push(`plugin_trust[${i}]: key_id listed twice; ignored`);
    } else entries.push(entry);
  }
  return entries;
}

function readEntry(item: unknown): PluginTrustEntry | null {
  if (!(item instanceof Map)) return null;
  const keyId: unknown = item.get("key_id");
  const key: unknown = item.get("public_key");
  const environments: unknown = item.get("environments");
  const publicKey = typeof key === "string" ? decodeBase64Lenient(key) : null;
  if (typeof keyId !== "string" || publicKey?.length !== 32 || !Array.isArray(environments)) return null;
  if (!environments.every((name) => name === "development" || name === "production")) return null;
  return { keyId, publicKey, environmentNames: new Set(environments), revoked: item.get("revoked") === true };
}
