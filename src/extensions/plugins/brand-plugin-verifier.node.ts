/*
 * Lets a plugin through when its ticket passes the signature check and its id is on the brand's
 * list.
 */
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import type { PluginBrand } from "../packages/plugin-brand.ts";
import { PluginRejected } from "../packages/plugin-rejected.ts";
import { PluginVerifier, type VerifiedPlugin } from "../packages/plugin-verifier.node.ts";

/** Accepts the plugins that the brand pack lists, and no others, whoever has signed them. */
export class BrandPluginVerifier {
  readonly #verifier: PluginVerifier | null;
  readonly #pluginIds: readonly string[];

  constructor({ pluginIds, anchors }: PluginBrand) {
    this.#pluginIds = pluginIds;
    // Without ids or without anchors nothing could pass, so null makes `verify` refuse everything.
    this.#verifier = pluginIds.length > 0 && anchors.length > 0 ? verifierOf(anchors) : null;
  }

  /** Fails with a `PluginRejected`. */
  verify(crx: Uint8Array, ticket: Uint8Array): VerifiedPlugin {
    if (!this.#verifier) throw new PluginRejected("keyUnknown", "no brand anchors");
    const plugin = this.#verifier.verifyTicket(ticket, crx);
    // The id comes from the checked package, so this can't be asked earlier.
    if (!this.#pluginIds.includes(plugin.crxId)) throw new PluginRejected("claimMismatch", "not a brand plugin");
    return plugin;
  }
}

function verifierOf(anchors: PluginBrand["anchors"]): PluginVerifier | null {
  try {
    // Anchors that can't be used cost the brand its plugins, not the app its start: the error is
    // logged and `verify` refuses.
    return new PluginVerifier(anchors);
  } catch (error) {
    debugPrint(`preinstalled extensions: brand anchors: ${errorText(error)}`);
    return null;
  }
}
