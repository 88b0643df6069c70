import type { Refusal } from "../../../src/platform/engine/view/view-messages.ts";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { CdpEvent, CdpSession } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "../page/page-frames.node.ts";
import { type AgentNews, readAgentNews } from "./agent-news.ts";
import { startClipboardAgent } from "./agents/clipboard-agent.injected.ts";
import { startDomAgent } from "./agents/dom-agent.injected.ts";
import { startDraftAgent } from "./agents/draft-agent.injected.ts";
import { type FieldAgent, startFieldAgent } from "./agents/field-agent.injected.ts";
import { startFilmAgent } from "./agents/film-agent.injected.ts";
import { startMouseAgent } from "./agents/mouse-agent.injected.ts";
import { type PickerAgent, startPickerAgent } from "./agents/picker-agent.injected.ts";
import { type SelectionAgent, startSelectionAgent } from "./agents/selection-agent.injected.ts";
import { type SuggestionAgent, startSuggestionAgent } from "./agents/suggestion-agent.injected.ts";
import { startTouchAgent, type TouchAgent } from "./agents/touch-agent.injected.ts";
import { PageSize } from "./page-size.node.ts";

/** What can be asked of the agents in each document. */
export interface PageAgents {
  readonly field: FieldAgent;
  readonly picker: PickerAgent;
  readonly touch: TouchAgent;
  readonly selection: SelectionAgent;
  readonly suggestion: SuggestionAgent;
}

/** The first one is used by the others. "touch" keeps the tap of a finger that has rested from those behind it. */
const agents = [
  ["dom", startDomAgent],
  ["field", startFieldAgent],
  ["picker", startPickerAgent],
  ["touch", startTouchAgent],
  ["selection", startSelectionAgent],
  ["suggestion", startSuggestionAgent],
  ["mouse", startMouseAgent],
  ["clipboard", startClipboardAgent],
  ["film", startFilmAgent],
  ["draft", startDraftAgent],
] as const;

/** A document that doesn't say for so long whether it holds a draft is taken to hold one. */
const DRAFT_MS = 500;

/** A refusal concerns the press before it, if that isn't longer ago. */
const PRESSED_MS = 5000;

export interface SurfaceListener {
  news(news: AgentNews, frame: PageFrame): void;
  fileChooser(event: CdpEvent<"Page.fileChooserOpened">, session: CdpSession): void;
  refused(refusal: Refusal): void;
  /** Documents of the page have gone. */
  gone(): void;
}

/**
 * What a person does with a page, seen from the page's side: an agent in each of its documents tells what the
 * pictures don't show, and does what Chromium's own input can't.
 */
export class PageSurface {
  readonly target: PageTarget;
  readonly size: PageSize;
  /** The newest picture, ready to be sent: it stands in until the page has drawn itself again. */
  lastPicture: Uint8Array | null = null;
  /** When the person has last touched the page, by its host's clock. */
  touchedAt = Number.NEGATIVE_INFINITY;
  /** When the person has last done anything with the page, and when a film was last seen playing there. */
  movedAt = Number.NEGATIVE_INFINITY;
  #filmAt = Number.NEGATIVE_INFINITY;
  /** The last thing that the person wanted of the page is that it closes. */
  isCloseAsked = false;
  /**
   * The time of the press after which the page was last refused something, and a refusal that no view could show yet.
   */
  #refusedAt = Number.NEGATIVE_INFINITY;
  #refusal: Refusal | null = null;
  readonly #frames: PageFrames;
  /** The documents in which the person has written something. */
  readonly #written = new WeakSet<PageFrame>();
  #listener: SurfaceListener | null = null;
  #hasDocument = false;

  constructor(target: PageTarget, frames: PageFrames) {
    this.target = target;
    this.#frames = frames;
    this.size = new PageSize(target, frames);
    for (const [name, start] of agents) {
      frames.addAgent(name, start, (text, frame) => {
        const news = readAgentNews(text);
        if (news?.type === "begin" && frame.parentId === null) void this.size.showWhole();
        if (news?.type === "film") this.#filmAt = performance.now();
        else if (news?.type === "written") this.#written.add(frame);
        else if (news) this.#listener?.news(news, frame);
      });
    }
    frames.onGone = () => this.#listener?.gone();
    let origin = "";
    target.session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== target.id) return;
      this.size.startDocument(frame, !this.#hasDocument);
      // A page that empties itself is no new one.
      this.#hasDocument ||= frame.url !== "about:blank";
      if (frame.securityOrigin !== origin) {
        // The last picture of another site must not stand in for this one.
        this.lastPicture = null;
        origin = frame.securityOrigin;
      }
    });
    target.onSession((session) => {
      session.post("Emulation.setTouchEmulationEnabled", { enabled: true, maxTouchPoints: 5 });
      session.post("Page.setInterceptFileChooserDialog", { enabled: true });
      session.on("Page.fileChooserOpened", (event) => this.#listener?.fileChooser(event, session));
    });
  }

  /** Whether the page is still the white one with which the engine opens it: nobody wants to see that. */
  get isEmpty(): boolean {
    const isBlank = () => this.#frames.get(this.target.id)?.url === "about:blank";
    return this.target.openerId === null && !this.#hasDocument && isBlank();
  }

  /** To be called before a press or a key reaches the page. */
  touch(): void {
    this.touchedAt = performance.now();
    const { heldRequests } = this.target.browser;
    // Chromium would hand over whole uploads, and whatever a page without encryption sends needs no question.
    if (this.#frames.top?.origin.startsWith("http:")) heldRequests.end(this.target.id);
    else heldRequests.begin(this.target.id);
  }

  /** When the person has last moved the page, or could last see a film there. */
  get watchedAt(): number {
    return Math.max(this.movedAt, this.#filmAt);
  }

  /** Whether the page holds something that the person has written there and that would be lost with it. */
  async hasDraft(): Promise<boolean> {
    const written = [...this.#frames.all].filter((frame) => this.#written.has(frame));
    const answers = written.map((frame) =>
      within(systemClock, DRAFT_MS, this.#frames.ask(frame, "draft.hasDraft()"), () => true),
    );
    return (await Promise.all(answers)).includes(true);
  }

  /** Says once after each press what the page can't have here: a button for it would seem to do nothing. */
  refuse(refusal: Refusal): void {
    if (this.touchedAt === this.#refusedAt || performance.now() - this.touchedAt > PRESSED_MS) return;
    this.#refusedAt = this.touchedAt;
    if (this.#listener) this.#listener.refused(refusal);
    else this.#refusal = refusal;
  }

  /** Only one listens at a time: the view that shows the page. */
  listen(listener: SurfaceListener): () => void {
    this.#listener = listener;
    if (this.#refusal) listener.refused(this.#refusal);
    this.#refusal = null;
    return () => {
      if (this.#listener === listener) this.#listener = null;
    };
  }

  /** Asks an agent of a document; the page takes it for something that the person does. Null when it has gone. */
  ask: AskAgent = (frame, agent, method, ...args) => {
    const expression = `${agent}.${String(method)}(...${JSON.stringify(args)})`;
    return this.#frames.ask(frame, expression, true) as Promise<never>;
  };
}

export type AskAgent = <A extends keyof PageAgents, M extends keyof PageAgents[A]>(
  frame: PageFrame,
  agent: A,
  method: M,
  ...args: PageAgents[A][M] extends (...args: infer Args) => unknown ? Args : never
) => Promise<(PageAgents[A][M] extends (...args: never[]) => infer Result ? Result : never) | null>;
