/**
 * Has a sandboxed document wait after each new address that it gives itself, for as long as Chromium may need with that:
 * nothing for usual ones, a second for a million characters. Otherwise it could keep Chromium from all other pages.
 *
 * Runs in the page before its own scripts. Other documents hear of their new addresses, and `watchHead` has them wait.
 */
export function slowDownSandboxed(): void {
  if (origin !== "null") return;
  const { apply } = Reflect;
  const now = performance.now.bind(performance);
  const page = location;
  const rest = () => {
    const end = now() + (page.href.length / 100_000) ** 3;
    while (now() < end);
  };
  for (const name of ["pushState", "replaceState"] as const) {
    History.prototype[name] = new Proxy(History.prototype[name], {
      apply(native, self, args) {
        apply(native, self, args);
        rest();
      },
    });
  }
  addEventListener("hashchange", rest);
}
