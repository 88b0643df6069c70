import { defaultPortOf, parseUri, type Uri } from "../formats/uri.ts";
import { extensionOriginOf } from "./page-kinds.ts";

// Which of the app's own pages may call it. Origins are written here as the page engine reports those of its pages:
// without the usual port. `originOfUrl` always writes the port, so its texts never match these.

/** The origin of an address as pages tell it themselves; null without a host. */
export function originTextOf(url: string | null): string | null {
  const uri = parseUri(url ?? "");
  return uri?.host ? originText(uri) : null;
}

/**
 * The web origins in a list. Texts that are anything else or have more than an origin, such as a path, are left out.
 */
export function parseAllowedOrigins(texts: readonly string[]): ReadonlySet<string> {
  const uris = texts.map((text) => parseUri(text.trim())).filter((uri) => uri !== null);
  return new Set(uris.filter(isBareWebOrigin).map(originText));
}

/** The key of a page in a registry: for pages of extensions their origin, for others the whole address. */
export function bridgeOriginOf(url: string): string {
  return extensionOriginOf(url) ?? url.trim();
}

function isBareWebOrigin({ scheme, userInfo, host, path, query, fragment }: Uri): boolean {
  const isWeb = (scheme === "http" || scheme === "https") && host !== "";
  return isWeb && userInfo === "" && (path === "" || path === "/") && query === null && fragment === null;
}

function originText({ scheme, host, port }: Uri): string {
  const name = host.includes(":") ? `[${host}]` : host;
  return `${scheme}://${name}${port === null || port === defaultPortOf(scheme) ? "" : `:${port}`}`;
}

/**
 * The pages of the app that may use a bridge. Each has a label that says what it may ask; no two have the same label.
 */
export class BridgeOriginRegistry {
  readonly #allowedLabels: ReadonlySet<string> | null;
  readonly #onRemoved: (origin: string) => void;
  readonly #labels = new Map<string, string>();

  /** Without `allowedLabels` any label may be used. */
  constructor(allowedLabels: readonly string[] | null, onRemoved: (origin: string) => void = () => {}) {
    this.#allowedLabels = allowedLabels && new Set(allowedLabels);
    this.#onRemoved = onRemoved;
  }

  get isEmpty(): boolean {
    return this.#labels.size === 0;
  }

  get origins(): ReadonlySet<string> {
    return new Set(this.#labels.keys());
  }

  get labels(): ReadonlySet<string> {
    return new Set(this.#labels.values());
  }

  labelForOrigin(url: string): string | null {
    return this.#labels.get(bridgeOriginOf(url)) ?? null;
  }

  /** Replaces all pages of the registry. Of two addresses with the same label the later one counts. */
  update(labelsByAddress: ReadonlyMap<string, string>): void {
    const originsByLabel = new Map<string, string>();
    for (const [address, label] of labelsByAddress) {
      const origin = bridgeOriginOf(address);
      if (origin !== "" && (this.#allowedLabels?.has(label) ?? true)) originsByLabel.set(label, origin);
    }
    const kept = new Set(originsByLabel.values());
    for (const origin of this.#labels.keys()) {
      if (kept.has(origin)) continue;
      this.#labels.delete(origin);
      this.#onRemoved(origin);
    }
    for (const [label, origin] of originsByLabel) this.#labels.set(origin, label);
  }
}
