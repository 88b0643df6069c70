import type { BackgroundWorker, BackgroundWorkers } from "../platform/background-workers.ts";
import type { PlayerCalls, PlayerListener, PlayerNews } from "../platform/media/media-calls.ts";
import { linkedMessengers } from "../platform/message-link.ts";
import { remoteService, serveService } from "../platform/remote-service.ts";

/** For tests: a player that plays nothing. It writes down what it is asked for, and tells what the test wants. */
export class FakePlayerProcess implements BackgroundWorkers {
  /** "open http://…@5000", "pause", "seek 3000" … */
  readonly calls: string[] = [];
  #run = 0;
  #listener: PlayerListener | null = null;

  async start(): Promise<BackgroundWorker> {
    const [app, native] = linkedMessengers();
    const note =
      (name: string) =>
      async (...values: unknown[]): Promise<never> => {
        this.calls.push([name, ...values].join(" "));
        return undefined as never;
      };
    serveService<PlayerCalls>(native, "player", {
      open: async (run, address, start) => {
        this.#run = run;
        this.calls.push(`open ${address}@${start}`);
      },
      play: note("play"),
      pause: note("pause"),
      stop: note("stop"),
      seek: note("seek"),
      setVolume: note("volume"),
      setRate: note("rate"),
      selectTrack: note("track"),
      setNetworkTimeout: async (seconds) => String(seconds),
    });
    this.#listener = remoteService<PlayerListener>(native, "listener");
    return { messenger: app, ended: new Promise(() => {}), stop: async () => {} };
  }

  /** Settles when the app has heard it. */
  async tell(news: PlayerNews): Promise<void> {
    await this.#listener!.tell(this.#run, news);
  }

  /** The calls since the last time. */
  take(): string[] {
    return this.calls.splice(0);
  }
}
