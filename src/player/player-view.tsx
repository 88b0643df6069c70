/*
 * Draws the player page from a PlayerViewState and turns keys, pointer moves, button presses and
 * the shape of the device into calls on that object. Playback state lives in the view: its
 * notifications redraw PlayerView, which hands the same object down to the layers over the film
 * and, while the film is inline, to the part below it. Overlay picks one set of layers for the
 * current status, so loading, failure, end, lock and normal playback exclude each other. What is
 * kept here is small: the focus of the page, and a colour sampled from the film's pictures that
 * goes back into the page as the CSS variable `--edge`.
 */
import { type KeyboardEvent, memo, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { formatDuration } from "../base/format-time.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { EpisodePicker, episodesExtent } from "../feed/episode-picker.tsx";
import { glyphs } from "../kit/glyphs.ts";
import type { FilmPicture } from "../platform/media/film-canvas.tsx";
import { darkThemeFor } from "../theme/app-theme.ts";
import { ThemedArea } from "../theme/theme-provider.tsx";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { PopScope } from "../toolkit/navigator.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import { formatPlaybackRate, formatSignedOffset } from "./playback-format.ts";
import { PlayerAdSlot } from "./player-ad-slot.tsx";
import { PlayerGestures } from "./player-gestures.tsx";
import {
  ButtonSpace,
  PlayerButton,
  PlayerCenterBadge,
  PlayerControlsLayer,
  PlayerLoading,
  PlayerMessagePanel,
  PlayerNoticePill,
  PlayerNotices,
  PlayerOverlay,
  PlayerUnlockButton,
} from "./player-overlays.tsx";
import { PlayerSeekBar } from "./player-seek-bar.tsx";
import { openEpisodesSheet, openSpeedSheet, openTracksSheet } from "./player-sheets.tsx";
import { PlayerTexts } from "./player-texts.ts";
import styles from "./player-view.module.css";
import { type PlayerViewState, SEEK_STEP_MS } from "./player-view-state.ts";
import { VideoSurface } from "./video-surface.tsx";
import { WatchProgressStore } from "./watch-progress-store.ts";

/** The film with all that lies over it and, on an upright screen, what belongs to it below. Dark in every theme. */
export function PlayerView({ view }: { view: PlayerViewState }) {
  useNotifier(view);
  const page = useRef<HTMLDivElement>(null);
  const { width, height, hasMouse } = useValue(deviceFacts);
  // The effect has no cleanup: taking the page away doesn't close the player. What start()
  // subscribes to is tied to the view and lasts until its dispose().
  useEffect(() => view.start(), [view]);
  // Key events bubble only from the focused element, so the page takes the focus at once;
  // otherwise the first key press would miss onKeyDown.
  useEffect(() => page.current!.focus({ preventScroll: true }), []);
  // Also runs when the page appears, so a device already held sideways goes straight to full
  // screen. A square screen counts as portrait. Turning upright ends only a full screen that
  // turning began; one chosen with the button stays, because followTurn checks for that.
  useEffect(() => {
    // The shape of a window says nothing of how somebody holds it.
    if (!hasMouse) view.followTurn(width > height ? "landscape" : "portrait");
  }, [view, width, height, hasMouse]);
  useWindowFullScreen(view);
  // The source serves as the key of the film: a new episode brings a new source, and with it a new
  // search for a colour.
  const [edge, follow] = useLowerEdge(view.source);

  const { snapshot, isInline, controlsVisible } = view;
  // There is no dependency list on purpose: any redraw may hide the controls or remove the button
  // that has the focus, so the check follows each one, before the browser paints.
  useLayoutEffect(() => takeLostFocus(page.current!));
  const onKeyDown = (event: KeyboardEvent) => {
    // Comes before all the checks, so that any key brings the controls back, even one that the
    // player has no use for. When the view is locked, this is what makes the unlock button appear.
    view.revealControls();
    // Space and Enter press a button that has the focus.
    const isForButton = (event.key === " " || event.key === "Enter") && event.target !== event.currentTarget;
    // Combinations with Ctrl, Alt or Meta are left to the browser. Without this, Ctrl+F would
    // switch full screen, since onKey sees only the letter.
    if (isForButton || event.ctrlKey || event.altKey || event.metaKey) return;
    // The browser's own reaction, such as scrolling on an arrow key, is stopped only for keys the
    // view has claimed. A held "m" is claimed too, though its repeats do nothing.
    if (view.onKey(event.key, event.repeat)) event.preventDefault();
  };
  // In full screen the first step back is held up and only ends full screen; the next one leaves
  // the page. The back button on the film differs: goBack() does both at once.
  return (
    <PopScope canPop={!view.fullScreen} onPop={(popped) => !popped && view.setFullScreen(false)}>
      <ThemedArea theme={darkThemeFor()}>
        <div
          ref={page}
          className={[styles.page, isInline && styles.inline, !controlsVisible && styles.quiet]
            .filter(Boolean)
            .join(" ")}
          style={{ "--edge": edge } as object}
          tabIndex={-1}
          role="application"
          aria-label={view.source.displayTitle}
          onKeyDown={onKeyDown}
          onPointerMove={({ pointerType }) => pointerType === "mouse" && !view.locked && view.revealControls()}
        >
          <div className={styles.film}>
            <VideoSurface
              controller={view.controller}
              size={snapshot.videoSize}
              playing={snapshot.status === "playing"}
              fit="contain"
              onPicture={follow}
            />
            <PlayerGestures view={view} />
            <Overlay view={view} />
          </div>
          {isInline && (
            <div className={styles.below}>
              <Below view={view} title={view.source.displayTitle} />
            </div>
          )}
        </div>
      </ThemedArea>
    </PopScope>
  );
}

/** Gives the page the focus if it has gone with the hidden controls: otherwise no key would reach the film. */
function takeLostFocus(page: HTMLElement): void {
  // The browser moves the focus to the body when the focused element is removed, while hidden
  // controls may keep it inside an inert part. A focus anywhere else, such as in a sheet outside
  // the page, isn't lost and stays.
  const { activeElement } = document;
  const isLost = activeElement === document.body || (page.contains(activeElement) && activeElement!.closest("[inert]"));
  // When the page itself lies in an inert part, something else has the turn, and the focus isn't
  // pulled away from it.
  if (isLost && !page.closest("[inert]")) page.focus({ preventScroll: true });
}

/** Drawn anew only when something in it has changed: the film tells where it is many times a second. */
const Below = memo(function Below({ view, title }: { view: PlayerViewState; title: string }) {
  // The view is the same object on every redraw of the parent, so memo lets through only a changed
  // title. Whatever else must appear here in time needs a subscription of its own, as the watch
  // progress below has.
  const context = useUiContext();
  useNotifier(WatchProgressStore.instance);
  return (
    <div className={styles.scroller}>
      <h2 className={styles.title}>{title}</h2>
      {view.hasEpisodes && (
        <>
          <h3 className={styles.heading}>
            {new PlayerTexts(context).of("episodes")}{" "}
            <span>{episodesExtent(pagesLocalizationsOf(context), view.episodes!.list)}</span>
          </h3>
          <EpisodePicker episodes={view.episodes!.list} onSelect={(episode) => view.playEpisode(episode)} />
        </>
      )}
      <div className={styles.ad}>
        <PlayerAdSlot />
      </div>
    </div>
  );
});

/** The browser around the app has its own ways out of full screen. */
function useWindowFullScreen(view: PlayerViewState): void {
  useEffect(() => {
    // The event comes on entering full screen as well, hence the look at fullscreenElement. The
    // check of view.fullScreen keeps a full screen that the view has already ended from being
    // ended twice.
    const follow = () => {
      if (!document.fullscreenElement && view.fullScreen) view.setFullScreen(false);
    };
    document.addEventListener("fullscreenchange", follow);
    return () => document.removeEventListener("fullscreenchange", follow);
  }, [view]);
}

/** A picture darker than this counts as black: many films begin with one. */
const DARK = 24;

/** The colour at the lower edge of a film's first picture that shows something. */
function useLowerEdge(film: unknown): [color: string | undefined, follow: (picture: FilmPicture) => void] {
  const [edge, setEdge] = useState<{ readonly film: unknown; readonly color: string } | null>(null);
  // A ref and not state: pictures keep coming, and `follow` must see at once that the film is
  // settled, without waiting for a redraw.
  const known = useRef<unknown>(null);
  const follow = useCallback(
    ({ data, width, height }: FilmPicture) => {
      if (known.current === film) return;
      const sum = [0, 0, 0];
      // Takes about 32 samples whatever the width: 1920 pixels give a step of 60. Below 64 pixels
      // the step is 1, since a step of 0 would never end the loop.
      const step = Math.max(1, Math.floor(width / 32));
      let count = 0;
      for (let x = 0; x < width; x += step, count++) {
        // Start of a pixel in the bottom row, at four bytes each. In a picture 4 wide and 2 high,
        // x = 1 gives (1 * 4 + 1) * 4 = 20. The fourth byte is skipped.
        const at = ((height - 1) * width + x) * 4;
        for (const i of [0, 1, 2]) sum[i]! += data[at + i]!;
      }
      const [red, green, blue] = sum.map((value) => Math.round(value / count));
      // The brightest channel decides: an average of 10, 12, 30 passes, 20, 23, 23 doesn't.
      // Leaving before the film is marked as known lets the next picture try again.
      if (Math.max(red!, green!, blue!) < DARK) return;
      known.current = film;
      setEdge({ film, color: `rgb(${red} ${green} ${blue})` });
    },
    [film],
  );
  // The colour isn't compared with the current film, so after a change of episode the former one
  // stays until the new film has a picture bright enough.
  return [edge?.color, follow];
}

/**
 * The order of the cases matters. Loading, failure and end come before the lock, so their panels
 * and way back can be used even on a locked view.
 */
function Overlay({ view }: { view: PlayerViewState }) {
  const texts = new PlayerTexts(useUiContext());
  const { snapshot, source, isInline } = view;
  const back = () => view.goBack();
  const top = (
    <PlayerControlsLayer
      visible
      title={source.displayTitle}
      backLabel={texts.of("back")}
      onBack={back}
      compact={isInline}
    />
  );
  // isAdvancing holds while the status is "ended", so it must be asked before that case: otherwise
  // the finished panel would flash up between two episodes. If the next episode can't be played,
  // isAdvancing turns false and that panel appears after all.
  if (snapshot.status === "idle" || snapshot.status === "opening" || view.isAdvancing) {
    return (
      <>
        <PlayerLoading label={texts.of("loading")} veiled={snapshot.videoSize !== null} />
        {top}
      </>
    );
  }
  if (snapshot.status === "error") {
    const { title, message } = texts.failure(snapshot.error, source.isFile);
    const backAction = { label: texts.of("back"), run: back };
    const retry = { label: texts.of("retry"), run: () => view.startPlayback() };
    // Only a network failure offers another attempt, and then as the main action; for other kinds,
    // going back is the sole button. Retrying opens the same source, from the last good position
    // if the stall left one.
    const [primary, secondary] = snapshot.error?.kind === "network" ? [retry, backAction] : [backAction];
    return (
      <>
        <PlayerMessagePanel
          title={title}
          // There is no room for both a notice and the message.
          message={view.notice === null ? message : texts.notice(view.notice)}
          primaryLabel={primary!.label}
          onPrimary={primary!.run}
          {...(secondary && { secondaryLabel: secondary.label, onSecondary: secondary.run })}
        />
        {top}
      </>
    );
  }
  const notices = <Notices view={view} texts={texts} />;
  if (snapshot.status === "ended") {
    return (
      <>
        <PlayerMessagePanel
          title={texts.of("finished")}
          message=""
          primaryLabel={texts.of("playAgain")}
          onPrimary={() => view.playAgain()}
          secondaryLabel={texts.of("back")}
          onSecondary={back}
        />
        {notices}
      </>
    );
  }
  // Neither controls nor notices are drawn here. The button follows controlsVisible, so it fades
  // with the same timer and returns on a tap or key.
  if (view.locked) {
    const { controlsVisible } = view;
    return (
      <PlayerUnlockButton
        label={texts.of("unlock")}
        visible={controlsVisible}
        onPressed={() => view.setLocked(false)}
      />
    );
  }
  return (
    <>
      <Controls view={view} texts={texts} />
      {snapshot.status === "buffering" && <PlayerLoading label={texts.of("loading")} />}
      <Badges view={view} />
      {notices}
    </>
  );
}

function Controls({ view, texts }: { view: PlayerViewState; texts: PlayerTexts }) {
  const context = useUiContext();
  const { snapshot, source, isInline, dragPreview, fullScreen } = view;
  const { position, duration, buffered, rate, isActive } = snapshot;
  // Fraction of the film for the seek bar: 30,000 of 120,000 ms gives 0.25. The duration is 0
  // until it is known, and a division by it would give NaN.
  const part = (time: number) => (duration > 0 ? time / duration : 0);
  // Made once for two places: beside the previous button on a wide film, after the space on an
  // inline one. A null onPressed marks that no episode follows.
  const next = (
    <PlayerButton
      icon={glyphs.skipForward}
      label={texts.of("nextEpisode")}
      onPressed={view.hasNextEpisode ? () => view.stepEpisode(1) : null}
    />
  );
  // During a drag the preview takes the place of the position in bar and text, and the true
  // position becomes the mark. The bar reports fractions, so 0.25 of 120,000 ms previews 30,000;
  // the film moves only when endSeek() runs.
  return (
    <PlayerControlsLayer
      visible={view.controlsVisible}
      title={source.displayTitle}
      backLabel={texts.of("back")}
      onBack={() => view.goBack()}
      compact={isInline}
      seeking={dragPreview !== null}
      transport={
        <PlayerOverlay
          playing={isActive}
          playLabel={texts.of("play")}
          pauseLabel={texts.of("pause")}
          backLabel={texts.of("stepBack")}
          forwardLabel={texts.of("stepForward")}
          onToggle={() => view.togglePlay()}
          onBack={() => view.seekBy(-SEEK_STEP_MS)}
          onForward={() => view.seekBy(SEEK_STEP_MS)}
        />
      }
      seekBar={
        <PlayerSeekBar
          value={part(dragPreview ?? position)}
          buffered={part(buffered)}
          mark={dragPreview === null ? null : part(position)}
          valueText={`${formatDuration(dragPreview ?? position)} / ${formatDuration(duration)}`}
          onChange={(value) => view.previewSeek(duration * value)}
          onChangeEnd={duration > 0 ? () => view.endSeek() : null}
          onCancel={() => view.previewSeek(null)}
          label={texts.of("progress")}
          compact={isInline}
        />
      }
      positionText={formatDuration(dragPreview ?? position)}
      durationText={formatDuration(duration)}
      buttons={
        <>
          {!isInline && (
            <PlayerButton icon={glyphs.lock} label={texts.of("lock")} onPressed={() => view.setLocked(true)} />
          )}
          {view.hasEpisodes && !isInline && (
            <>
              <PlayerButton
                icon={glyphs.skipBack}
                label={texts.of("previousEpisode")}
                onPressed={view.hasPreviousEpisode ? () => view.stepEpisode(-1) : null}
              />
              {next}
            </>
          )}
          <ButtonSpace />
          {view.hasEpisodes && isInline && next}
          {view.hasEpisodes && !isInline && (
            <PlayerButton
              icon={glyphs.listVideo}
              label={texts.of("episodes")}
              onPressed={() => openEpisodesSheet(context, view)}
            />
          )}
          <PlayerButton
            text={formatPlaybackRate(rate)}
            label={texts.of("speed")}
            onPressed={() => openSpeedSheet(context, view)}
          />
          <PlayerButton
            icon={glyphs.captions}
            label={texts.of("tracks")}
            onPressed={() => openTracksSheet(context, view)}
          />
          <PlayerButton
            icon={fullScreen ? glyphs.minimize : glyphs.maximize}
            label={texts.of(fullScreen ? "exitFullScreen" : "fullScreen")}
            onPressed={() => view.setFullScreen(!fullScreen)}
          />
        </>
      }
    />
  );
}

function Badges({ view }: { view: PlayerViewState }) {
  const { snapshot, dragPreview, volume } = view;
  const { position, duration } = snapshot;
  // With the film at 60,000 ms and a preview of 90,000, the badge shows the target large and the
  // offset of +30,000 small.
  return (
    <>
      {dragPreview !== null && (
        <PlayerCenterBadge
          large={formatDuration(dragPreview)}
          small={formatSignedOffset(dragPreview - position)}
          level={duration > 0 ? dragPreview / duration : 0}
        />
      )}
      {volume.isBadgeShown && (
        <PlayerCenterBadge icon={volume.level > 0 ? glyphs.volume2 : glyphs.volumeX} level={volume.level} />
      )}
    </>
  );
}

function Notices({ view, texts }: { view: PlayerViewState; texts: PlayerTexts }) {
  const { isInline, controlsVisible, notice, resumedFrom, snapshot, isOnline } = view;
  // An inline film with visible controls has room for little, so the resume pill is left out at
  // "top". It shows up once the controls hide, provided its time hasn't run out.
  const place = !isInline ? "bottom" : controlsVisible ? "top" : "corner";
  // Being offline is mentioned only when the film waits for data; what is already buffered plays
  // on without a word.
  const isStuck = !isOnline && snapshot.status === "buffering";
  // A notice displaces the offline text, while the resume pill can stand beside either.
  return (
    <PlayerNotices place={place}>
      {resumedFrom !== null && place !== "top" && (
        <PlayerNoticePill
          text={texts.resumedFrom(formatDuration(resumedFrom))}
          actionLabel={texts.of("startOver")}
          onAction={() => view.startOver()}
        />
      )}
      {notice === null && isStuck && <PlayerNoticePill text={texts.of("offline")} />}
      {notice !== null && <PlayerNoticePill text={texts.notice(notice)} />}
    </PlayerNotices>
  );
}
