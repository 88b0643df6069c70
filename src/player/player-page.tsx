/*
 * Makes the route that shows a film. When the route is built, `PlayerPage` creates one
 * `PlayerViewState` with its own controller, wires it to the network state, screen, clock and
 * navigator, and leaves all drawing to `PlayerView`.
 */
import { TrackedPage } from "../reporting/tracked-page.tsx";
import { EngineHost } from "../tabs/engine-host.ts";
import { systemClock } from "../toolkit/clock.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { setImmersive } from "../toolkit/full-screen.tsx";
import type { RouteSpec } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import type { PlaybackSource } from "./playback-source.ts";
import { PlayerController } from "./player-controller.ts";
import { PlayerView } from "./player-view.tsx";
import { type PlayerEpisodeContext, type PlayerScreen, PlayerViewState } from "./player-view-state.ts";

/**
 * Getters, so that each read gives the present size; plain values would keep the size from when
 * the module was loaded, even after the device is turned.
 */
const screen: PlayerScreen = {
  get width() {
    return deviceFacts.value.width;
  },
  get height() {
    return deviceFacts.value.height;
  },
  setFullScreen: setImmersive,
};

export function playerPageRoute(source: PlaybackSource, episodes: PlayerEpisodeContext | null = null): RouteSpec {
  return {
    name: "player",
    build: () => (
      <TrackedPage pageName="player">
        <PlayerPage source={source} episodes={episodes} />
      </TrackedPage>
    ),
  };
}

function PlayerPage({ source, episodes }: { source: PlaybackSource; episodes: PlayerEpisodeContext | null }) {
  const context = useUiContext();
  // Built in a function, as a plain `new` here would make another controller on each render.
  // `close` pops only while this route is the current one, so a late call can't remove a page
  // above it.
  const view = useOwned(
    () =>
      new PlayerViewState({
        controller: new PlayerController(),
        source,
        episodes,
        online: EngineHost.instance.onlineNotifier,
        screen,
        clock: systemClock,
        // `pop` doesn't ask the page whether it may close: it would only want to leave full screen, which it has.
        close: () => context.route?.isCurrent && context.navigator.pop(),
      }),
  );
  return <PlayerView view={view} />;
}
