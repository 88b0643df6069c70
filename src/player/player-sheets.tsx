/*
 * Opens the sheets for speed, tracks and episodes. They share `openSheet`, which holds the
 * controls, waits for the sheet to close and then lets the controls' timer run again. A choice
 * first closes its sheet and then acts on the controller or the view.
 */
import { EpisodePicker } from "../feed/episode-picker.tsx";
import { NSectionLabel } from "../kit/content/rows/list-group.tsx";
import { NOptionSheet } from "../kit/overlays/option-sheet.tsx";
import type { PopupBuilder } from "../kit/overlays/popup.tsx";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import { showSideSheet } from "../kit/overlays/side-sheet.tsx";
import { deviceFacts } from "../toolkit/device-facts.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { formatPlaybackRate } from "./playback-format.ts";
import { type MediaTrack, PlayerDisposedError } from "./player-controller.ts";
import { PlayerTexts } from "./player-texts.ts";
import type { PlayerViewState } from "./player-view-state.ts";

const RATES = [0.5, 0.75, 1, 1.25, 1.5, 2, 3] as const;
/** Stands for no subtitles among the ids of tracks. */
const NO_SUBTITLES = "";

/** Opens a sheet beside or below the film. The controls stay until it has closed. */
async function openSheet(context: UiContext, view: PlayerViewState, title: string, build: PopupBuilder<void>) {
  // Read once, on opening: 900 by 400 gets the side sheet, while 400 by 900, or a square, gets the
  // adaptive one.
  const { width, height } = deviceFacts.value;
  view.holdControls();
  await (width > height ? showSideSheet : showAdaptiveSheet)(context, build, title);
  // The page may have gone while its sheet was open; then there are no controls left to time.
  if (context.mounted) view.restartControlsTimer();
}

export function openSpeedSheet(context: UiContext, view: PlayerViewState): Promise<void> {
  const texts = new PlayerTexts(context);
  const title = texts.of("speed");
  // `as const` keeps each entry a pair of rate and label instead of a mixed array.
  const options = RATES.map((rate) => [rate, rate === 1 ? texts.of("normalSpeed") : formatPlaybackRate(rate)] as const);
  return openSheet(context, view, title, (close) => (
    <NOptionSheet
      label={title}
      options={options}
      selected={view.snapshot.rate}
      onSelected={(rate) => {
        close();
        return view.controller.setRate(rate);
      }}
    />
  ));
}

export async function openTracksSheet(context: UiContext, view: PlayerViewState): Promise<void> {
  const texts = new PlayerTexts(context);
  const { controller } = view;
  let tracks: readonly MediaTrack[];
  try {
    // Read once, before the sheet opens, so its options and selection don't follow later changes.
    // A controller that is already disposed has nothing to choose from, and no sheet opens; other
    // errors go on to the caller.
    tracks = controller.tracks();
  } catch (error) {
    if (error instanceof PlayerDisposedError) return;
    throw error;
  }
  const audio = tracks.filter(({ kind }) => kind === "audio");
  const subtitles = tracks.filter(({ kind }) => kind === "subtitle");
  // An empty title or language falls through as well, because of `||`. The index counts within one
  // group, so a nameless second subtitle becomes "Track 2" however many audio tracks there are.
  const optionOf = ({ id, title, language }: MediaTrack, index: number) =>
    [id, title || language || `${texts.of("track")} ${index + 1}`] as const;
  const selectedOf = (group: readonly MediaTrack[]) => group.find(({ selected }) => selected)?.id ?? null;
  await openSheet(context, view, texts.of("tracks"), (close) => {
    // Searches only the group the option came from, so an audio and a subtitle track with equal
    // ids can't be mixed up. The option for no subtitles finds no track and thereby turns them
    // off.
    const choose = (group: readonly MediaTrack[]) => (id: string) => {
      close();
      const track = group.find((one) => one.id === id);
      return track ? controller.selectTrack(track) : controller.disableSubtitles();
    };
    // One audio track leaves nothing to choose, so that section needs two. One subtitle track is
    // enough, as "off" is the other choice.
    return (
      <>
        {audio.length > 1 && (
          <>
            <NSectionLabel text={texts.of("audio")} />
            <NOptionSheet
              label={texts.of("audio")}
              options={audio.map(optionOf)}
              selected={selectedOf(audio)}
              onSelected={choose(audio)}
            />
          </>
        )}
        {subtitles.length > 0 && (
          <>
            <NSectionLabel text={texts.of("subtitles")} />
            <NOptionSheet
              label={texts.of("subtitles")}
              options={[[NO_SUBTITLES, texts.of("off")], ...subtitles.map(optionOf)]}
              selected={selectedOf(subtitles) ?? NO_SUBTITLES}
              onSelected={choose(subtitles)}
            />
          </>
        )}
      </>
    );
  });
}

export async function openEpisodesSheet(context: UiContext, view: PlayerViewState): Promise<void> {
  const { episodes } = view;
  // A film without episodes opens nothing, and the controls aren't held.
  if (!episodes) return;
  await openSheet(context, view, new PlayerTexts(context).of("episodes"), (close) => (
    <div style={{ padding: "0 var(--n-space-l) var(--n-space-l)" }}>
      <EpisodePicker
        episodes={episodes.list}
        onSelect={(episode) => {
          close();
          return view.playEpisode(episode);
        }}
      />
    </div>
  ));
}
