import { reportError } from "../../toolkit/error-reporter.ts";
import type { Messenger } from "../messenger.ts";
import { hasCode, PlatformCallError } from "../platform-call-error.ts";
import { decodeEngineMessage, encodeEngineMessage } from "./engine-codec.ts";
import { type EngineType, none } from "./engine-values.ts";

/**
 * Calls go from the app to the engine, events come back. `TabHostApi` and `TabEvents` have channels of their own
 * for each tab.
 */
export type EngineGroup = "EngineApi" | "TabHostApi" | "EngineEvents" | "TabEvents";

const CHANNEL_PREFIX = "nimbrel";

/** The end of every channel name of one tab's groups; the other groups have none. */
export function tabSuffix(tabId: bigint): string {
  return `.${tabId}`;
}

export function engineChannel(group: EngineGroup, method: string, suffix = ""): string {
  return `${CHANNEL_PREFIX}.engine_view.${group}.${method}${suffix}`;
}

/** What one call or event takes and answers. */
export interface EngineMethod<Args extends unknown[], Result> {
  readonly args: { readonly [K in keyof Args]: EngineType<Args[K]> };
  readonly result: EngineType<Result>;
}

/** The wire types of every method of an interface: the compiler keeps the two together. */
export type EngineMethods<T> = {
  readonly [K in keyof T]: T[K] extends (...args: infer A) => infer R ? EngineMethod<A, Awaited<R>> : never;
};

/** Handlers may answer at once or later. */
export type EngineHandlers<T> = {
  [K in keyof T]: T[K] extends (...args: infer A) => infer R ? (...args: A) => Awaited<R> | Promise<Awaited<R>> : never;
};

/** The sender's side of events: null where nobody answered. */
export type EngineEventSender<T> = {
  readonly [K in keyof T]: T[K] extends (...args: infer A) => infer R
    ? (...args: A) => Promise<Awaited<R> | null>
    : never;
};

type AnyMethod = EngineMethod<unknown[], unknown>;
type AnyFunction = (...args: unknown[]) => unknown;

/** The app's side of a group of calls: an object whose methods send them. */
export function engineClient<T>(messenger: Messenger, group: EngineGroup, methods: EngineMethods<T>, suffix = ""): T {
  return eachMethod(methods, (name, method) => async (...args) => {
    const channel = engineChannel(group, name, suffix);
    const message = method.args.length === 0 ? null : writeArguments(method, args);
    return method.result.read(await sendEngineCall(messenger, channel, message, method.result.nullable === true));
  }) as T;
}

/**
 * The engine's side of a group of events: an object whose methods send them.
 *
 * Sending never fails: the tab may be closed, or the app's page gone, by the time that an event arrives.
 */
export function engineEventSender<T>(
  messenger: Messenger,
  group: EngineGroup,
  methods: EngineMethods<T>,
  suffix = "",
): EngineEventSender<T> {
  return eachMethod(methods, (name, method) => async (...args) => {
    const channel = engineChannel(group, name, suffix);
    try {
      const answer = await sendEngineCall(messenger, channel, writeArguments(method, args), true);
      return answer === null ? null : method.result.read(answer);
    } catch (error) {
      if (!hasCode(error, "channel-error") && !hasCode(error, "closed")) reportError(error, `event ${channel}`);
      return null;
    }
  }) as EngineEventSender<T>;
}

/**
 * Answers a group: the app its events, the engine its calls. Methods without a handler stay unanswered.
 *
 * The returned function removes the handlers; what arrives later gets an empty reply.
 */
export function serveEngineGroup<T>(
  messenger: Messenger,
  group: EngineGroup,
  methods: EngineMethods<T>,
  handlers: Partial<EngineHandlers<T>>,
  suffix = "",
): () => void {
  const channels: string[] = [];
  for (const [name, method] of Object.entries(methods as Record<string, AnyMethod>)) {
    const handler = (handlers as Record<string, AnyFunction | undefined>)[name];
    if (!handler) continue;
    const channel = engineChannel(group, name, suffix);
    setEngineEventHandler(messenger, channel, { method, handle: (...args) => handler.apply(handlers, args) });
    channels.push(channel);
  }
  return () => {
    for (const channel of channels) setEngineEventHandler(messenger, channel, null);
  };
}

/** Sends one call and answers its checked result; a call without arguments sends null. */
export async function sendEngineCall(
  messenger: Messenger,
  channel: string,
  args: readonly unknown[] | null,
  nullable: boolean,
): Promise<unknown> {
  const reply = decodeEngineMessage(await messenger.send(channel, encodeEngineMessage(args)));
  if (reply !== null && !Array.isArray(reply)) throw new TypeError(`the reply on "${channel}" is no list`);
  return checkEngineReply(reply, channel, nullable);
}

/** A reply is empty or holds the result; three elements are an error's code, message and details. */
export function checkEngineReply(reply: readonly unknown[] | null, channel: string, nullable: boolean): unknown {
  if (reply === null) {
    throw new PlatformCallError("channel-error", `Unable to establish connection on channel: "${channel}".`);
  }
  if (reply.length > 1) {
    const [code, message, details] = reply;
    if (typeof code !== "string") throw new TypeError(`the error on "${channel}" has no code`);
    throw new PlatformCallError(code, typeof message === "string" ? message : null, details ?? null);
  }
  if (!nullable && reply.length === 1 && reply[0] === null) {
    throw new PlatformCallError("null-error", "Host platform returned null value for non-null return value.");
  }
  return reply[0] ?? null;
}

/**
 * Installs the one handler of a channel, or removes it with null.
 *
 * A malformed message fails before the handler runs and gets an empty reply; a failure of the handler becomes
 * an error reply.
 */
export function setEngineEventHandler(
  messenger: Messenger,
  channel: string,
  handler: { readonly method: AnyMethod; readonly handle: AnyFunction } | null,
): void {
  if (!handler) {
    messenger.setHandler(channel, null);
    return;
  }
  const { method, handle } = handler;
  messenger.setHandler(channel, async (message) => {
    const args = readArguments(method, decodeEngineMessage(message));
    try {
      const result = await handle(...args);
      return encodeEngineMessage(
        wrapEngineReply(method.result === none ? {} : { result: method.result.write(result) }),
      );
    } catch (error) {
      return encodeEngineMessage(wrapEngineReply({ error }));
    }
  });
}

export function wrapEngineReply(outcome: { readonly result?: unknown; readonly error?: unknown }): unknown[] {
  if (!("error" in outcome)) return "result" in outcome ? [outcome.result] : [];
  const { error } = outcome;
  if (error instanceof PlatformCallError) return [error.code, error.message, error.details];
  return ["error", String(error), null];
}

function writeArguments(method: AnyMethod, args: unknown[]): unknown[] {
  return method.args.map((type, index) => type.write(args[index]));
}

function readArguments(method: AnyMethod, message: unknown): unknown[] {
  if (method.args.length === 0) return [];
  if (!Array.isArray(message)) throw new TypeError("a list of arguments expected");
  return method.args.map((type, index) => type.read(message[index]));
}

function eachMethod(methods: object, make: (name: string, method: AnyMethod) => AnyFunction): unknown {
  const entries = Object.entries(methods as Record<string, AnyMethod>);
  return Object.fromEntries(entries.map(([name, method]) => [name, make(name, method)]));
}
