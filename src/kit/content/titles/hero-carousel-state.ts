import { appForeground } from "../../../base/app-foreground.ts";
import { animationsAllowed, reducedMotion } from "../../../theme/motion.ts";
import { ChangeNotifier, ValueNotifier } from "../../../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../../../toolkit/clock.ts";
import { NCarouselAutoAdvance } from "./carousel-auto-advance.ts";
import { type HeroSlide, slidesEqual } from "./hero-slide.ts";

const PREVIEW_DELAY_MS = 2000;
const PREVIEW_TIMEOUT_MS = 10_000;
/** How often it shows all slides by itself before it rests. */
const PASSES = 2;

/** What the carousel is asked to do, anew each time it is drawn. */
export interface CarouselSettings {
  readonly slides: readonly HeroSlide[];
  /** Whether it may move on and open previews by itself. */
  readonly autoPreview: boolean;
  /** Whether there are previews at all. */
  readonly hasPreviews: boolean;
  readonly onChanged?: ((index: number) => void) | undefined;
}

/** What a preview tells the carousel. Calls of a preview that has been replaced are ignored. */
export interface PreviewEvents {
  /** Its first frames are there. */
  readonly onStarted: () => void;
  readonly onCompleted: () => void;
  /** With `markTried` it has failed, and isn't opened again. */
  readonly onStopped: (options: { markTried: boolean }) => void;
  /** The part that has been played, 0 to 1. */
  readonly onProgress: (fraction: number) => void;
}

/**
 * Decides which slide a carousel shows, when it moves on, and when a preview may open.
 *
 * It moves by itself only where somebody may be looking, and stops after two passes: at rest it asks for no
 * frame.
 */
export class NHeroCarouselState extends ChangeNotifier {
  readonly clock: NCarouselAutoAdvance;
  /** How much of the preview has been played. */
  readonly progress = new ValueNotifier(0);
  readonly #timers: Clock;
  readonly #leavingScales = new Map<number, number>();
  readonly #tried = new Set<number>();
  #settings: CarouselSettings = { slides: [], autoPreview: false, hasPreviews: false };
  #activeSlideIndex = 0;
  #hovered = false;
  #advances = 0;
  #previewTimer: Timer | null = null;
  #previewTimeout: Timer | null = null;
  #previewIndex: number | null = null;
  #previewShown = false;
  #previewEvents: PreviewEvents | null = null;
  #isPageInFront = true;
  #isOnScreen = true;
  #active = false;
  #animated: boolean | null = null;

  constructor(timers: Clock) {
    super();
    this.#timers = timers;
    this.clock = new NCarouselAutoAdvance(timers, () => this.nextSlide());
    this.onDispose(() => {
      this.#cancelPreviewTimers();
      this.clock.dispose();
      this.progress.dispose();
    });
    this.onDispose(appForeground.subscribe(() => this.syncActive()));
  }

  get activeSlideIndex(): number {
    return this.#activeSlideIndex;
  }

  get hovered(): boolean {
    return this.#hovered;
  }

  /** The slide whose preview is open; `previewShown` tells whether it can be seen already. */
  get previewIndex(): number | null {
    return this.#previewIndex;
  }

  get previewShown(): boolean {
    return this.#previewShown;
  }

  /** The events of the preview that is open now. */
  get previewEvents(): PreviewEvents | null {
    return this.#previewEvents;
  }

  configure(settings: CarouselSettings): void {
    const before = this.#settings;
    this.#settings = settings;
    const isOther = !slidesEqual(settings.slides, before.slides);
    if (this.#activeSlideIndex >= settings.slides.length) this.#activeSlideIndex = 0;
    if (isOther) {
      this.#tried.clear();
      this.#advances = 0;
      this.stopPreview();
      this.restartCycle();
      this.notify();
    }
    if (settings.autoPreview !== before.autoPreview) this.syncActive();
    if (settings.hasPreviews && !before.hasPreviews) this.schedulePreview();
  }

  setPageInFront(isInFront: boolean): void {
    this.#isPageInFront = isInFront;
    this.syncActive();
  }

  /** Whether at least half of it can be seen on its page. */
  setOnScreen(isOnScreen: boolean): void {
    this.#isOnScreen = isOnScreen;
    this.syncActive();
  }

  /** To be called when the wish for less motion may have changed. */
  syncMotion(): void {
    const animated = animationsAllowed();
    if (animated === this.#animated) return;
    this.#animated = animated;
    if (reducedMotion()) this.stopPreview();
    this.restartCycle();
  }

  /** While the mouse is over it, the slide stays. */
  setHovered(hovered: boolean): void {
    if (hovered === this.#hovered) return;
    this.#hovered = hovered;
    if (this.#previewShown) this.notify();
    this.syncAutoAdvance();
  }

  goTo(index: number): void {
    const count = this.#settings.slides.length;
    if (count > 0) this.onPageChanged(((index % count) + count) % count);
  }

  nextSlide(): void {
    if (this.disposed || !this.#hasAdvancesLeft) return;
    this.#advances++;
    this.goTo(this.#activeSlideIndex + 1);
  }

  onPageChanged(index: number): void {
    this.#closePreview();
    if (index !== this.#activeSlideIndex) {
      this.#leavingScales.set(this.#activeSlideIndex, this.slideScale(this.#activeSlideIndex));
    }
    this.#activeSlideIndex = index;
    this.syncAutoAdvance({ restart: true });
    this.schedulePreview();
    this.notify();
    this.#settings.onChanged?.(index);
  }

  /** A slide shrinks slowly while it is shown, and keeps its size while it fades out. */
  slideScale(index: number, passed = this.clock.controller.value): number {
    if (this.#settings.slides.length <= 1) return 1;
    if (index === this.#activeSlideIndex) return 1.08 - 0.08 * passed;
    return this.#leavingScales.get(index) ?? 1;
  }

  canAutoPlay(): boolean {
    return this.#settings.autoPreview && this.#isPageInFront && appForeground.value;
  }

  syncActive(): void {
    const active = !this.disposed && this.canAutoPlay() && this.#isOnScreen;
    if (active === this.#active) return;
    this.#active = active;
    this.syncAutoAdvance();
    if (active) this.schedulePreview();
    else this.stopPreview();
  }

  syncAutoAdvance({ restart = false } = {}): void {
    if (this.#settings.slides.length <= 1 || reducedMotion()) {
      this.clock.reset();
      return;
    }
    if (restart) this.clock.reset();
    if (!this.#hovered && this.#active && this.#previewIndex === null) this.clock.start(animationsAllowed());
    else this.clock.pause();
  }

  restartCycle(): void {
    this.syncAutoAdvance({ restart: true });
    this.schedulePreview();
  }

  /** Opens the slide's preview when it has been shown for a while. */
  schedulePreview(): void {
    this.#previewTimer?.cancel();
    this.#previewTimer = null;
    const index = this.#activeSlideIndex;
    const wanted = this.#settings.hasPreviews && this.#active && this.#previewIndex === null;
    if (!wanted || reducedMotion() || this.#tried.has(index)) return;
    this.#previewTimer = this.#timers.after(PREVIEW_DELAY_MS, () => {
      this.#previewIndex = index;
      this.#previewEvents = this.#eventsOfPreview();
      this.syncAutoAdvance();
      this.#previewTimeout?.cancel();
      this.#previewTimeout = this.#timers.after(PREVIEW_TIMEOUT_MS, () => this.stopPreview({ markTried: true }));
      this.notify();
    });
  }

  stopPreview({ markTried = false } = {}): void {
    if (markTried) this.#tried.add(this.#activeSlideIndex);
    const wasThere = this.#previewIndex !== null;
    this.#closePreview();
    if (!wasThere) return;
    this.syncAutoAdvance();
    this.notify();
  }

  get #hasAdvancesLeft(): boolean {
    return this.#advances < PASSES * this.#settings.slides.length;
  }

  #eventsOfPreview(): PreviewEvents {
    const guarded =
      <A extends unknown[]>(act: (...args: A) => void) =>
      (...args: A) => {
        if (!this.disposed && this.#previewEvents === events) act(...args);
      };
    const events: PreviewEvents = {
      onStarted: guarded(() => {
        if (this.#previewShown) return;
        this.#previewTimeout?.cancel();
        this.#previewShown = true;
        this.notify();
      }),
      onCompleted: guarded(() => {
        // Previews count as advances too: a row of them would otherwise play for ever.
        if (this.#hasAdvancesLeft) this.nextSlide();
        else this.stopPreview({ markTried: true });
      }),
      onStopped: guarded(({ markTried }) => {
        const wasShown = this.#previewShown;
        this.stopPreview({ markTried });
        // The preview hasn't failed but was ended by something else, so it may be opened again.
        if (!markTried && wasShown) this.schedulePreview();
      }),
      onProgress: guarded((fraction) => {
        this.progress.value = Math.min(Math.max(fraction, 0), 1);
      }),
    };
    return events;
  }

  #closePreview(): void {
    this.#cancelPreviewTimers();
    this.#previewIndex = null;
    this.#previewEvents = null;
    this.#previewShown = false;
    this.progress.value = 0;
  }

  #cancelPreviewTimers(): void {
    this.#previewTimer?.cancel();
    this.#previewTimeout?.cancel();
    this.#previewTimer = null;
    this.#previewTimeout = null;
  }
}
