import type { Messenger } from "./messenger.ts";
import { MethodChannel } from "./method-channel.ts";
import { MissingHandlerError } from "./platform-call-error.ts";
import { StandardCodec } from "./standard-codec.ts";

const codec = new StandardCodec({ maps: "objects" });

/**
 * An object whose methods can be called from the other side of a messenger: all of them answer with a
 * promise, and all arguments and results are plain values (texts, numbers, bigints, bytes, lists, records).
 * An undefined argument or field arrives as null.
 */
export type ServiceMethods<T> = { [K in keyof T]: (...args: never[]) => Promise<unknown> };

/** The caller's side of a service that `serveService` offers under the same name. */
export function remoteService<T extends ServiceMethods<T>>(messenger: Messenger, name: string): T {
  const channel = new MethodChannel(messenger, name, codec);
  const methods = new Map<string, (...args: unknown[]) => Promise<unknown>>();
  return new Proxy({} as T, {
    get(_, method) {
      // `await` looks for a `then` in every object: a service has none, or it would pass for a promise.
      if (typeof method !== "string" || method === "then") return undefined;
      let call = methods.get(method);
      if (!call) {
        call = (...args) => channel.invoke(method, args);
        methods.set(method, call);
      }
      return call;
    },
  });
}

/** Offers the methods of `service` to the other side; the returned function ends the offer. */
export function serveService<T extends ServiceMethods<T>>(messenger: Messenger, name: string, service: T): () => void {
  const channel = new MethodChannel(messenger, name, codec);
  channel.setHandler((method, args) => {
    const target = service as Record<string, unknown>;
    const call = isOwnMethod(service, method) ? target[method] : null;
    if (typeof call !== "function") throw new MissingHandlerError(method);
    return call.apply(service, args as unknown[]);
  });
  return () => channel.setHandler(null);
}

/** Methods that every object inherits (`constructor`, `toString` …) are no part of a service. */
function isOwnMethod(service: object, method: string): boolean {
  return method !== "constructor" && method in service && !(method in Object.prototype);
}
