import { type ChildProcess, fork } from "node:child_process";
import type { IncomingMessage } from "node:http";
import path from "node:path";
import type { Duplex } from "node:stream";
import { compiledModules, type NodeWorker } from "../../src/platform/background-workers.node.ts";
import type { PlayerOptions, PlayerReserve } from "../../src/platform/media/media-calls.ts";
import { MessageLink } from "../../src/platform/message-link.ts";
import { PlatformCallError } from "../../src/platform/platform-call-error.ts";
import { serveService } from "../../src/platform/remote-service.ts";
import { PLAYER_CHANNELS, type WorkerRelay } from "../../src/platform/worker-relay.ts";
import { systemClock } from "../../src/toolkit/clock.ts";
import { debugPrint } from "../../src/toolkit/error-reporter.ts";
import { endInTime } from "../end-in-time.node.ts";
import type { HostPart, PageSession } from "../page-session.node.ts";
import { PageWorkers, type WorkerStarter } from "../page-workers.node.ts";
import type { PictureRequest, PlayerStart } from "./player-process.node.ts";
import { SpareProcess } from "./spare-process.node.ts";

const program = path.join(import.meta.dirname, "player-process.node.ts");
/** Closing a film takes some 20 ms, unless it hangs. */
const STOP_LIMIT_SECONDS = 3;

/** One run of the player's program. */
interface Run {
  readonly child: ChildProcess;
  readonly started: Promise<PlayerStart>;
  /** The reason of the process's end; null for an end in good order. */
  readonly exited: Promise<string | null>;
  end(): void;
}

/** Plays films for the page, each in a process of its own: the media library ends its process when it fails badly. */
export class FilmPlayers implements HostPart {
  readonly #folders: readonly string[];
  readonly #processes = new Map<string, ChildProcess>();
  readonly #spare = new SpareProcess(() => this.#launch(), systemClock);

  /** Files play only when they lie in one of these folders. */
  constructor(folders: readonly string[]) {
    this.#folders = folders;
  }

  attach(session: PageSession): void {
    const running = new Set<NodeWorker>();
    const starter: WorkerStarter = {
      start: async (_, options) => {
        const player = await this.#start(options as PlayerOptions);
        running.add(player);
        void player.ended.then(() => running.delete(player));
        return player;
      },
      stopAll: async () => void (await Promise.all([...running].map((player) => player.stop()))),
    };
    const players = new PageWorkers(session.messenger, starter, PLAYER_CHANNELS);
    serveService<WorkerRelay>(session.messenger, "players", players);
    serveService<PlayerReserve>(session.messenger, "playerReserve", {
      prepare: async () => this.#spare.prepare(),
      end: async () => this.#spare.end(),
    });
    session.onEnd(() => {
      this.#spare.end();
      return players.stopAll();
    });
  }

  /** Hands a socket of the page over to the player of that name; false when there is none. */
  showPictures(key: string, request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    const process = this.#processes.get(key);
    if (!process?.connected) return false;
    const message: PictureRequest = { headers: request.headers, head };
    process.send(message, socket as never);
    return true;
  }

  #launch(): Run {
    const child = fork(program, this.#folders, {
      serialization: "advanced",
      env: {
        NODE_COMPILE_CACHE: compiledModules,
        ...process.env,
        // Addresses in a file lead nowhere. Streams ask their own server for everything, see `FilmPlayer`.
        http_proxy: "http://127.0.0.1:9",
        no_proxy: undefined,
      },
      // Libraries for sound write a lot to the standard output.
      stdio: ["ignore", "ignore", "ignore", "ipc"],
      // Ctrl+C is for the host alone.
      detached: true,
    });
    child.on("error", (error) => debugPrint(`film player: ${error.message}`));
    const limitEnd = endInTime(child, STOP_LIMIT_SECONDS);
    const exited = new Promise<string | null>((resolve) => {
      child.once("exit", (code, signal) => resolve(signal ?? (code ? `exit code ${code}` : null)));
    });
    const started = new Promise<PlayerStart>((resolve) => {
      child.once("message", (start) => resolve(start as PlayerStart));
      void exited.then((reason) => resolve({ failure: String(reason) }));
    });
    const end = () => {
      if (child.connected) child.disconnect();
      limitEnd();
    };
    return { child, started, exited, end };
  }

  async #start({ key }: PlayerOptions): Promise<NodeWorker> {
    const { child, started, exited, end } = this.#spare.take();
    const answer = await started;
    if (answer.failure !== null) {
      debugPrint(`film player: ${answer.failure}`);
      throw new PlatformCallError(
        /shared (?:library|object)/.test(answer.failure) ? "missing" : "failed",
        answer.failure,
      );
    }
    const link = new MessageLink((frame) => void (child.connected && child.send(frame)));
    child.on("message", (frame: Uint8Array) => link.receive(frame));
    this.#processes.set(key, child);
    const ended = exited.then((reason) => {
      this.#processes.delete(key);
      link.close("the player has ended");
      if (reason !== null && !isStopping) debugPrint(`film player: ended by ${reason}`);
      return reason;
    });
    let isStopping = false;
    return {
      messenger: link,
      ended,
      async stop() {
        isStopping = true;
        end();
        await ended;
      },
    };
  }
}
