import type { Protocol } from "devtools-protocol";
import type { CdpEvent, CdpSession } from "../cdp-connection.node.ts";
import type { PageFrames } from "../page-frames.node.ts";
import type { PageTarget } from "../page-target.node.ts";
import { type AgentNews, readAgentNews } from "./agent-news.ts";
import { type PageAgent, startPageAgent } from "./page-agent.ts";

/** A document in which an agent listens: the world of the agent inside the process that a session talks with. */
export interface AgentPlace {
  readonly session: CdpSession;
  readonly context: number;
}

/** The size in CSS pixels and the pixel ratio in which pages are shown. */
export interface Viewport {
  readonly width: number;
  readonly height: number;
  readonly pixelRatio: number;
}

/** What a page can be told of the screen without changing how it is drawn. */
export type ScreenValues = Pick<
  Protocol.Emulation.SetDeviceMetricsOverrideRequest,
  "screenWidth" | "screenHeight" | "screenOrientation"
>;

/** New pages, which no view shows yet, are laid out for the newest one. */
let newestViewport: Viewport = { width: 412, height: 780, pixelRatio: 1 };

/** Nobody sees finer ones, and every picture would take longer. */
const FINEST_PIXELS = 3;
/** The least width at which sites show what they made for large screens. */
const DESKTOP_WIDTH = 980;

export interface SurfaceListener {
  news(news: AgentNews, place: AgentPlace): void;
  fileChooser(event: CdpEvent<"Page.fileChooserOpened">, session: CdpSession): void;
}

/**
 * What a person does with a page, seen from the page's side: an agent in each of its documents tells what the
 * pictures don't show, and does what Chromium's own input can't.
 */
export class PageSurface {
  readonly target: PageTarget;
  /** The newest picture, ready to be sent: it stands in until the page has drawn itself again. */
  lastPicture: Uint8Array | null = null;
  #listener: SurfaceListener | null = null;
  #viewport = newestViewport;
  #isDesktop = false;
  #pretended: ScreenValues = {};

  constructor(target: PageTarget, frames: PageFrames) {
    this.target = target;
    frames.addAgent("agent", startPageAgent, (text, { session, world: context }) => {
      const news = readAgentNews(text);
      if (news) this.#listener?.news(news, { session, context });
    });
    target.session.post("Emulation.setTouchEmulationEnabled", { enabled: true, maxTouchPoints: 5 });
    this.#applyViewport();
    target.onSession((session) => {
      session.post("Page.setInterceptFileChooserDialog", { enabled: true });
      session.on("Page.fileChooserOpened", (event) => this.#listener?.fileChooser(event, session));
    });
  }

  /** How many of the page's pixels one of the view's is. */
  get scale(): number {
    return this.#isDesktop ? Math.max(DESKTOP_WIDTH / this.#viewport.width, 1) : 1;
  }

  setViewport({ width, height, pixelRatio }: Viewport): void {
    const isSame = this.#viewport.width === width && this.#viewport.height === height;
    this.#viewport = newestViewport = { width, height, pixelRatio };
    if (!isSame) this.#applyViewport();
    void this.#applyPixelRatio().catch(() => {});
  }

  /** Lays the page out for a large screen and shows it smaller. */
  setDesktop(on: boolean): void {
    if (on === this.#isDesktop) return;
    this.#isDesktop = on;
    this.#applyViewport();
  }

  /** What the page is told of the screen; its layout stays as it is. */
  pretendScreen(values: ScreenValues): void {
    this.#pretended = values;
    this.#applyViewport();
  }

  #applyViewport(): void {
    const { width, height } = this.#viewport;
    this.target.session.post("Emulation.setDeviceMetricsOverride", {
      width: Math.round(width * this.scale),
      height: Math.round(height * this.scale),
      deviceScaleFactor: 0,
      mobile: !this.#isDesktop,
      ...this.#pretended,
    });
  }

  /** All pages share Chromium's one screen, and only its pixels make their pictures finer. */
  async #applyPixelRatio(): Promise<void> {
    const { session } = this.target;
    const devicePixelRatio = Math.min(Math.max(this.#viewport.pixelRatio, 1), FINEST_PIXELS);
    const { screenInfos } = await session.send("Emulation.getScreenInfos");
    for (const { id: screenId, width, height, devicePixelRatio: current } of screenInfos) {
      if (Math.abs(current - devicePixelRatio) < 0.01) continue;
      // The size is in pixels, and the screen is to stay as large as it is.
      const size = { width: Math.round(width * devicePixelRatio), height: Math.round(height * devicePixelRatio) };
      await session.send("Emulation.updateScreen", { screenId, devicePixelRatio, ...size });
    }
  }

  /** Only one listens at a time: the view that shows the page. */
  listen(listener: SurfaceListener): () => void {
    this.#listener = listener;
    return () => {
      if (this.#listener === listener) this.#listener = null;
    };
  }
}

/** Asks an agent; the page takes it for something that the person has done. Null when its document has gone. */
export async function askAgent<M extends keyof PageAgent>(
  { session, context }: AgentPlace,
  method: M,
  ...args: Parameters<PageAgent[M]>
): Promise<ReturnType<PageAgent[M]> | null> {
  try {
    const { result } = await session.send("Runtime.evaluate", {
      expression: `agent.${method}(...${JSON.stringify(args)})`,
      contextId: context,
      userGesture: true,
      returnByValue: true,
    });
    return (result.value ?? null) as ReturnType<PageAgent[M]> | null;
  } catch {
    return null;
  }
}
