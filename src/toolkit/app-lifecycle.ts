import { ChangeNotifier } from "./change-notifier.ts";
import { reportError } from "./error-reporter.ts";

/**
 * From in front to gone: `inactive` is visible without the focus, `hidden` can't be seen, `paused` may be
 * ended without warning, and `detached` is the last thing that the app hears.
 */
export type AppLifecycleState = "resumed" | "inactive" | "hidden" | "paused" | "detached";

const ORDER: readonly AppLifecycleState[] = ["resumed", "inactive", "hidden", "paused", "detached"];

export type LifecycleHandler = () => void | Promise<void>;

/** Tells the app where it stands. The page drives it from the browser's events, tests drive it by hand. */
export class AppLifecycle extends ChangeNotifier {
  #state: AppLifecycleState = "resumed";
  readonly #handlers = new Map<AppLifecycleState, Set<{ readonly call: LifecycleHandler }>>();

  get state(): AppLifecycleState {
    return this.#state;
  }

  /** Whether a person can see the app. */
  get isVisible(): boolean {
    return this.#state === "resumed" || this.#state === "inactive";
  }

  /** Called each time the app comes back to the front. */
  onResume(handler: LifecycleHandler): () => void {
    return this.#on("resumed", handler);
  }

  /** Called when the app may be ended without warning: write now what must not be lost. */
  onPause(handler: LifecycleHandler): () => void {
    return this.#on("paused", handler);
  }

  /** Called once, when the app ends in good order. */
  onDetach(handler: LifecycleHandler): () => void {
    return this.#on("detached", handler);
  }

  resume(): Promise<void> {
    return this.moveTo("resumed");
  }

  pause(): Promise<void> {
    return this.moveTo("paused");
  }

  detach(): Promise<void> {
    return this.moveTo("detached");
  }

  /** Passes through the states in between and settles when every handler on the way has finished. */
  async moveTo(target: AppLifecycleState): Promise<void> {
    if (this.#state === "detached") return;
    const work: Promise<void>[] = [];
    while (this.#state !== target) {
      const at = ORDER.indexOf(this.#state);
      const next: AppLifecycleState | undefined = ORDER[at + Math.sign(ORDER.indexOf(target) - at)];
      if (!next) break;
      this.#state = next;
      this.notify();
      for (const handler of Array.from(this.#handlers.get(next) ?? [])) work.push(run(handler.call));
    }
    await Promise.all(work);
  }

  #on(state: AppLifecycleState, handler: LifecycleHandler): () => void {
    const handlers = this.#handlers.get(state) ?? new Set();
    this.#handlers.set(state, handlers);
    const entry = { call: handler };
    handlers.add(entry);
    return () => handlers.delete(entry);
  }
}

/** Where this app stands; the page keeps it up to date. */
export const appLifecycle = new AppLifecycle();

async function run(handler: LifecycleHandler): Promise<void> {
  try {
    await handler();
  } catch (error) {
    reportError(error, "lifecycle handler");
  }
}
