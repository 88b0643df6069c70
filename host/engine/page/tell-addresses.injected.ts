/**
 * Has a sandboxed document tell by an event when it has given itself a new address: unlike others it gets none from
 * Chromium.
 *
 * Runs in the page before its own scripts.
 */
export function tellAddresses(name: string): void {
  if (origin !== "null") return;
  const { apply } = Reflect;
  const tell = navigation.dispatchEvent.bind(navigation, new Event(name));
  // Chromium tells of a new hash by this event, at once.
  const listen = addEventListener.bind(window, "popstate", tell);
  const watch = <Name extends string>(
    owner: Record<Name, (...args: never[]) => unknown>,
    isForAddresses: boolean,
    ...methods: Name[]
  ) => {
    for (const method of methods) {
      owner[method] = new Proxy(owner[method], {
        apply(native, self, args) {
          const before = location.href;
          const result = apply(native, self, args);
          listen();
          // Many documents are written in thousands of steps, none of which changes the address.
          if (isForAddresses || location.href !== before) tell();
          return result;
        },
      });
    }
  };
  listen();
  watch(History.prototype, true, "pushState", "replaceState");
  // These end all listening.
  watch(Document.prototype, false, "open", "write", "writeln");
}
