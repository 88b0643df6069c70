import { newRequestId } from "../../backend/request-ids.ts";
import type { Clock, Timer } from "../../toolkit/clock.ts";
import type { BridgeMethods } from "./bridge-methods.ts";

/** The app has refused a call, or hasn't answered. */
export class BridgeError extends Error {
  override readonly name = "BridgeError";
  readonly code: string;
  /** Whether the app may have done it all the same. */
  readonly isDoubtful: boolean;

  constructor(code: string, message: string, isDoubtful: boolean) {
    super(message);
    this.code = code;
    this.isDoubtful = isDoubtful;
  }
}

interface Call {
  readonly request: { readonly id: string; readonly method: string; readonly args: readonly unknown[] };
  readonly answer: PromiseWithResolvers<unknown>;
  /** How often it was sent. */
  times: number;
  deadline: Timer | null;
}

/** How many calls the app lets through at a time. */
const PLACES = 4;
const PATIENCE_MS = 150_000;
const MOST_TRIES = 5;

/**
 * The calls of this page to the app, which lets only a few through at a time, refuses when there are too many, and
 * leaves some without an answer. The rest waits here, and what was refused for that reason is sent again.
 */
export class BridgeClient {
  readonly #send: (request: Call["request"]) => void;
  readonly #clock: Clock;
  readonly #underway = new Map<string, Call>();
  readonly #waiting: Call[] = [];

  constructor(send: (request: object) => void, clock: Clock) {
    this.#send = send;
    this.#clock = clock;
  }

  call<M extends keyof BridgeMethods>(
    method: M,
    ...args: Parameters<BridgeMethods[M]>
  ): Promise<ReturnType<BridgeMethods[M]>> {
    const request = { id: newRequestId(), method, args };
    const call: Call = { request, answer: Promise.withResolvers(), times: 0, deadline: null };
    if (takesPlace(call)) this.#waiting.push(call);
    else this.#post(call);
    this.#sendNext();
    return call.answer.promise as Promise<ReturnType<BridgeMethods[M]>>;
  }

  /** What the app has answered, as it hands it to the page. */
  receive(text: string): void {
    const { id, ok, result, code, message, unknown: isDoubtful = false } = JSON.parse(text);
    const call = this.#underway.get(id);
    if (!call) return;
    if (code === "rate_limited" && !isDoubtful && call.times < MOST_TRIES) {
      this.#clock.after(1000 * 2 ** (call.times - 1), () => this.#underway.has(id) && this.#post(call));
      return;
    }
    this.#end(call);
    if (ok) call.answer.resolve(result);
    else call.answer.reject(new BridgeError(code, message, isDoubtful));
  }

  #sendNext(): void {
    const busy = [...this.#underway.values()].filter(takesPlace).length;
    for (const call of this.#waiting.splice(0, PLACES - busy)) this.#post(call);
  }

  #post(call: Call): void {
    call.times++;
    this.#underway.set(call.request.id, call);
    if (takesPlace(call)) call.deadline ??= this.#clock.after(PATIENCE_MS, () => this.#giveUp(call));
    this.#send(call.request);
  }

  #giveUp(call: Call): void {
    this.#end(call);
    call.answer.reject(new BridgeError("timeout", "the app doesn't answer", true));
  }

  #end(call: Call): void {
    call.deadline?.cancel();
    this.#underway.delete(call.request.id);
    this.#sendNext();
  }
}

/** Signing in takes as long as the person takes, and keeps nobody waiting. */
function takesPlace({ request }: Call): boolean {
  return request.method !== "login";
}
