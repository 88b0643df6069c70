import type { PageLink } from "./open-link.injected.ts";

/** Gives a page the bridges that its origin may use, by their names. */
export function offerBridges(link: PageLink, bridges: (readonly [name: string, origins: readonly string[]])[]): void {
  const { stringify } = JSON;
  for (const [name, origins] of bridges) {
    if (!origins.includes(window.origin)) continue;
    const bridge = new Proxy(Object.freeze({}), {
      // Whoever awaits the bridge itself asks for `then`: it is no promise.
      get: (_, method) =>
        typeof method === "string" && method !== "then"
          ? (...args: unknown[]) => link.tell(stringify([name, method, stringify(args)]))
          : undefined,
    });
    Object.defineProperty(window, name, { value: bridge });
  }
}
