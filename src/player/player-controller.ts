import type { BackgroundWorkers } from "../platform/background-workers.ts";
import type { LibraryTrack, PlayerNews } from "../platform/media/media-calls.ts";
import { MediaPlayer } from "../platform/media/media-player.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, systemClock } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import { ensurePlaybackLibraryReady } from "./playback-library.ts";
import { isLocalPlaybackSource, libraryAddressOf, type PlaybackSource } from "./playback-source.ts";
import { classifyPlayerError, failedAddressIn, PlayerError, redactUrlQueries } from "./player-error.ts";
import { PlayerSnapshot, type PlayerStatus } from "./player-snapshot.ts";

const NETWORK_TIMEOUT_MS = 45_000;
const SLOWEST = 0.5;
const FASTEST = 3;

export type MediaTrack = LibraryTrack;

/** The player was disposed before or during a call. Callers that may come too late ignore this error. */
export class PlayerDisposedError extends Error {
  override readonly name = "PlayerDisposedError";

  constructor() {
    super("player disposed");
  }
}

interface PlaybackState {
  readonly opened: boolean;
  readonly playing: boolean;
  readonly buffering: boolean;
  readonly completed: boolean;
  readonly position: number;
  readonly duration: number;
  readonly buffered: number;
  readonly rate: number;
  readonly width: number | null;
  readonly height: number | null;
  readonly error: PlayerError | null;
}

/** One playback: plays one source after the other, and tells where it stands. */
export class PlayerController {
  /** Every snapshot from now on. */
  readonly states = new BroadcastStream<PlayerSnapshot>();
  /** The text that belongs to the pictures now. */
  readonly subtitle = new ValueNotifier("");
  /** The film has sound, and nothing here can play it. */
  readonly isMute = new ValueNotifier(false);
  /** What draws the pictures. */
  readonly videoOutput: MediaPlayer;
  readonly #clock: Clock;
  readonly #networkTimeoutMs: number;
  #isTimeoutApplied = false;
  #openedAt = 0;
  #tracks: readonly MediaTrack[] = [];
  /** How many seeks are on their way to the library: until they arrive, it tells positions that have been left. */
  #seeks = 0;
  #address = "";
  #isDisposed = false;
  #isPaused = false;
  #snapshot = PlayerSnapshot.initial;
  #state: PlaybackState = {
    opened: false,
    playing: false,
    buffering: false,
    completed: false,
    position: 0,
    duration: 0,
    buffered: 0,
    rate: 1,
    width: null,
    height: null,
    error: null,
  };

  constructor(options: { networkTimeoutMs?: number; processes?: BackgroundWorkers; clock?: Clock } = {}) {
    this.#networkTimeoutMs = options.networkTimeoutMs ?? NETWORK_TIMEOUT_MS;
    this.#clock = options.clock ?? systemClock;
    this.videoOutput = new MediaPlayer(options.processes ?? ensurePlaybackLibraryReady(), (news) => this.#hear(news));
  }

  get state(): PlayerSnapshot {
    return this.#snapshot;
  }

  /** Whether somebody has paused it, also while it can't play yet or any more. */
  get isPaused(): boolean {
    return this.#isPaused;
  }

  /**
   * Plays as soon as it can, or waits at `start` when it was paused and `staysPaused` says so. Settles when the library
   * has accepted the source; all else is told in `states`.
   */
  async open(source: PlaybackSource, start: number | null = null, { staysPaused = false } = {}): Promise<void> {
    this.#ensureNotDisposed();
    this.#isPaused &&= staysPaused;
    const fresh = { error: null, completed: false, buffering: false, duration: 0, buffered: 0 };
    this.#publish({ ...fresh, opened: true, position: start ?? 0, width: null, height: null });
    this.subtitle.value = "";
    if (!isLocalPlaybackSource(source.uri)) {
      this.#address = "";
      const message = `not a local file or media gateway: ${source.uri}`;
      this.#publish({ error: new PlayerError("unsupported", message) });
      await this.videoOutput.stop();
      return;
    }
    const address = libraryAddressOf(source.uri);
    this.#address = address;
    await this.#applyNetworkTimeout();
    // The playback was given up meanwhile, or a newer source has overtaken this one.
    if (this.#isDisposed || this.#address !== address) return;
    this.#openedAt = this.#clock.elapsed();
    // The library plays whatever it opens.
    await Promise.all([this.videoOutput.open(address, start ?? 0), this.#isPaused && this.videoOutput.pause()]);
  }

  async play(): Promise<void> {
    this.#ensureNotDisposed();
    this.#isPaused = false;
    await this.videoOutput.play();
  }

  async pause(): Promise<void> {
    this.#ensureNotDisposed();
    this.#isPaused = true;
    await this.videoOutput.pause();
  }

  async seek(position: number): Promise<void> {
    this.#ensureNotDisposed();
    const target = Math.max(0, position);
    // Shown at once, or the second of two quick steps would begin where the first one did.
    const { showsMedia, duration } = this.#snapshot;
    if (showsMedia) this.#publish({ position: duration > 0 ? Math.min(target, duration) : target });
    this.#seeks++;
    try {
      await this.videoOutput.seek(target);
    } finally {
      this.#seeks--;
    }
  }

  /** 0 to 1. */
  async setVolume(level: number): Promise<void> {
    this.#ensureNotDisposed();
    await this.videoOutput.set("setVolume", 100 * Math.min(Math.max(level, 0), 1));
  }

  async setRate(rate: number): Promise<void> {
    this.#ensureNotDisposed();
    await this.videoOutput.set("setRate", Math.min(Math.max(rate, SLOWEST), FASTEST));
  }

  /** All tracks, those for the sound first. */
  tracks(): readonly MediaTrack[] {
    this.#ensureNotDisposed();
    const ofKind = (kind: MediaTrack["kind"]) => this.#tracks.filter((track) => track.kind === kind);
    return [...ofKind("audio"), ...ofKind("subtitle")];
  }

  async selectTrack({ kind, id }: MediaTrack): Promise<void> {
    this.#ensureNotDisposed();
    const isThere = this.#tracks.some((track) => track.kind === kind && track.id === id);
    // For an unknown id the library would switch all tracks of that kind off.
    if (!isThere) throw new Error(`there is no ${kind} track ${id}`);
    await this.videoOutput.selectTrack(kind, id);
  }

  async disableSubtitles(): Promise<void> {
    this.#ensureNotDisposed();
    await this.videoOutput.selectTrack("subtitle", "no");
  }

  async dispose(): Promise<void> {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    await this.videoOutput.dispose();
  }

  #ensureNotDisposed(): void {
    if (this.#isDisposed) throw new PlayerDisposedError();
  }

  #publish(change: Partial<PlaybackState>): void {
    if (this.#isDisposed) return;
    this.#state = { ...this.#state, ...change };
    const { position, duration, buffered, width, height, rate, error } = this.#state;
    const videoSize = width && height && width >= 1 && height >= 1 ? { width, height } : null;
    const status = statusOf(this.#state);
    this.#snapshot = new PlayerSnapshot({ status, position, duration, buffered, videoSize, rate, error });
    this.states.add(this.#snapshot);
  }

  #hear({ tracks, subtitle, isMute, error, log, ...changes }: PlayerNews): void {
    if (this.#isDisposed) return;
    if (tracks) this.#tracks = tracks;
    if (subtitle !== undefined) this.subtitle.value = subtitle;
    if (isMute !== undefined) this.isMute.value = isMute;
    const { position, ...others } = changes;
    const current = position === undefined || this.#seeks > 0 ? others : changes;
    if (Object.keys(current).length > 0) this.#publish(current);
    if (error !== undefined) this.#reportError(error);
    if (log?.level === "fatal" && log.text.includes("video_out")) {
      this.#reportError(`video output: ${log.text}`);
      logFailure(this.videoOutput.stop(), "player: stop: ");
    }
  }

  /** Keeps the first error until the next source is opened: later ones only follow from it. */
  #reportError(message: string): void {
    const { opened, error } = this.#state;
    if (!opened || error) return;
    const failed = failedAddressIn(message);
    if (failed !== null && !message.includes(this.#address)) return;
    let kind = classifyPlayerError(message);
    const waited = this.#clock.elapsed() - this.#openedAt;
    // For a server that never answers, the library only says that the address couldn't be opened.
    const wasSilent = /^http/i.test(failed ?? "") && waited >= this.#networkTimeoutMs - 1000;
    if (kind === "sourceGone" && wasSilent) kind = "network";
    debugPrint(`player error: ${kind}: ${redactUrlQueries(message)}`);
    this.#publish({ error: new PlayerError(kind, message) });
  }

  async #applyNetworkTimeout(): Promise<void> {
    if (this.#isTimeoutApplied) return;
    this.#isTimeoutApplied = true;
    try {
      const seconds = Math.trunc(this.#networkTimeoutMs / 1000);
      debugPrint(`player: network-timeout = ${await this.videoOutput.set("setNetworkTimeout", seconds)}`);
    } catch (error) {
      debugPrint(`player: set network-timeout: ${errorText(error)}`);
    }
  }
}

function statusOf({ opened, error, completed, duration, width, buffering, playing }: PlaybackState): PlayerStatus {
  if (!opened) return "idle";
  if (error) return "error";
  if (completed) return "ended";
  if (duration <= 0 && width === null) return "opening";
  return buffering ? "buffering" : playing ? "playing" : "paused";
}
