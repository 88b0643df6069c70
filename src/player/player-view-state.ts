import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import type { EpisodeList } from "../feed/episode-list.ts";
import type { FeedAction } from "../feed/feed-item.ts";
import type { FeedEpisode } from "../feed/feed-page.ts";
import { ChangeNotifier, type ValueListenable } from "../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { ContentReports } from "./content-reports.ts";
import type { PlaybackSource } from "./playback-source.ts";
import { PlaybackStallGuard } from "./playback-stall-guard.ts";
import { type PlayerController, PlayerDisposedError } from "./player-controller.ts";
import { PlayerError } from "./player-error.ts";
import type { PlayerSnapshot } from "./player-snapshot.ts";
import { PlayerVolume } from "./player-volume.ts";
import { WatchProgressStore } from "./watch-progress-store.ts";

const HIDE_MS = 3_000;
const NOTICE_MS = 4_000;
export const SEEK_STEP_MS = 10_000;
const VOLUME_STEP = 0.1;
/** What a drag over the whole width of the screen seeks. */
const DRAG_RANGE_MS = 180_000;
/** A film that goes on from an earlier place than this does so without a notice. */
const RESUME_MS = 5_000;

/** The episodes around what is played. */
export interface PlayerEpisodeContext {
  readonly list: EpisodeList;
  /** Null when an episode can't be played. */
  resolve(episode: FeedEpisode, action: FeedAction | null): Promise<PlaybackSource | null>;
}

/** The screen that the player is on. */
export interface PlayerScreen {
  readonly width: number;
  readonly height: number;
  /** Gives the film the whole screen, or takes it back; `orientation` is null where every one is fine. */
  setFullScreen(full: boolean, orientation: "landscape" | "portrait" | null): void;
}

export interface PlayerViewParts {
  readonly controller: PlayerController;
  readonly source: PlaybackSource;
  readonly episodes: PlayerEpisodeContext | null;
  readonly online: ValueListenable<boolean>;
  readonly screen: PlayerScreen;
  readonly clock: Clock;
  readonly progress?: WatchProgressStore;
  close(): unknown;
}

export type PlayerNotice = "notPlayable" | "episodeNotPlayable" | "noSound";

/** What the player page shows, and all that a person can do there. Times are in milliseconds. */
export class PlayerViewState extends ChangeNotifier {
  readonly controller: PlayerController;
  readonly episodes: PlayerEpisodeContext | null;
  readonly volume: PlayerVolume;
  readonly #parts: PlayerViewParts;
  readonly #progress: WatchProgressStore;
  readonly #guard: PlaybackStallGuard;
  readonly #reports: ContentReports;
  #source: PlaybackSource;
  #snapshot: PlayerSnapshot;
  #online: boolean;
  #controlsVisible = true;
  #hideTimer: Timer | null = null;
  #locked = false;
  #fullScreen = false;
  /** Whether turning the device has brought the film to full screen: turning it back ends that. */
  #isTurned = false;
  #isResumeDecided = false;
  #resume: { readonly position: number; readonly timer: Timer } | null = null;
  /** Where the source begins when it is opened again. */
  #pendingStart: number | null = null;
  #dragPreview: number | null = null;
  #notice: { readonly kind: PlayerNotice; readonly timer: Timer } | null = null;
  #isSwitching = false;
  /** Whether the next episode couldn't be played. */
  #isStranded = false;
  /** Whether the last attempt to open the source was given up: its late news of loading are ignored. */
  #ignoresLoading = false;
  /** Whether the film was begun in private. It stays so when its tab or private space closes before the player does. */
  #isPrivate = false;

  constructor(parts: PlayerViewParts) {
    super();
    const { controller, source, episodes, online, clock } = parts;
    this.#parts = parts;
    this.controller = controller;
    this.episodes = episodes;
    this.#progress = parts.progress ?? WatchProgressStore.instance;
    this.#source = source;
    this.#snapshot = controller.state;
    this.#online = online.value;
    this.#guard = new PlaybackStallGuard({
      controller,
      clock,
      source: () => this.#source,
      onExhausted: (position) => this.onStalledOut(position),
    });
    const series = () => (this.hasEpisodes ? episodes!.list : null);
    const content = () => {
      return { source: this.#source, episode: series()?.currentEpisode ?? null, seriesId: series()?.item.id ?? null };
    };
    this.#reports = new ContentReports(content, clock);
    this.volume = new PlayerVolume({
      clock,
      apply: (level) => this.#run(controller.setVolume(level)),
      changed: () => this.notify(),
    });
  }

  /** Begins to play. Called once, when the page is there. */
  start(): void {
    const { controller, online, episodes } = this.#parts;
    this.onDispose(controller.states.listen((snapshot) => this.onSnapshot(snapshot)));
    this.onDispose(online.subscribe(() => this.#onOnlineChanged()));
    this.onDispose(controller.isMute.subscribe(() => controller.isMute.value && this.#tellOfSilence()));
    if (!this.#online) this.#guard.onOffline();
    if (episodes) {
      this.onDispose(episodes.list.subscribe(() => this.notify()));
      logFailure(episodes.list.ensureLoaded(), "player episodes: ");
    }
    void this.startPlayback();
    this.restartControlsTimer();
  }

  /** Keeps how far the film was watched, and closes the player. */
  override dispose(): void {
    if (this.disposed) return;
    logFailure(this.#progress.flush(), "watch progress not stored: ");
    this.#reports.leave(this.#snapshot);
    this.#guard.dispose();
    this.volume.dispose();
    for (const timer of [this.#hideTimer, this.#resume?.timer, this.#notice?.timer]) timer?.cancel();
    if (this.#fullScreen) this.#parts.screen.setFullScreen(false, null);
    super.dispose();
    logFailure(this.controller.dispose(), "player not closed: ");
  }

  get source(): PlaybackSource {
    return this.#source;
  }

  get snapshot(): PlayerSnapshot {
    return this.#snapshot;
  }

  get isOnline(): boolean {
    return this.#online;
  }

  get controlsVisible(): boolean {
    return this.#controlsVisible;
  }

  get locked(): boolean {
    return this.#locked;
  }

  get fullScreen(): boolean {
    return this.#fullScreen;
  }

  /** Where the film has gone on from, as long as the notice of that is shown. */
  get resumedFrom(): number | null {
    return this.#resume?.position ?? null;
  }

  /** The place that a finger is choosing right now; null when none is. */
  get dragPreview(): number | null {
    return this.#dragPreview;
  }

  get notice(): PlayerNotice | null {
    return this.#notice?.kind ?? null;
  }

  /** Whether the film stands above the other parts of the page, and doesn't fill it. */
  get isInline(): boolean {
    const { width, height } = this.#parts.screen;
    return !this.#fullScreen && height > width;
  }

  /** Whether the film can be touched at all. */
  get isInteractive(): boolean {
    return !this.#locked && this.#snapshot.showsMedia && this.#snapshot.status !== "ended";
  }

  get isSeekable(): boolean {
    return this.isInteractive && this.#snapshot.duration > 0;
  }

  get hasEpisodes(): boolean {
    return (this.episodes?.list.item.episodesTotal ?? null) !== null;
  }

  get hasNextEpisode(): boolean {
    return this.hasEpisodes && this.episodes!.list.hasNext;
  }

  get hasPreviousEpisode(): boolean {
    const list = this.episodes?.list;
    return this.hasEpisodes && list!.indexOfId(list!.currentEpisode?.id ?? null) > 0;
  }

  /** The film is over, and the next episode on its way. */
  get isAdvancing(): boolean {
    return this.#snapshot.status === "ended" && this.hasNextEpisode && !this.#isStranded;
  }

  async startPlayback(): Promise<void> {
    this.#ignoresLoading = false;
    const stored = this.#leavesNoTrace() ? null : this.#progress.resumePosition(this.#source);
    try {
      await this.controller.open(this.#source, this.#pendingStart ?? stored);
    } catch (error) {
      if (error instanceof PlayerDisposedError || this.disposed) return;
      this.#snapshot = this.#snapshot.copyWith({ status: "error", error: new PlayerError("decode", errorText(error)) });
      this.notify();
    }
  }

  onSnapshot(snapshot: PlayerSnapshot): void {
    if (this.disposed) return;
    this.#guard.onSnapshot(snapshot);
    const isRetrying = snapshot.error?.kind === "network" && this.#guard.retrying;
    // A film that is opened anew has nothing to show yet.
    const isThere = snapshot.videoSize !== null || snapshot.duration > 0;
    const meanwhile = !isThere ? "opening" : this.controller.isPaused ? "paused" : "buffering";
    const shown = isRetrying ? snapshot.copyWith({ status: meanwhile }) : snapshot;
    const { status, position } = shown;
    if (this.#ignoresLoading && (status === "buffering" || status === "opening")) return;
    this.#ignoresLoading = false;
    this.#reports.follow(shown);
    const before = this.#snapshot;
    this.#snapshot = shown;
    const hasJustEnded = status === "ended" && before.status !== "ended";
    this.#recordProgress(hasJustEnded || (status === "paused" && before.status !== "paused"));
    if (hasJustEnded && this.hasNextEpisode) void this.#advance();
    if (!this.#isResumeDecided && shown.showsMedia && position > 0) this.#decideResume(position);
    if (status === "ended" || status === "error") this.#dragPreview = null;
    if (shown.isActive !== before.isActive) this.restartControlsTimer();
    this.notify();
  }

  async playEpisode(episode: FeedEpisode): Promise<boolean> {
    const { episodes } = this;
    if (!episodes || this.#isSwitching) return false;
    this.#isSwitching = true;
    try {
      const before = episodes.list.currentEpisode;
      const action = await episodes.list.resolvePlayback(episode);
      const source = await episodes.resolve(episode, action);
      if (this.disposed) return false;
      if (!source) {
        if (before) episodes.list.choose(before);
        this.showNotice("episodeNotPlayable");
        return false;
      }
      this.#reports.leave(this.#snapshot);
      this.#guard.startAnew();
      this.#source = source;
      this.#pendingStart = null;
      this.#isResumeDecided = false;
      this.#endResume();
      this.#dragPreview = null;
      this.#isStranded = false;
      this.notify();
      await this.startPlayback();
      return true;
    } finally {
      this.#isSwitching = false;
    }
  }

  /** To the next episode or the previous one; false when it can't be played. */
  async stepEpisode(step: 1 | -1): Promise<boolean> {
    const list = this.episodes?.list;
    const current = list?.currentEpisode;
    if (!list || !current || this.#isSwitching) return false;
    const target = await list.neighbour(current, step);
    return target !== null && !this.disposed && this.playEpisode(target);
  }

  async #advance(): Promise<void> {
    const hasGoneOn = await this.stepEpisode(1).catch((error: unknown) => {
      debugPrint(`player next episode: ${errorText(error)}`);
      this.showNotice("episodeNotPlayable");
      return false;
    });
    if (hasGoneOn || this.disposed) return;
    this.#isStranded = true;
    this.notify();
  }

  seekTo(position: number): void {
    const target = Math.max(0, position);
    this.#reports.seek(this.#snapshot, target);
    this.#run(this.controller.seek(target));
  }

  seekBy(offset: number): void {
    this.seekTo(this.#snapshot.position + offset);
    this.revealControls();
  }

  togglePlay(): void {
    // A film that was paused while it was loading still has the status of loading.
    const isPaused = !this.#snapshot.isActive || this.controller.isPaused;
    this.#run(isPaused ? this.controller.play() : this.controller.pause());
    this.revealControls();
  }

  playAgain(): void {
    this.#run(this.controller.play());
  }

  startOver(): void {
    this.#endResume();
    this.seekTo(0);
    this.notify();
  }

  /** `byTurning`: the person has turned the device, and may turn it back. */
  setFullScreen(full: boolean, byTurning = false): void {
    this.#fullScreen = full;
    this.#isTurned = full && byTurning;
    this.#parts.screen.setFullScreen(full, byTurning ? null : full ? "landscape" : "portrait");
    this.notify();
  }

  followTurn(orientation: "landscape" | "portrait"): void {
    if (orientation === "landscape" && !this.#fullScreen) this.setFullScreen(true, true);
    else if (orientation === "portrait" && this.#isTurned) this.setFullScreen(false, true);
  }

  goBack(): void {
    if (this.#fullScreen) this.setFullScreen(false);
    this.#parts.close();
  }

  setLocked(locked: boolean): void {
    this.#locked = locked;
    this.restartControlsTimer();
    this.notify();
  }

  showNotice(kind: PlayerNotice): void {
    this.#notice?.timer.cancel();
    const timer = this.#parts.clock.after(NOTICE_MS, () => {
      this.#notice = null;
      this.notify();
    });
    this.#notice = { kind, timer };
    this.notify();
  }

  /** Controls go by themselves only while something moves behind them. */
  restartControlsTimer(): void {
    this.holdControls();
    if (this.#snapshot.isActive) this.#hideTimer = this.#parts.clock.after(HIDE_MS, () => this.#showControls(false));
    else if (!this.#locked) this.#showControls(true);
  }

  /** Keeps the controls until the timer is started again. */
  holdControls(): void {
    this.#hideTimer?.cancel();
  }

  revealControls(): void {
    this.#showControls(true);
    this.restartControlsTimer();
  }

  onTap(): void {
    const { showsMedia, isActive } = this.#snapshot;
    if (!showsMedia || (this.#controlsVisible && !isActive && !this.#locked)) return;
    this.#showControls(!this.#controlsVisible);
    if (this.#controlsVisible) this.restartControlsTimer();
  }

  /** The outer thirds of the screen seek, the middle plays and pauses. */
  onDoubleTap(x: number): void {
    if (!this.isInteractive) return;
    const { width } = this.#parts.screen;
    if (x < width / 3) this.seekBy(-SEEK_STEP_MS);
    else if (x > (2 * width) / 3) this.seekBy(SEEK_STEP_MS);
    else this.togglePlay();
  }

  /** Shows where a seek would lead; null for one that was given up. */
  previewSeek(position: number | null): void {
    this.#dragPreview = position;
    // The seek bar among the controls marks where the film is now.
    this.revealControls();
    if (position !== null) this.holdControls();
    this.notify();
  }

  /** A finger moves sideways over the film, by so many pixels. */
  dragSeek(movement: number): void {
    const { position, duration } = this.#snapshot;
    const target = (this.#dragPreview ?? position) + (DRAG_RANGE_MS * movement) / this.#parts.screen.width;
    this.previewSeek(Math.min(Math.max(target, 0), duration));
  }

  endSeek(): void {
    const target = this.#dragPreview;
    if (target !== null) this.seekTo(target);
    this.previewSeek(null);
  }

  /** A finger moves up or down over the film: on its right half that is for the sound. */
  dragVolume(x: number, movement: number): void {
    const { width, height } = this.#parts.screen;
    if (x > width / 2) this.volume.change(-movement / height);
  }

  /** Whether the key was for the player. */
  onKey(key: string, isRepeated: boolean): boolean {
    if (this.#locked) return false;
    const action = this.#keyActions[key.length === 1 ? key.toLowerCase() : key];
    if (!action || (key === "Escape" && !this.#fullScreen)) return false;
    const repeats = key.length > 1;
    if (repeats || !isRepeated) action();
    return true;
  }

  readonly #keyActions: Readonly<Record<string, () => void>> = {
    " ": () => this.togglePlay(),
    ArrowLeft: () => this.seekBy(-SEEK_STEP_MS),
    ArrowRight: () => this.seekBy(SEEK_STEP_MS),
    ArrowUp: () => this.volume.change(VOLUME_STEP),
    ArrowDown: () => this.volume.change(-VOLUME_STEP),
    m: () => this.volume.toggleMute(),
    f: () => this.setFullScreen(!this.#fullScreen),
    Escape: () => this.setFullScreen(false),
  };

  /** Shows an error: all attempts to go on have failed. */
  onStalledOut(lastGoodPosition: number): void {
    if (this.disposed) return;
    this.#ignoresLoading = true;
    if (lastGoodPosition > 0) this.#pendingStart = lastGoodPosition;
    const error = new PlayerError("network", "playback stalled, retries exhausted");
    this.#snapshot = this.#snapshot.copyWith({ status: "error", error });
    this.notify();
  }

  #onOnlineChanged(): void {
    const wasOnline = this.#online;
    this.#online = this.#parts.online.value;
    if (!this.#online) this.#guard.onOffline();
    else if (!wasOnline) {
      this.#ignoresLoading = false;
      this.#guard.onOnline();
    }
    this.notify();
  }

  #recordProgress(flush: boolean): void {
    const { status, position, duration } = this.#snapshot;
    if (this.#leavesNoTrace() || !["playing", "paused", "ended"].includes(status)) return;
    this.#progress.record(this.#source, duration, status === "ended" ? duration : position);
    if (flush) logFailure(this.#progress.flush(), "watch progress not stored: ");
  }

  #leavesNoTrace(): boolean {
    this.#isPrivate ||= isReportingSuppressed();
    return this.#isPrivate;
  }

  #decideResume(position: number): void {
    this.#isResumeDecided = true;
    if (position < RESUME_MS || this.#pendingStart !== null) return;
    const timer = this.#parts.clock.after(NOTICE_MS, () => {
      this.#endResume();
      this.notify();
    });
    this.#resume = { position, timer };
    // A small film has no room for both the notice and the controls.
    if (this.isInline && !this.#locked) this.#showControls(false);
  }

  #endResume(): void {
    this.#resume?.timer.cancel();
    this.#resume = null;
  }

  #tellOfSilence(): void {
    if (hasToldOfSilence) return;
    hasToldOfSilence = true;
    this.showNotice("noSound");
  }

  #showControls(visible: boolean): void {
    if (visible === this.#controlsVisible) return;
    this.#controlsVisible = visible;
    this.notify();
  }

  /** What comes too late for a closed player is no failure. */
  #run(work: Promise<unknown>): void {
    work.catch((error: unknown) => {
      if (!(error instanceof PlayerDisposedError)) debugPrint(`player: ${errorText(error)}`);
    });
  }
}

/** Once is enough: the machine won't get a loudspeaker before the next film. */
let hasToldOfSilence = false;
