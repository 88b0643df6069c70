/*
 * Takes one clip from its address to its end, and gives way when another preview or a film wants
 * to play. `start` ends the other sessions, resolves the address and opens a controller, whose
 * snapshots go to `#follow`; a timer runs `#watch` for stalls that no snapshot tells of. `#isDone`
 * shuts out whatever arrives late, so it is checked again after waiting. Failure, displacement and
 * disposal all lead to `#release`, which tears down once, while a completed clip keeps its
 * controller until one of the latter two.
 */
import { parseUri } from "../formats/uri.ts";
import type { FilmSize } from "../platform/media/media-calls.ts";
import { type AppLifecycle, appLifecycle } from "../toolkit/app-lifecycle.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, systemClock, type Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { PlaybackSource } from "./playback-source.ts";
import { PlayerController } from "./player-controller.ts";
import { PlayerSnapshot } from "./player-snapshot.ts";
import { PreviewSessions } from "./preview-sessions.ts";

const NETWORK_TIMEOUT_MS = 8_000;
const WATCH_MS = 2_000;
/** How many looks in a row without any progress mean that there will be none. */
const STALL_TICKS = 3;
/** When a person leaves after waiting this long in vain, there are no previews for a while. */
const PATIENCE_MS = 5_000;

/** What the screen that shows a preview hears of it. */
export interface PreviewListener {
  readonly onStarted: () => void;
  readonly onCompleted: () => void;
  /** With `markTried` it has ended by itself; otherwise something else took its place. */
  readonly onStopped: (options: { markTried: boolean }) => void;
  readonly onProgress?: ((fraction: number) => void) | undefined;
}

export interface PreviewOptions {
  readonly url: string;
  muted: boolean;
  /** Gives an address of the media gateway for the clip. */
  resolve(url: string): Promise<string | null>;
  revoke(address: string): Promise<unknown>;
  readonly listener: PreviewListener;
  readonly sessions?: PreviewSessions;
  readonly clock?: Clock;
  readonly lifecycle?: AppLifecycle;
  readonly createController?: () => PlayerController;
}

/** Plays one short clip, unless something better to do comes up. */
export class HeroPreviewSession extends ChangeNotifier {
  readonly #options: PreviewOptions;
  readonly #sessions: PreviewSessions;
  readonly #clock: Clock;
  #controller: PlayerController | null = null;
  #endListening: (() => void) | null = null;
  #watchdog: Timer | null = null;
  #released: Promise<void> | null = null;
  #address: string | null = null;
  #createdAt = 0;
  #hasStarted = false;
  /**
   * Means that the outcome is settled, not that everything is released: after completion the
   * controller is still there.
   */
  #isDone = false;
  #last = PlayerSnapshot.initial;
  #watchedPosition = 0;
  #stallTicks = 0;

  constructor(options: PreviewOptions) {
    super();
    this.#options = options;
    this.#sessions = options.sessions ?? PreviewSessions.shared;
    this.#clock = options.clock ?? systemClock;
    this.onDispose((options.lifecycle ?? appLifecycle).onResume(() => this.#goOn()));
  }

  /** Null while there is nothing to see. */
  get controller(): PlayerController | null {
    return this.#controller;
  }

  get size(): FilmSize | null {
    return this.#last.videoSize;
  }

  async start(): Promise<void> {
    if (this.#sessions.blocked) return this.#finish({ markTried: false });
    // Registered before the first wait, so that another session can displace this one while it is
    // still getting ready.
    this.#sessions.register(this, () => this.#makeWay());
    await this.#sessions.release(this);
    if (this.#isDone) return;
    const { url, resolve, revoke } = this.#options;
    const address = await resolve(url).catch((error: unknown) => {
      debugPrint(`hero preview: resolve: ${errorText(error)}`);
      return null;
    });
    if (this.#isDone) {
      // `#address` isn't set yet, so the teardown that has already run couldn't give this address
      // back.
      if (address !== null) await revoke(address).catch(() => {});
      return;
    }
    if (address === null || !parseUri(address)) return this.#finish({ markTried: true });
    await this.#play(address);
  }

  setMuted(muted: boolean): void {
    if (muted === this.#options.muted) return;
    // Kept in the options because there may be no controller yet: `#play` reads the value when it
    // opens one.
    this.#options.muted = muted;
    this.#controller?.setVolume(muted ? 0 : 1).catch(() => {});
  }

  override dispose(): void {
    if (this.disposed) return;
    // Must be worked out before `#release` takes the controller away. Leaving after 6 seconds
    // without a picture pauses previews, after 3 seconds it doesn't.
    const isWaiting = !this.#isDone && !this.#hasStarted && this.#controller?.isPaused === false;
    if (isWaiting && this.#clock.elapsed() - this.#createdAt >= PATIENCE_MS) this.#sessions.pause();
    this.#isDone = true;
    this.#sessions.unregister(this, this.#release());
    // Comes last, since `#release` still notifies the listeners before it returns.
    super.dispose();
  }

  async #play(address: string): Promise<void> {
    const { muted, createController } = this.#options;
    const controller = createController?.() ?? new PlayerController({ networkTimeoutMs: NETWORK_TIMEOUT_MS });
    // The address and the controller are stored before anything is awaited, so a teardown during
    // opening finds both.
    this.#address = address;
    this.#controller = controller;
    this.#createdAt = this.#clock.elapsed();
    this.#endListening = controller.states.listen((snapshot) => this.#follow(snapshot));
    this.notify();
    try {
      await controller.setVolume(muted ? 0 : 1);
      await controller.open(new PlaybackSource({ uri: address }));
      await controller.play();
    } catch (error) {
      // A teardown during opening can make these calls fail; the session's outcome is settled by
      // then.
      if (this.#isDone) return;
      debugPrint(`hero preview: open: ${errorText(error)}`);
      this.#finish({ markTried: true });
    }
  }

  /**
   * Only an end after a start completes the clip. Ending before it ever played, or falling idle
   * after it began, counts as a failure.
   */
  #follow(snapshot: PlayerSnapshot): void {
    if (this.#isDone) return;
    const { status, position, duration, error, videoSize } = snapshot;
    const isNewSize = videoSize !== null && this.#last.videoSize === null;
    this.#last = snapshot;
    if (isNewSize) this.notify();
    if (this.#hasStarted && duration > 0) {
      // A position of 12,300 in a clip of 12,000 gives 1, not 1.025.
      this.#options.listener.onProgress?.(Math.min(Math.max(position / duration, 0), 1));
    }
    if (status === "error") {
      const kind = error?.kind;
      debugPrint(`hero preview: player error: ${kind}`);
      if (kind === "network" || kind === "render") this.#sessions.pause({ deviceUnable: kind === "render" });
      this.#finish({ markTried: true });
    } else if (status === "playing" && !this.#hasStarted) {
      this.#hasStarted = true;
      this.#watchedPosition = position;
      this.#watchdog = this.#clock.every(WATCH_MS, () => this.#watch());
      this.#options.listener.onStarted();
    } else if (status === "ended" && this.#hasStarted) this.#complete();
    else if (status === "ended" || (status === "idle" && this.#hasStarted)) this.#finish({ markTried: true });
  }

  /** Goes on when the app is back in sight: while it wasn't, the surface that shows the clip has paused it. */
  #goOn(): void {
    if (this.#isDone || !this.#controller?.isPaused) return;
    // The time away counts neither as patience nor as a stall, so both measures begin again.
    this.#createdAt = this.#clock.elapsed();
    this.#stallTicks = 0;
    this.#controller.play().catch(() => {});
  }

  #watch(): void {
    if (this.#isDone || this.#controller?.isPaused) return;
    const { position, duration } = this.#last;
    if (position !== this.#watchedPosition) {
      this.#watchedPosition = position;
      this.#stallTicks = 0;
      return;
    }
    // Looks are 2 seconds apart, so the third without movement comes about 6 seconds after the
    // last progress was seen.
    if (++this.#stallTicks < STALL_TICKS) return;
    // The clip stands at its end, though the player hasn't said that it has ended.
    if (duration > 0 && duration - position <= 1000) this.#complete();
    else {
      debugPrint("hero preview: no progress for 6s, dropped");
      this.#sessions.pause();
      this.#finish({ markTried: true });
    }
  }

  /** The last picture stays until the preview is taken away. */
  #complete(): void {
    // Neither releases nor unregisters, so the session can still be told to make way and then
    // frees the player.
    this.#isDone = true;
    this.#watchdog?.cancel();
    this.#options.listener.onCompleted();
  }

  #finish(how: { markTried: boolean }): void {
    if (this.#isDone) return;
    this.#isDone = true;
    this.#sessions.unregister(this, this.#release());
    if (!this.disposed) this.#options.listener.onStopped(how);
  }

  /** Ends the preview because something else is to play. */
  #makeWay(): Promise<void> {
    const released = this.#release();
    const wasDone = this.#isDone;
    this.#isDone = true;
    // A preview that has completed or failed has already told its outcome, so it is only torn
    // down.
    if (!wasDone && !this.disposed) this.#options.listener.onStopped({ markTried: false });
    return released;
  }

  #release(): Promise<void> {
    // Making way and a later `dispose` share one teardown; otherwise the address would be revoked
    // twice.
    this.#released ??= this.#end();
    return this.#released;
  }

  async #end(): Promise<void> {
    this.#watchdog?.cancel();
    this.#endListening?.();
    const controller = this.#controller;
    // Cleared and announced before the controller is disposed, so that views asking again get null
    // instead of a player that is going away.
    this.#controller = null;
    this.notify();
    try {
      await controller?.dispose();
    } finally {
      // Runs after the player has let go of the address, and also when disposing it failed; that
      // failure still reaches whoever awaits the release.
      if (this.#address !== null) {
        await this.#options.revoke(this.#address).catch((error: unknown) => {
          debugPrint(`hero preview: revoke: ${errorText(error)}`);
        });
      }
    }
  }
}
