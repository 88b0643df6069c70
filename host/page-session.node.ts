import type { FrameSocket } from "../src/platform/frame-socket.ts";
import type { MessageLink } from "../src/platform/message-link.ts";

/** One run of the app: from the opening of its page to its end by closing, reloading or a newer page. */
export interface PageSession {
  readonly messenger: MessageLink;
  /** The person's languages ("zh-CN"), the favourite first. */
  readonly languages: readonly string[];
  readonly frames: FrameSocket;
  /** Runs when the page is gone: end what it left running, finish the writes that were received. */
  onEnd(finish: () => void | Promise<void>): void;
}

/** A part of the host that serves pages: the engine, `app_shell`, files … */
export interface HostPart {
  /** Installs its handlers before the page's first message is answered. */
  attach(session: PageSession): void | Promise<void>;
  /** Runs when the host ends. */
  stop?(): Promise<void>;
}
