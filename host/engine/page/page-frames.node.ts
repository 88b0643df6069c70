import { randomUUID } from "node:crypto";
import type { Protocol } from "devtools-protocol";
import { reportError } from "../../../src/toolkit/error-reporter.ts";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { LONGEST_ADDRESS } from "../headers/short-headers.ts";
import { openWorld } from "./open-world.injected.ts";
import { addScript } from "./page-script.ts";

/** A frame of a page with the document that it shows now. */
export interface PageFrame {
  readonly id: string;
  /** Null for the page itself. */
  readonly parentId: string | null;
  /** Talks with the frame's process: frames of other sites have their own. */
  readonly session: CdpSession;
  readonly url: string;
  /** As the browser knows it: no page can pretend to be another one. */
  readonly origin: string;
  /** The script world of the engine's agents in this document. */
  readonly world: number;
}

type AgentListener = (text: string, frame: PageFrame) => void;

/**
 * The names of the agents' world and of the function by which agents reach the engine. Pages see neither, and can't
 * guess them.
 */
const WORLD = `engine-${randomUUID()}`;
const BINDING = "tellEngine";

/**
 * The documents of a page, and the engine's agents in them.
 *
 * An agent is a script in a world apart: it shares the document with the page, whose own scripts can't see it.
 * Chromium would connect such worlds by itself if scripts were debugged, but pages can notice that and some then
 * refuse to work; so every new document's world is connected here, and what an agent tells before waits inside.
 */
export class PageFrames {
  readonly #target: PageTarget;
  readonly #frames = new Map<string, PageFrame>();
  readonly #everywhere = new Set<string>();
  readonly #agents = new Map<string, { readonly script: string; readonly listener: AgentListener }>();
  /** The frames whose documents are being connected, and what agents tell meanwhile that belong to no known frame. */
  readonly #opening = new Map<string, { readonly session: CdpSession }>();
  #early: (readonly [session: CdpSession, world: number, message: string])[] = [];
  /** Called when documents have gone. */
  onGone: () => void = () => {};

  constructor(target: PageTarget) {
    this.#target = target;
    target.onSession((session) => {
      session.on("Page.frameNavigated", ({ frame, type }) => {
        // The next document may not be connected for a while. Until then the old one must not stand for it.
        this.#forget(frame.id);
        if (type === "BackForwardCacheRestore") void this.#restore(session);
        else void this.#open(session, frame);
      });
      session.on("Page.frameDetached", ({ frameId }) => {
        // A frame that moves to another process has its new session already.
        if (this.#frames.get(frameId)?.session === session) this.#forget(frameId);
      });
      session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
        if (name === BINDING) this.#hear(session, executionContextId, payload);
      });
      session.onEnd(() => {
        for (const frame of this.#frames.values()) if (frame.session === session) this.#frames.delete(frame.id);
        this.onGone();
      });
      session.post("Page.enable");
      session.post("Page.addScriptToEvaluateOnNewDocument", {
        source: [`(${openWorld})("${BINDING}");`, ...[...this.#agents.values()].map(({ script }) => script)].join("\n"),
        worldName: WORLD,
        runImmediately: true,
      });
      // The first document of a page or of a frame may be there already, and then nothing announces it.
      void this.#readTree(session);
    });
  }

  /** Every frame whose document is ready for its agents, in no particular order. */
  get all(): Iterable<PageFrame> {
    return this.#frames.values();
  }

  /** The page's own document; null while it is on its way. */
  get top(): PageFrame | null {
    return this.get(this.#target.id);
  }

  get(frameId: string): PageFrame | null {
    return this.#frames.get(frameId) ?? null;
  }

  /**
   * Starts an agent in every document, before the page's first script: the global `name` becomes what `start`
   * answers. `start` comes from an `.injected.ts` file, and what it tells with its first argument comes to the
   * listener. To be called before the page begins.
   */
  addAgent<Args extends readonly string[]>(
    name: string,
    start: (tell: (text: string) => void, ...args: Args) => unknown,
    listener: AgentListener,
    ...args: Args
  ): void {
    const values = [`(text) => tell(${JSON.stringify(name)}, text)`, ...args.map((value) => JSON.stringify(value))];
    this.#agents.set(name, { script: `begin("${name}", () => (${start})(${values.join(", ")}));`, listener });
  }

  /**
   * Runs a script in the agents' world of every document, also of later ones, until the returned function is called.
   */
  runEverywhere(source: string): () => void {
    this.#everywhere.add(source);
    const ends = new WeakMap<CdpSession, () => void>();
    const stop = this.#target.onSession((session) => {
      ends.set(session, addScript(session, { source, worldName: WORLD, runImmediately: true }));
    });
    return () => {
      stop();
      this.#everywhere.delete(source);
      for (const session of this.#target.sessions) ends.get(session)?.();
    };
  }

  /** Runs an expression in the agents' world of a frame. Null when its document has gone. */
  async ask(frame: PageFrame, expression: string, userGesture = false): Promise<unknown> {
    try {
      const { result, exceptionDetails: failure } = await frame.session.send("Runtime.evaluate", {
        expression,
        contextId: frame.world,
        returnByValue: true,
        awaitPromise: true,
        userGesture,
      });
      // Only the function's name is reported: its arguments may be what somebody types.
      if (failure) reportAgentError(expression.split("(")[0]!, failure.exception?.description ?? failure.text);
      return result.value ?? null;
    } catch {
      return null;
    }
  }

  /** The page cache brings documents back as they were. Meanwhile other scripts may have been set to run everywhere. */
  async #restore(session: CdpSession): Promise<void> {
    await this.#readTree(session);
    for (const frame of this.#frames.values()) for (const source of this.#everywhere) void this.ask(frame, source);
  }

  async #readTree(session: CdpSession): Promise<void> {
    const tree = await session.send("Page.getFrameTree").catch(() => null);
    const open = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): Promise<unknown> => {
      // The next document may have been announced right behind this answer, and is being opened already.
      const isOld = this.#opening.get(frame.id)?.session === session;
      return Promise.all([isOld ? null : this.#open(session, frame), ...childFrames.map(open)]);
    };
    if (tree) await open(tree.frameTree);
  }

  async #open(session: CdpSession, { id, parentId, url, securityOrigin }: Protocol.Page.Frame): Promise<void> {
    const turn = { session };
    this.#opening.set(id, turn);
    try {
      const { executionContextId: world } = await session.send("Page.createIsolatedWorld", {
        frameId: id,
        worldName: WORLD,
      });
      // The next document may have come meanwhile, and the answer is for that one.
      if (this.#opening.get(id) !== turn) return;
      // A page can have a thousand frames, each with megabytes in its address.
      const shown = parentId && url.length > LONGEST_ADDRESS ? securityOrigin : url;
      this.#frames.set(id, { id, parentId: parentId ?? null, session, url: shown, origin: securityOrigin, world });
      session.send("Runtime.addBinding", { name: BINDING, executionContextId: world }).catch(() => {});
      session.send("Runtime.evaluate", { expression: "connect()", contextId: world }).catch(() => {});
    } catch {
      // The frame has gone, or shows another document by now.
    } finally {
      if (this.#opening.get(id) === turn) this.#opening.delete(id);
      for (const told of this.#early.splice(0)) this.#hear(...told);
    }
  }

  #forget(frameId: string): void {
    this.#frames.delete(frameId);
    for (const frame of this.#frames.values()) if (frame.parentId === frameId) this.#forget(frame.id);
    this.onGone();
  }

  #hear(session: CdpSession, world: number, message: string): void {
    for (const frame of this.#frames.values()) {
      if (frame.session !== session || frame.world !== world) continue;
      const [name, text] = JSON.parse(message) as [string, string];
      const agent = this.#agents.get(name);
      if (agent) agent.listener(text, frame);
      else reportAgentError("", text);
      return;
    }
    if (this.#opening.size > 0) this.#early.push([session, world, message]);
  }
}

function reportAgentError(task: string, text: string): void {
  reportError(new Error(text), `an agent in a page has failed ${task}`.trim());
}
