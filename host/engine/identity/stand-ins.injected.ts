export type Native = (...args: unknown[]) => unknown;
/** Answers in the place of a native function. */
export type Handler = (native: Native, self: unknown, args: unknown[]) => unknown;

/**
 * Makes stand-ins for native functions. A stand-in is a proxy of the native function, and prints, fails and behaves
 * like it.
 *
 * Pages that look for stand-ins replace built-in functions, to see what these are given. So the stand-ins are made
 * before the page's own scripts run, and fetch here whatever built-in function they hand a secret to. `share` names the
 * event by which the documents of a site find the one table of what stand-ins print, since a document may print the
 * functions of another one; null where a page could have learned the name.
 */
export function openStandIns(share: string | null) {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply, getOwnPropertyDescriptor, getPrototypeOf, defineProperty, ownKeys } = Reflect;
  const { create, setPrototypeOf } = Object;
  const setPrototype = Reflect.setPrototypeOf;
  const { Error: errors } = realm;
  const { captureStackTrace, prototype: anyError } = errors;
  const { toString: print } = Function.prototype;

  /** Gives an object its own copies of its methods: the page may replace those of its class. */
  function own<T extends object>(thing: T): T {
    const methods = getPrototypeOf(thing)!;
    for (const name of ownKeys(methods)) defineProperty(thing, name, getOwnPropertyDescriptor(methods, name)!);
    return thing;
  }

  const asked: { texts: WeakMap<object, string> | null } = { texts: null };
  if (share !== null) {
    const { dispatchEvent, CustomEvent } = realm;
    for (const other of [realm.parent, realm.opener, realm.top]) {
      if (!other || other === realm || asked.texts) continue;
      try {
        apply(dispatchEvent, other, [new CustomEvent(share, { detail: asked })]);
      } catch {
        // It shows another site, which can't reach these functions.
      }
    }
  }
  const texts = asked.texts ?? own(new WeakMap<object, string>());
  if (share !== null) {
    const detailOf = getOwnPropertyDescriptor(realm.CustomEvent.prototype, "detail")!.get!;
    realm.addEventListener(share, (event: Event) => {
      (apply(detailOf, event, []) as typeof asked).texts = texts;
    });
  }

  const firstCall = own(/\n {4}at .*/);
  /** A line of the stack that is of this script, or of a function that Chromium has written in JavaScript. */
  const nativeCall = own(/^\n {4}at (?!.*eval at ).*<anonymous>(:\d+:\d+)?\)?$/);
  const { exec } = RegExp.prototype;
  const { slice, endsWith } = String.prototype;
  /** Takes out of a native error's stack the function `within`, and all that it has called. */
  function untraced(error: unknown, within: Native, isCall: boolean): unknown {
    const kind = typeof error === "object" && error !== null ? getPrototypeOf(error) : null;
    // Errors of other classes are the page's own.
    const isNative = kind !== null && (getPrototypeOf(kind) === anyError || kind === realm.DOMException.prototype);
    if (!isNative) return error;
    const failure = error as Error;
    // The page has a function that sees each stack when it is first read.
    const isPageWatching = getOwnPropertyDescriptor(errors, "prepareStackTrace") !== undefined;
    const first = isPageWatching ? null : apply(exec, firstCall, [failure.stack]);
    // The native function has called one of the page's, and that has failed.
    if (first && !apply(exec, nativeCall, [first[0]])) return failure;
    // Some native functions stand in the stack themselves.
    if (!isCall || !first || !apply(endsWith, first[0], [" (<anonymous>)"])) {
      captureStackTrace(failure, within);
      return failure;
    }
    // The line of the native function takes the room of another one.
    const limit = getOwnPropertyDescriptor(errors, "stackTraceLimit");
    if (limit?.writable) errors.stackTraceLimit = limit.value - 1;
    captureStackTrace(failure, within);
    if (limit?.writable) errors.stackTraceLimit = limit.value;
    const text = failure.stack;
    const at = apply(exec, firstCall, [text])?.index ?? text!.length;
    failure.stack = apply(slice, text, [0, at]) + first[0] + apply(slice, text, [at]);
    return failure;
  }

  function isBelow(one: object | null, other: object): boolean {
    for (let above = one; above; above = getPrototypeOf(above)) if (above === other) return true;
    return false;
  }

  function stand<T extends Native>(before: T, name: string, handle: Handler): T {
    // Without a prototype: traps that are missing here would be looked up in one that the page can change.
    const traps = {
      __proto__: null,
      apply(native: T, self: unknown, args: unknown[]) {
        try {
          return handle(native, self, args);
        } catch (error) {
          throw untraced(error, traps.apply as Native, true);
        }
      },
      setPrototypeOf(native: T, prototype: object | null) {
        if (!isBelow(prototype, proxy)) return setPrototype(native, prototype);
        try {
          // Fails with the error that a circle of native functions gives.
          return setPrototypeOf(print, create(print));
        } catch (error) {
          throw untraced(error, traps.setPrototypeOf as Native, false);
        }
      },
    };
    const proxy: T = new Proxy(before, traps as unknown as ProxyHandler<T>);
    const text = apply(print, before, []) as string;
    // A proxy prints without its name, and another part of the engine may have made one before.
    texts.set(proxy, text === "function () { [native code] }" ? `function ${name}() { [native code] }` : text);
    return proxy;
  }

  function method(owner: object | undefined, name: string, handle: Handler): void {
    const descriptor = owner && getOwnPropertyDescriptor(owner, name);
    if (typeof descriptor?.value !== "function") return;
    defineProperty(owner!, name, { ...descriptor, value: stand(descriptor.value as Native, name, handle) });
  }

  function accessor(kind: "get" | "set", owner: object | undefined, name: string, handle: Handler): void {
    const descriptor = owner && getOwnPropertyDescriptor(owner, name);
    const native = descriptor?.[kind] as Native | undefined;
    if (native) defineProperty(owner!, name, { ...descriptor, [kind]: stand(native, `${kind} ${name}`, handle) });
  }

  method(Function.prototype, "toString", (native, self, args) => {
    const text = texts.get(self as object);
    if (text !== undefined) return text;
    // For an object whose prototype is a function, the native error says so; but not when that is a proxy.
    const isBelowStandIn = typeof self === "object" && self !== null && texts.has(getPrototypeOf(self)!);
    return apply(native, isBelowStandIn ? create(print) : self, args);
  });
  method(Reflect, "setPrototypeOf", (native, self, args) => {
    const one = args[0] as object;
    return texts.has(one) && isBelow(args[1] as object | null, one) ? false : apply(native, self, args);
  });

  return {
    own,
    method,
    getter: (owner: object | undefined, name: string, handle: Handler) => accessor("get", owner, name, handle),
    setter: (owner: object | undefined, name: string, handle: Handler) => accessor("set", owner, name, handle),
    /** Answers what reads a property by its native getter, also when the page has replaced that. */
    reader(owner: object | undefined, name: PropertyKey): (self: unknown) => unknown {
      const get = owner && getOwnPropertyDescriptor(owner, name)?.get;
      return (self) => apply(get!, self, []);
    },
  };
}
