declare const Scheduler: { readonly prototype: { postTask(task: () => void, options: object): unknown } };

/**
 * Gives the other tabs their turn: a script that goes on without a moment's rest has to wait for Chromium now and then.
 * Nobody could count all that keeps Chromium busy.
 *
 * Runs beside the scripts of each page, and in its workers before their own. Those may clear every timer, and replace
 * all built-in functions to see what these are given: what this uses has no number, and is fetched when it begins.
 */
export function takeTurns(): void {
  /** How often a script is looked at, and how often while Chromium is behind. */
  const LOOK_MS = 250;
  const SOON_MS = 20;
  const { Blob } = globalThis;
  const { apply, getOwnPropertyDescriptor } = Reflect;
  const { createObjectURL, revokeObjectURL } = URL;
  const { timeout } = AbortSignal;
  const setListener = getOwnPropertyDescriptor(AbortSignal.prototype, "onabort")!.set!;
  const { postTask } = Scheduler.prototype;
  const { toString: print } = Function.prototype;
  const findGetter = getOwnPropertyDescriptor(Object.prototype, "__lookupGetter__")!.value;
  const now = performance.now.bind(performance);
  let hasRested = true;

  function look(): void {
    const askedAt = now();
    // The script stands still until Chromium has taken this, and before it all that was sent earlier.
    if (!hasRested) revokeObjectURL(createObjectURL(new Blob()));
    const isBehind = now() - askedAt > SOON_MS;
    apply(setListener, timeout(isBehind ? SOON_MS : LOOK_MS), [look]);
    hasRested = false;
    // Workers have a scheduler only when their own scripts begin. One that these have replaced could tell them of this.
    const getter = apply(findGetter, globalThis, ["scheduler"]) as (() => unknown) | undefined;
    if (getter && apply(print, getter, []) === "function get scheduler() { [native code] }")
      apply(postTask, apply(getter, globalThis, []) as object, [rest, { __proto__: null, priority: "background" }]);
  }

  /** Comes only when there is nothing else to do. */
  function rest(): void {
    hasRested = true;
  }

  // Frames of the same site stand still together.
  if (!globalThis.frameElement) apply(setListener, timeout(LOOK_MS), [look]);
}
