/*
 * Makes throwaway keys, the anchors that match them and small signed packages, so tests can run
 * the real packing and checking. A ticket passes only against an anchor made from the same
 * `tickets` key.
 */
import { generateKeyPairSync } from "node:crypto";
import { anchorKeyOf, type PackedPlugin, type PluginKeys, packPlugin } from "./pack-plugin.node.ts";
import type { PluginTrustAnchor } from "./plugin-brand.ts";

export function newPluginKeys(): PluginKeys {
  return {
    package: generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey,
    tickets: generateKeyPairSync("ed25519").privateKey,
  };
}

export function anchorOf(keys: PluginKeys, changes: Partial<PluginTrustAnchor> = {}): PluginTrustAnchor {
  // `changes` come last, so they win over the defaults.
  return { publicKey: anchorKeyOf(keys.tickets), environments: ["production"], revoked: false, ...changes };
}

/** A plugin of that version; `files` go into the package beside its manifest. */
export function packTestPlugin(
  keys: PluginKeys,
  version: string,
  files: Readonly<Record<string, string | Uint8Array>> = {},
): PackedPlugin {
  const manifest = JSON.stringify({ manifest_version: 3, name: "Test", version });
  // A `manifest.json` among `files` replaces this one.
  return packPlugin({ "manifest.json": manifest, ...files }, keys);
}
