import type { BrandPack } from "../../brand/brand-pack.ts";

/** An Ed25519 key that signs tickets. */
export interface PluginTrustAnchor {
  readonly publicKey: Uint8Array;
  /** "development" or "production". */
  readonly environments: readonly string[];
  readonly revoked: boolean;
}

/** What the brand pack says of its plugins, as plain values that a worker can be given. */
export interface PluginBrand {
  readonly pluginIds: readonly string[];
  readonly retiredIds: readonly string[];
  readonly anchors: readonly PluginTrustAnchor[];
  readonly updateUrl: string | null;
}

export function pluginBrandOf({ plugins, retiredPlugins, pluginTrust, pluginsUpdateUrl }: BrandPack): PluginBrand {
  return {
    pluginIds: plugins.map(({ crxId }) => crxId),
    retiredIds: retiredPlugins,
    anchors: pluginTrust.map(({ publicKey, environmentNames, revoked }) => ({
      publicKey,
      environments: [...environmentNames],
      revoked,
    })),
    updateUrl: pluginsUpdateUrl,
  };
}
