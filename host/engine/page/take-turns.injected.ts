declare const Scheduler: { readonly prototype: { postTask(task: () => void, options: object): unknown } };

/**
 * Gives the other tabs their turn: a script that goes on without a moment's rest has to wait for Chromium now and then.
 * Nobody could count all that keeps Chromium busy.
 *
 * With many tabs, to look at each of them all the time would cost a phone power. So one that rests while it is hidden is
 * left alone until it is shown, or until the returned function is called.
 *
 * Runs beside the scripts of each page, and in its workers before their own. Those may clear every timer, and replace
 * all built-in functions to see what these are given: what this uses has no number, and is fetched when it begins.
 */
export function takeTurns(): () => void {
  /** How long a script may go on without a rest, and how long while Chromium is behind. */
  const PATIENCE_MS = 250;
  const SOON_MS = 20;
  /** After so many rests in a row a hidden page is left alone, and after so many when it once had to wait. */
  const FEW_RESTS = 8;
  const MANY_RESTS = 240;
  const { Blob } = globalThis;
  const { apply, getOwnPropertyDescriptor } = Reflect;
  const { createObjectURL, revokeObjectURL } = URL;
  const { timeout } = AbortSignal;
  const setListener = getOwnPropertyDescriptor(AbortSignal.prototype, "onabort")!.set!;
  const { postTask } = Scheduler.prototype;
  const { toString: print } = Function.prototype;
  const findGetter = getOwnPropertyDescriptor(Object.prototype, "__lookupGetter__")!.value;
  const now = performance.now.bind(performance);
  let hasRested = false;
  let isLooking = false;
  let restsToCome = 0;

  function begin(): void {
    restsToCome = Math.max(restsToCome, FEW_RESTS);
    if (isLooking) return;
    isLooking = true;
    awaitRest(PATIENCE_MS);
  }

  function awaitRest(patience: number): void {
    hasRested = false;
    apply(setListener, timeout(patience), [look]);
    // Workers have a scheduler only when their own scripts begin. One that these have replaced could tell them of this.
    const getter = apply(findGetter, globalThis, ["scheduler"]) as (() => unknown) | undefined;
    if (getter && apply(print, getter, []) === "function get scheduler() { [native code] }")
      apply(postTask, apply(getter, globalThis, []) as object, [rest, { __proto__: null, priority: "background" }]);
  }

  function look(): void {
    if (hasRested) {
      if (globalThis.document?.hidden) restsToCome--;
      isLooking = restsToCome > 0;
      if (isLooking) awaitRest(PATIENCE_MS);
      return;
    }
    restsToCome = MANY_RESTS;
    const askedAt = now();
    // The script stands still until Chromium has taken this, and before it all that was sent earlier.
    revokeObjectURL(createObjectURL(new Blob()));
    const waited = now() - askedAt;
    // Then it is the turn of the other tabs, for as long as that has taken.
    while (now() < askedAt + 2 * waited);
    awaitRest(waited > SOON_MS ? SOON_MS : PATIENCE_MS);
  }

  /** Comes only when there is nothing else to do. */
  function rest(): void {
    hasRested = true;
  }

  // Frames of the same site stand still together.
  if (globalThis.frameElement) return () => {};
  if (globalThis.document) addEventListener("visibilitychange", begin, true);
  begin();
  return begin;
}
