/*
 * Draws what lies over a film: the controls, the big discs in the middle, messages, loading, the
 * badge, notices and the unlock button. The components keep no state; what shows follows from the
 * props alone, and the texts arrive already translated. `PlayerControlsLayer` only arranges the
 * parts it is handed, so the caller decides what fills its slots. Presses on the plain buttons
 * here go through `runAction`, and those buttons share `keepFocus`, which a new button over the
 * film needs too.
 */
import type { ReactNode } from "react";
import { NSpinner } from "../kit/art/spinner.tsx";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { Ink } from "../kit/ink.tsx";
import { type PressAction, runAction } from "../kit/press.tsx";
import styles from "./player-overlays.module.css";

/** The controls over a film: its title above, the way to play it in the middle, all else below. */
export function PlayerControlsLayer(props: {
  /**
   * Hidden controls stay mounted; `inert` then keeps presses, focus and screen readers away from
   * them.
   */
  visible: boolean;
  title: string;
  backLabel: string;
  onBack: PressAction;
  transport?: ReactNode;
  /**
   * Without it the whole lower part is left out, so `positionText`, `durationText` and `buttons`
   * don't show either.
   */
  seekBar?: ReactNode;
  positionText?: string;
  durationText?: string;
  buttons?: ReactNode;
  /**
   * Puts the times and the buttons in one row, as "1:05 / 9:30"; otherwise the times get a row of
   * their own above the buttons.
   */
  compact: boolean;
  /** Whether another place of the film is being chosen. */
  seeking?: boolean;
}) {
  const { visible, title, transport, seekBar, positionText, durationText, buttons, compact, seeking = false } = props;
  // Looks that don't apply are `false` and are filtered out before joining: visible and seeking
  // but not compact gives the layer, shown and seeking classes.
  const looks = [visible && styles.shown, compact && styles.compact, seeking && styles.seeking];
  return (
    <div className={[styles.layer, ...looks].filter(Boolean).join(" ")} inert={!visible}>
      <div className={styles.top}>
        <PlayerButton
          className={styles.back}
          icon={glyphs.arrowLeft}
          label={props.backLabel}
          onPressed={props.onBack}
        />
        <h1 className={styles.title}>{title}</h1>
      </div>
      {transport && <div className={styles.transport}>{transport}</div>}
      {seekBar && (
        <div className={styles.bottom}>
          {seekBar}
          {compact ? (
            <div className={styles.buttons}>
              <span className={styles.times}>
                {positionText} / {durationText}
              </span>
              {buttons}
            </div>
          ) : (
            <>
              <div className={styles.times}>
                <span>{positionText}</span>
                <span>{durationText}</span>
              </div>
              <div className={styles.buttons}>{buttons}</div>
            </>
          )}
        </div>
      )}
    </div>
  );
}

/** Pushes the buttons behind it to the end of their row. */
export function ButtonSpace() {
  return <span className={styles.space} />;
}

/** A press leaves the focus where it is, or the space bar would press the button again instead of pausing the film. */
const keepFocus = { onPointerDown: preventDefault, onMouseDown: preventDefault };

/**
 * Cancelling the press doesn't cancel the click that follows, so `onClick` still runs. As a
 * function declaration it is hoisted, which lets `keepFocus` name it above.
 */
function preventDefault(event: { preventDefault(): void }): void {
  event.preventDefault();
}

export function PlayerButton(props: {
  label: string;
  /**
   * Null disables the button.
   */
  onPressed: PressAction | null;
  icon?: Glyph;
  /**
   * Drawn only when there is no `icon`, but added to the spoken name in either case: label
   * "Playback speed" with text "1.5x" is read as "Playback speed 1.5x".
   */
  text?: string;
  className?: string | undefined;
}) {
  const { label, onPressed, icon, text, className } = props;
  return (
    <button
      {...keepFocus}
      type="button"
      className={`${styles.button} ${className ?? ""}`}
      title={label}
      aria-label={text ? `${label} ${text}` : label}
      disabled={!onPressed}
      onClick={() => onPressed && runAction(onPressed)}
    >
      <Ink />
      {icon === undefined ? text : <NIcon glyph={icon} size={24} />}
    </button>
  );
}

/** Plays and pauses, and steps back and on. */
export function PlayerOverlay(props: {
  /**
   * The middle disc names and draws what a press will do, not what the film does now: while
   * playing it shows two bars and `pauseLabel`. Both states call the same `onToggle`.
   */
  playing: boolean;
  playLabel: string;
  pauseLabel: string;
  backLabel: string;
  forwardLabel: string;
  onToggle: PressAction;
  onBack: PressAction;
  onForward: PressAction;
}) {
  const { playing, playLabel, pauseLabel, backLabel, forwardLabel, onToggle, onBack, onForward } = props;
  // A fragment, so the three discs are laid out directly by the element that holds them.
  return (
    <>
      <Disc label={backLabel} onPressed={onBack}>
        <StepIcon glyph={glyphs.rotateCcw} />
      </Disc>
      <Disc label={playing ? pauseLabel : playLabel} onPressed={onToggle} className={styles.main}>
        <svg viewBox="0 0 24 24" aria-hidden="true">
          <path d={playing ? "M6 4h4v16H6zM14 4h4v16h-4z" : "M7 3.5v17l14-8.5z"} />
        </svg>
      </Disc>
      <Disc label={forwardLabel} onPressed={onForward}>
        <StepIcon glyph={glyphs.rotateCw} />
      </Disc>
    </>
  );
}

/**
 * Unlike `PlayerButton` it can't be disabled, and `label` alone is its spoken name, whatever the
 * children contain.
 */
function Disc(props: { label: string; onPressed: PressAction; className?: string | undefined; children: ReactNode }) {
  const { label, onPressed, className, children } = props;
  return (
    <button
      {...keepFocus}
      type="button"
      className={`${styles.disc} ${className ?? ""}`}
      title={label}
      aria-label={label}
      onClick={() => runAction(onPressed)}
    >
      <Ink />
      {children}
    </button>
  );
}

/**
 * The 10 is fixed here and in the `stepBack` and `stepForward` texts, while the callbacks decide
 * how far the film moves. A different step has to be changed in all these places.
 */
function StepIcon({ glyph }: { glyph: Glyph }) {
  return (
    <span className={styles.step}>
      <NIcon glyph={glyph} size={30} />
      <b>10</b>
    </span>
  );
}

/** Takes the film's place when it is over or can't be played. */
export function PlayerMessagePanel(props: {
  title: string;
  /**
   * An empty message draws no paragraph.
   */
  message: string;
  primaryLabel: string;
  onPrimary: PressAction;
  /**
   * This label alone decides whether the second button appears; without `onSecondary` it is passed
   * null as its action.
   */
  secondaryLabel?: string;
  onSecondary?: PressAction;
}) {
  const { title, message, primaryLabel, onPrimary, secondaryLabel, onSecondary } = props;
  return (
    <div className={styles.panel}>
      <div className={styles.message}>
        <h2>{title}</h2>
        {message && <p role="status">{message}</p>}
        <div className={styles.actions}>
          <NActionButton label={primaryLabel} filled onPressed={onPrimary} />
          {secondaryLabel && <NActionButton label={secondaryLabel} textOnly onPressed={onSecondary ?? null} />}
        </div>
      </div>
    </div>
  );
}

/** `veiled` darkens the picture behind it. */
export function PlayerLoading({ label, veiled = false }: { label: string; veiled?: boolean }) {
  // The veil is the same `panel` style that `PlayerMessagePanel` uses, so changing that style
  // changes both.
  return (
    <div className={`${styles.loading} ${veiled ? styles.panel : ""}`}>
      <NSpinner size={40} label={label} />
      {label}
    </div>
  );
}

/** Shows in the middle of the film what a finger or key changes right now. */
export function PlayerCenterBadge(props: { icon?: Glyph; large?: string; small?: string; level: number }) {
  // `level` is clamped before it becomes a width: 0.45 fills 45%, 1.3 fills 100% and -0.2 fills
  // nothing. The level bar is drawn even when icon and texts are left out.
  const { icon, large, small, level } = props;
  return (
    <div className={styles.badge} role="status">
      {icon !== undefined && <NIcon glyph={icon} size={28} />}
      {large && <strong>{large}</strong>}
      {small && <small>{small}</small>}
      <div className={styles.level}>
        <div style={{ width: `${Math.min(Math.max(level, 0), 1) * 100}%` }} />
      </div>
    </div>
  );
}

/** Has room for several notices, one above the other. */
export function PlayerNotices(props: {
  /** In the corner of a small film, or below its title while the controls take that place. */
  place: "bottom" | "corner" | "top";
  children: ReactNode;
}) {
  // "bottom" is the plain look and adds no class; the other two places each add one.
  const look = { bottom: "", corner: styles.small, top: styles.high }[props.place];
  return <div className={`${styles.notices} ${look}`}>{props.children}</div>;
}

/**
 * The button needs both its label and its action; with only one of them the pill shows just the
 * text.
 */
export function PlayerNoticePill(props: { text: string; actionLabel?: string; onAction?: PressAction }) {
  const { text, actionLabel, onAction } = props;
  return (
    <div className={styles.pill} role="status">
      {text}
      {actionLabel && onAction && (
        <button {...keepFocus} type="button" onClick={() => runAction(onAction)}>
          {actionLabel}
        </button>
      )}
    </div>
  );
}

export function PlayerUnlockButton({
  label,
  visible,
  onPressed,
}: {
  label: string;
  /**
   * As with the controls layer, hiding keeps the button mounted and makes it inert, so an unseen
   * button can't unlock the film.
   */
  visible: boolean;
  onPressed: PressAction;
}) {
  return (
    <button
      {...keepFocus}
      type="button"
      className={`${styles.unlock} ${visible ? "" : styles.hidden}`}
      inert={!visible}
      onClick={() => runAction(onPressed)}
    >
      <Ink />
      <NIcon glyph={glyphs.lock} size={24} />
      {label}
    </button>
  );
}
