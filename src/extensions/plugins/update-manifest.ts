import { parseAllowedUpdateUrl } from "../../brand/allowed-update-url.ts";
import { JsonObject, parseOrderedJson } from "../../formats/json.ts";
import { parsePluginVersion } from "../packages/plugin-version.ts";

/** A version of a plugin that a server offers. */
export interface PluginUpdateEntry {
  readonly id: string;
  readonly version: string;
  /** The checksum of the package. */
  readonly sha256: string;
  readonly crx: string;
  readonly ticket: string;
}

/** What a server lists of the plugins with the allowed ids. An entry that isn't as it must be is left out. */
export function parseUpdateManifest(text: string, allowedIds: readonly string[]): readonly PluginUpdateEntry[] {
  let manifest: unknown;
  try {
    manifest = parseOrderedJson(text);
  } catch {
    return [];
  }
  const plugins = manifest instanceof JsonObject && manifest.get("format") === 1n ? manifest.get("plugins") : null;
  const items = (Array.isArray(plugins) ? plugins : []).filter((item) => item instanceof JsonObject);
  return items.flatMap((item) => {
    const [id, version, sha256, crx, ticket] = ["id", "version", "sha256", "crx", "ticket"].map((name) => {
      const value = item.get(name);
      return typeof value === "string" ? value : "";
    }) as [string, string, string, string, string];
    const isWellFormed =
      allowedIds.includes(id) &&
      // Of two that contradict each other, none is believed.
      items.filter((other) => other.get("id") === id).length === 1 &&
      parsePluginVersion(version) !== null &&
      /^[0-9a-f]{64}$/.test(sha256) &&
      parseAllowedUpdateUrl(crx) !== null &&
      parseAllowedUpdateUrl(ticket) !== null;
    return isWellFormed ? { id, version, sha256, crx, ticket } : [];
  });
}
