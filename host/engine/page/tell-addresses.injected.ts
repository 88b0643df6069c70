/**
 * Has a sandboxed document tell by an event when it has given itself a new address: unlike others it gets none from
 * Chromium.
 *
 * Runs in the page before its own scripts.
 */
export function tellAddresses(name: string): void {
  if (origin !== "null") return;
  const { apply } = Reflect;
  const tell = dispatchEvent.bind(window, new Event(name));
  for (const method of ["pushState", "replaceState"] as const) {
    History.prototype[method] = new Proxy(History.prototype[method], {
      apply(native, self, args) {
        apply(native, self, args);
        tell();
      },
    });
  }
  addEventListener("hashchange", tell);
}
