/*
 * Draws the large carousel of titles and passes what the person does on to an
 * `NHeroCarouselState`, which alone decides the slide, the timing and the previews. Each render
 * hands the current settings to that state, and its notifications lead to the next render, in
 * which the parts read its getters. Values that change all the time, the slide's clock and the
 * preview's progress, go from their notifiers to single elements through the motion hooks. A
 * preview reports back through the event calls it gets in its request, which closes the circle.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { systemClock } from "../../../toolkit/clock.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import type { PictureSize } from "../../../toolkit/picture-cache.ts";
import { useIsInFront } from "../../../toolkit/ui-context.tsx";
import { useMotion, useSmoothMotion } from "../../../toolkit/use-animation.tsx";
import { useNotifier, useOwned, useSelected } from "../../../toolkit/use-value.ts";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, runAction } from "../../press.tsx";
import { type BoxMemory, useBox } from "../../use-box.tsx";
import { useTheme } from "../../use-theme.tsx";
import { NActionButton } from "../controls/action-button.tsx";
import { PictureButton } from "../controls/picture-button.tsx";
import { NCoverImage } from "./cover-image.tsx";
import styles from "./hero-carousel.module.css";
import { type CarouselSettings, NHeroCarouselState, type PreviewEvents } from "./hero-carousel-state.ts";
import type { HeroSlide } from "./hero-slide.ts";
import { SlideArt } from "./slide-art.tsx";
import { useSwipe } from "./swipe.tsx";
import { NTitleCover } from "./title-cover.tsx";

/** From this width on, thumbnails stand beside the text and previews take only a part of the slide. */
const WIDE = 720;

/** What a preview gets: the calls with which it tells how it goes, and whether it covers the whole slide. */
export interface PreviewRequest extends PreviewEvents {
  readonly narrow: boolean;
}

interface CarouselProps {
  readonly slides: readonly HeroSlide[];
  /** Whether the slides are still loading: only the empty frame is shown. */
  readonly loading?: boolean;
  /** Gives something that starts playing at once, or null where the slide has nothing to play. */
  readonly previewBuilder?: ((index: number, request: PreviewRequest) => ReactNode) | null;
  /** Whether it may move on and open previews by itself. */
  readonly autoPreview: boolean;
  readonly muted: boolean;
  readonly onToggleMute?: PressAction | null;
  /** What the sound button does while the sound is on, and while it is off. */
  readonly muteLabel: string;
  readonly unmuteLabel: string;
  /** The text of the badge on a preview; "" for none. */
  readonly trailerLabel: string;
  readonly playLabel: string;
  readonly detailsLabel: string;
  /**
   * A returned promise is awaited: until it settles the play button is busy, and the carousel
   * neither moves on by itself nor opens previews.
   */
  readonly onPlay: (index: number) => unknown;
  readonly onDetails?: ((index: number) => unknown) | null;
  /**
   * Called for moves by hand as well as automatic ones, and also when the slide that is already
   * shown is chosen again.
   */
  readonly onChanged?: (index: number) => void;
}

/** Titles one at a time, large, with a preview of their films: it moves on by itself for a while. */
export function NHeroCarousel(props: CarouselProps) {
  // `Carousel` isn't mounted while loading, so it begins with a new state at slide 0 when the
  // slides arrive.
  if (props.loading) return <Place />;
  // `Carousel` relies on this: its fallback to `slides[0]!` needs at least one slide.
  if (props.slides.length === 0) return null;
  return <Carousel {...props} />;
}

function Place() {
  return (
    <div className={styles.frame}>
      <div className={`${styles.box} ${styles.loading}`} />
    </div>
  );
}

/**
 * It belongs to the module and not to a component, so all carousels share it and it outlives each
 * of them.
 */
const lastBox: BoxMemory = { box: null };

function Carousel(props: CarouselProps) {
  const { slides, autoPreview, onChanged, onPlay } = props;
  const element = useRef<HTMLElement>(null);
  const box = useBox(element, lastBox);
  // The slide whose film is being opened. The carousel waits with it, but the person may move on.
  const [opening, setOpening] = useState<number | null>(null);
  // While a film is being opened `autoPreview` is off, which makes the state inactive: it closes
  // an open preview and pauses the slide clock. Swipes, arrow keys and thumbnails go on working,
  // as `goTo` doesn't ask whether it is active.
  const state = useCarouselState(element, {
    slides,
    autoPreview: autoPreview && opening === null,
    hasPreviews: Boolean(props.previewBuilder),
    onChanged,
  });
  // The sign is turned round: direction 1 leads to the slide before. `goTo` wraps, so from slide 0
  // that is the last one.
  const swipe = useSwipe((direction) => state.goTo(state.activeSlideIndex - direction));
  const { activeSlideIndex, previewShown } = state;
  // The state learns of a new list only after this render. If slide 4 was shown and the new list
  // has three, `slides[4]` is missing, and the first slide is drawn, to which the state then goes
  // back too.
  const slide = slides[activeSlideIndex] ?? slides[0]!;
  // Until the box has been measured the carousel counts as narrow.
  const isWide = (box?.width ?? 0) >= WIDE;

  const play = async () => {
    setOpening(activeSlideIndex);
    try {
      await onPlay(activeSlideIndex);
    } finally {
      // Only the call that still owns the mark may clear it. If slide 0 is being opened and the
      // person starts slide 2 meanwhile, `opening` is 2, and the end of the first call must leave
      // it so. `finally` clears it after a failure as well.
      setOpening((current) => (current === activeSlideIndex ? null : current));
    }
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (step === undefined) return;
    // Only the two arrow keys get here, so other keys keep their usual effect, while the arrows
    // don't scroll the page as well.
    event.preventDefault();
    state.goTo(activeSlideIndex + step);
  };
  const hover = (event: PointerEvent, hovered: boolean) => {
    // A finger also causes enter and leave events, but it doesn't rest over the carousel as a
    // mouse does, so it must not hold the slide.
    if (event.pointerType === "touch") return;
    state.setHovered(hovered);
    // With the focus the carousel takes the arrow keys. A field in which the person types keeps it.
    const isTyping = document.activeElement?.matches("input, textarea, [contenteditable]");
    // Focus that is already inside, on a button for instance, stays where it is. `preventScroll`
    // keeps the page from jumping just because the mouse came over the carousel.
    if (hovered && !isTyping && !element.current!.contains(document.activeElement)) {
      element.current!.focus({ preventScroll: true });
    }
  };
  // `tabIndex` -1 lets `hover` focus the section without making it a stop for the Tab key. The
  // slides wait for the measured box, while texts and buttons are there from the first render.
  return (
    <div className={styles.frame}>
      <section
        {...swipe}
        ref={element}
        className={styles.box}
        tabIndex={-1}
        aria-label={slide.title}
        onKeyDown={onKeyDown}
        onPointerEnter={(event) => hover(event, true)}
        onPointerLeave={(event) => hover(event, false)}
      >
        {box && <Slides state={state} slides={slides} box={box} isWide={isWide} />}
        <Preview state={state} slide={slide} builder={props.previewBuilder} isWide={isWide} />
        <div className={styles.shade} />
        <Texts
          {...props}
          slide={slide}
          index={activeSlideIndex}
          isOpening={opening === activeSlideIndex}
          play={() => runAction(play)}
        />
        <Controls {...props} slide={slide} previewShown={previewShown} />
        {isWide ? <WideMarks state={state} slides={slides} /> : <Dots slides={slides} selected={activeSlideIndex} />}
      </section>
    </div>
  );
}

/** Tells the state whether the carousel can be seen and what it may do. */
function useCarouselState(element: RefObject<HTMLElement | null>, settings: CarouselSettings): NHeroCarouselState {
  const state = useOwned(() => new NHeroCarouselState(systemClock));
  const isInFront = useIsInFront();
  // The value itself isn't used. It only makes the effect below run again when the wish for less
  // motion changes.
  const isReduced = useSelected(deviceFacts, (facts) => facts.value.reducedMotion);
  // Without a dependency list this runs after every render, so the state holds the newest
  // `onChanged` and settings before the browser paints. That doesn't restart anything by itself,
  // because `configure` compares the slides by content.
  useLayoutEffect(() => state.configure(settings));
  useEffect(() => state.setPageInFront(isInFront), [state, isInFront]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the state reads it for itself.
  useEffect(() => state.syncMotion(), [state, isReduced]);
  // The threshold 0.5 brings a call when half of the carousel comes into view or leaves it.
  // Several entries may arrive together, and only the last tells how things are now. The observer
  // also reports once after `observe`, which replaces the state's first assumption that the
  // carousel is on screen.
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => state.setOnScreen(entries.at(-1)!.intersectionRatio >= 0.5),
      { threshold: [0, 0.5, 1] },
    );
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [state, element]);
  return useNotifier(state);
}

/** The shown slide, fading in over the one before it. */
function Slides(props: { state: NHeroCarouselState; slides: readonly HeroSlide[]; box: PictureSize; isWide: boolean }) {
  const { state, slides, box, isWide } = props;
  const { activeSlideIndex } = state;
  // There are at most two layers, the lower one being the slide that is left. The ids only grow
  // and serve as keys, so a slide that comes back gets a new element and fades in again.
  const [layers, setLayers] = useState([{ id: 0, index: activeSlideIndex }]);
  const top = layers.at(-1)!;
  // Setting state during the render makes React repeat it at once, before the old layers are
  // painted. Only the top layer is kept: from slide 0 to 1 the layers are 0 and 1, and if slide 2
  // follows during the fade they are 1 and 2.
  if (top.index !== activeSlideIndex) setLayers([top, { id: top.id + 1, index: activeSlideIndex }]);
  return layers.map(({ id, index }) => {
    // A leaving layer may point past the end of a shorter list and then draws nothing. A new list
    // at the same index changes the picture without a fade, because the layer stays.
    const slide = slides[index];
    return (
      slide && (
        <SlideLayer key={id} state={state} index={index} fadesIn={id > 0} onShown={() => setLayers(layers.slice(-1))}>
          <SlideArt
            slide={slide}
            box={box}
            wide={isWide}
            behindPreview={state.previewShown && index === activeSlideIndex}
          />
        </SlideLayer>
      )
    );
  });
}

function SlideLayer(props: {
  state: NHeroCarouselState;
  index: number;
  fadesIn: boolean;
  onShown: () => void;
  children: ReactNode;
}) {
  const { state, index, fadesIn, onShown, children } = props;
  const layer = useRef<HTMLDivElement>(null);
  // Both layers follow the same clock, but `slideScale` lets only the active slide shrink, from
  // 1.08 through 1.04 at half time to 1. The one that is leaving keeps the scale noted when it was
  // left, so it doesn't jump as the clock restarts.
  useSmoothMotion(layer, state.clock.controller, (passed) => ({
    transform: `scale(${state.slideScale(index, passed)})`,
  }));
  // The fade starts once but may end several renders later. It has to call the newest `onShown`,
  // as an older one would put back a list of layers from an earlier render.
  const latest = useRef(onShown);
  useLayoutEffect(() => {
    latest.current = onShown;
  });
  useLayoutEffect(() => {
    // The very first layer has nothing beneath it to fade over, so it is simply there.
    if (!fadesIn) return;
    // Started in a layout effect, the fade is in place before the first paint, so the new slide
    // doesn't flash up at full opacity.
    const fade = layer.current!.animate({ opacity: [0, 1] }, { duration: 200 });
    fade.onfinish = () => latest.current();
    // A cancelled animation doesn't call `onfinish`, so a layer that has been removed no longer
    // changes the list.
    return () => fade.cancel();
  }, [fadesIn]);
  return (
    <div ref={layer} className={styles.slide}>
      {children}
    </div>
  );
}

function Preview(props: {
  state: NHeroCarouselState;
  slide: HeroSlide;
  builder: CarouselProps["previewBuilder"];
  isWide: boolean;
}) {
  const { state, slide, builder, isWide } = props;
  const { previewIndex, previewEvents: events, previewShown } = state;
  // The same object is kept until the events or the width class change, so other renders don't
  // give the preview a new request. Copying the calls is harmless: their guard compares the
  // state's own events object, not this one.
  const request = useMemo(() => events && { ...events, narrow: !isWide }, [events, isWide]);
  if (previewIndex === null || !request) return null;
  // The preview is built as soon as the state opens it, before it is shown, and its `onStarted`
  // then makes it visible. Where the builder gives nothing no event comes, so the state closes the
  // preview after its ten second limit and marks the slide as tried.
  const preview = builder?.(previewIndex, request);
  if (!preview) return null;
  // This is a test and not the ratio: null, 0, negative, NaN and infinite values all lead to 16 /
  // 9 below, while 2.35 is taken as it is.
  const aspect = slide.previewAspect && Number.isFinite(slide.previewAspect) && slide.previewAspect > 0;
  return (
    <div
      key={`preview-${previewIndex}`}
      className={`${styles.preview} ${isWide ? styles.aside : ""} ${previewShown ? styles.shown : ""}`}
      style={isWide ? { aspectRatio: aspect ? slide.previewAspect! : 16 / 9 } : undefined}
    >
      {preview}
      <PreviewProgress state={state} />
    </div>
  );
}

function PreviewProgress({ state }: { state: NHeroCarouselState }) {
  const bar = useRef<HTMLDivElement>(null);
  const track = useRef<HTMLDivElement>(null);
  // At 0 the whole track is invisible, so nothing shows before the first progress, nor after a
  // preview closes, when the state sets the value back.
  useMotion(track, state.progress, (played) => ({ opacity: played > 0 ? 1 : 0 }));
  useMotion(bar, state.progress, (played) => ({ transform: `scaleX(${played})` }));
  return (
    <div ref={track} className={styles.played}>
      <div ref={bar} />
    </div>
  );
}

function Texts(props: CarouselProps & { slide: HeroSlide; index: number; isOpening: boolean; play: () => void }) {
  const { slide, index, isOpening, play, playLabel, detailsLabel, onDetails } = props;
  const { title, eyebrow, badge, rating, subtitle } = slide;
  const { actionGradient } = useTheme().tokens;
  // Null and empty texts leave out their element, and the middle row goes entirely when badge,
  // rating and subtitle are all missing. `play` comes already wrapped in `runAction`, whereas
  // `onDetails` is wrapped here.
  return (
    <div className={styles.texts}>
      {eyebrow && <div className={styles.eyebrow}>{eyebrow}</div>}
      <h2 className={styles.title}>{title}</h2>
      {(badge || rating || subtitle) && (
        <div className={styles.meta}>
          {badge && <span className={styles.badge}>{badge}</span>}
          {rating && (
            <span className={styles.rating}>
              <NIcon glyph={glyphs.star} /> {rating}
            </span>
          )}
          {subtitle && <span>{subtitle}</span>}
        </div>
      )}
      <div className={styles.buttons}>
        <NActionButton label={playLabel} filled size="compact" shadows={[]} busy={isOpening} onPressed={play} />
        {onDetails && (
          <button
            type="button"
            className={`${styles.details} ${actionGradient ? styles.large : ""}`}
            onClick={() => runAction(() => onDetails(index))}
          >
            <Ink />
            {detailsLabel}
          </button>
        )}
      </div>
    </div>
  );
}

function Controls(props: CarouselProps & { slide: HeroSlide; previewShown: boolean }) {
  const { slide, previewShown, trailerLabel, muted, onToggleMute, muteLabel, unmuteLabel } = props;
  // The label names what a press will do, not how things are: with the sound off it offers to turn
  // it on.
  const label = muted ? unmuteLabel : muteLabel;
  // A slide with `hasPreview` gets the sound button before its film is visible, so the sound can
  // be chosen in advance. The badge waits until the preview is shown.
  return (
    <div className={styles.controls}>
      {previewShown && trailerLabel && <span className={`${styles.badge} ${styles.trailer}`}>{trailerLabel}</span>}
      {onToggleMute && (previewShown || slide.hasPreview) && (
        <PictureButton icon={muted ? glyphs.volumeX : glyphs.volume2} label={label} onPressed={onToggleMute} />
      )}
    </div>
  );
}

function Dots(props: { slides: readonly HeroSlide[]; selected: number }) {
  return (
    <div className={styles.dots} aria-hidden="true">
      {props.slides.map((slide, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two slides may have the same title.
        <span key={`${slide.title} ${i}`} className={i === props.selected ? styles.selected : ""} />
      ))}
    </div>
  );
}

/** Thumbnails, or only dots while a preview plays and the mouse is elsewhere. */
function WideMarks({ state, slides }: { state: NHeroCarouselState; slides: readonly HeroSlide[] }) {
  const hasMouse = useSelected(deviceFacts, (facts) => facts.value.hasMouse);
  // Without a mouse nobody could hover to bring the thumbnails back, so they stay. Hovering
  // changes the drawing only while a preview is shown, which is why `setHovered` notifies only
  // then.
  const isCompact = state.previewShown && !state.hovered && hasMouse;
  return (
    <div className={`${styles.marks} ${isCompact ? styles.compact : ""}`}>
      <Dots slides={slides} selected={state.activeSlideIndex} />
      <div className={styles.thumbnails}>
        {slides.map((slide, i) => {
          // The selected thumbnail can be pressed too: `goTo` then closes an open preview and
          // starts the slide's time from the beginning.
          const isSelected = i === state.activeSlideIndex;
          return (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: two slides may have the same title.
              key={`${slide.title} ${i}`}
              type="button"
              className={`${styles.thumbnail} ${isSelected ? styles.selected : ""}`}
              aria-label={slide.title}
              aria-current={isSelected || undefined}
              onClick={() => state.goTo(i)}
            >
              {slide.image ? <NCoverImage source={slide.image} fallback={coverOf(slide)} /> : coverOf(slide)}
              {isSelected && <ClockBar state={state} />}
            </button>
          );
        })}
      </div>
    </div>
  );
}

/**
 * Used both where a slide has no picture and as the fallback handed to `NCoverImage`.
 */
function coverOf({ title }: HeroSlide): ReactNode {
  return <NTitleCover title={title} showText={false} />;
}

/** A bar that fills until the next slide comes. */
function ClockBar({ state }: { state: NHeroCarouselState }) {
  const bar = useRef<HTMLSpanElement>(null);
  // This is the clock that also shrinks the slide, so the bar is full at the moment the slide
  // reaches scale 1.
  useMotion(bar, state.clock.controller, (passed) => ({ transform: `scaleX(${passed})` }));
  return <span ref={bar} className={styles.clock} />;
}
