import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import type { BackgroundWorker, BackgroundWorkers } from "../background-workers.ts";
import { hasCode } from "../platform-call-error.ts";
import { remoteService, serveService } from "../remote-service.ts";
import type { PlayerCalls, PlayerListener, PlayerNews, PlayerOptions, TrackKind } from "./media-calls.ts";

/** The error of every film on a machine without the media library. */
export const LIBRARY_MISSING = "video output: libmpv isn't installed";

type Setting = "setVolume" | "setRate" | "setNetworkTimeout";

/**
 * One player of the media library, in a process of its own. The process starts when it is first needed, and again after
 * a film has ended it. Calls don't fail when the process ends: the player tells an error as news.
 */
export class MediaPlayer {
  /** The name under which the pictures can be had; null while there is no process. */
  readonly pictures = new ValueNotifier<string | null>(null);
  readonly #processes: BackgroundWorkers;
  readonly #hear: (news: PlayerNews) => void;
  #process: Promise<BackgroundWorker> | null = null;
  #run = 0;
  /** Every new process is given these values. */
  readonly #settings = new Map<Setting, number>();
  #isDisposed = false;

  constructor(processes: BackgroundWorkers, hear: (news: PlayerNews) => void) {
    this.#processes = processes;
    this.#hear = hear;
  }

  /** Opens a film by a file's path or an address of this machine. All news from now on are about this film. */
  async open(address: string, start: number): Promise<void> {
    const run = ++this.#run;
    await this.#ask((player) => player.open(run, address, start));
  }

  async play(): Promise<void> {
    await this.#ask((player) => player.play());
  }

  async pause(): Promise<void> {
    await this.#ask((player) => player.pause());
  }

  async stop(): Promise<void> {
    await this.#ask((player) => player.stop());
  }

  async seek(position: number): Promise<void> {
    await this.#ask((player) => player.seek(position));
  }

  async selectTrack(kind: TrackKind, id: string): Promise<void> {
    await this.#ask((player) => player.selectTrack(kind, id));
  }

  /** Answers what the process answers to the setting; null when there is no process. */
  async set(setting: Setting, value: number): Promise<unknown> {
    this.#settings.set(setting, value);
    return this.#ask<unknown>((player) => player[setting](value));
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    const process = await this.#process?.catch(() => null);
    await process?.stop();
  }

  async #ask<T>(ask: (player: PlayerCalls) => Promise<T>): Promise<T | null> {
    if (this.#isDisposed) return null;
    this.#process ??= this.#start();
    try {
      const { messenger } = await this.#process;
      return await ask(remoteService<PlayerCalls>(messenger, "player"));
    } catch (error) {
      if (!hasCode(error, "closed") && !hasCode(error, "missing")) throw error;
      return null;
    }
  }

  async #start(): Promise<BackgroundWorker> {
    const options: PlayerOptions = { key: crypto.randomUUID() };
    try {
      const process = await this.#processes.start("player", options);
      serveService<PlayerListener>(process.messenger, "listener", {
        tell: async (run, news) => {
          if (run === this.#run) this.#tell(news);
        },
      });
      const player = remoteService<PlayerCalls>(process.messenger, "player");
      for (const [setting, value] of this.#settings) player[setting](value).catch(() => {});
      void process.ended.then(() => this.#forget({ error: "the film has ended its player" }));
      this.pictures.value = options.key;
      return process;
    } catch (error) {
      this.#forget({ error: hasCode(error, "missing") ? LIBRARY_MISSING : "the player doesn't start" });
      throw error;
    }
  }

  #forget(news: PlayerNews): void {
    this.#process = null;
    this.pictures.value = null;
    this.#tell(news);
  }

  #tell(news: PlayerNews): void {
    if (!this.#isDisposed) this.#hear(news);
  }
}
