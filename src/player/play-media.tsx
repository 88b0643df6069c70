import { appLocalizationsOf } from "../base/localizations.ts";
import { EpisodeList } from "../feed/episode-list.ts";
import type { FeedClient } from "../feed/feed-client.ts";
import type { FeedAction, FeedItem } from "../feed/feed-item.ts";
import type { FeedEpisode } from "../feed/feed-page.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { EngineHost } from "../tabs/engine-host.ts";
import { systemClock, within } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { PlayRequest } from "./play-request.ts";
import { preparePlayer } from "./playback-library.ts";
import { PlaybackSource } from "./playback-source.ts";
import { playerPageRoute } from "./player-page.tsx";
import { PlayerTexts } from "./player-texts.ts";
import type { PlayerEpisodeContext } from "./player-view-state.ts";
import { PreviewSessions } from "./preview-sessions.ts";
import { watchedEpisodes } from "./watch-progress-store.ts";

/** How long the service may take to say what to play. */
const PATIENCE_MS = 8_000;

type SourceFields = Omit<ConstructorParameters<typeof PlaybackSource>[0], "uri">;

/** Plays a source until the person goes back. Previews that play by themselves end first, and web pages fall silent. */
export async function openPlayer(
  context: UiContext,
  source: PlaybackSource,
  { request = new PlayRequest(), episodes = null }: PlayerOptions = {},
): Promise<void> {
  preparePlayer();
  await PreviewSessions.shared.release();
  if (!context.mounted || request.isOvertaken) return;
  await EngineHost.instance.coverPages(() => context.rootNavigator.push(playerPageRoute(source, episodes)));
}

interface PlayerOptions {
  readonly request?: PlayRequest;
  readonly episodes?: PlayerEpisodeContext | null;
}

/**
 * Plays what the media gateway serves under `address`; false when there is no address or the screen has closed. A
 * request that a later tap has overtaken counts as played, so that the caller doesn't try another way.
 */
async function playFromGateway(
  context: UiContext,
  address: string | null,
  fields: SourceFields,
  options: PlayerOptions & { readonly request: PlayRequest },
): Promise<boolean> {
  if (address === null) return options.request.isOvertaken;
  const isWanted = context.mounted;
  if (isWanted) await openPlayer(context, new PlaybackSource({ ...fields, uri: address }), options);
  revokeMediaUrl(address);
  return isWanted;
}

export function revokeMediaUrl(address: string): void {
  EngineHost.instance.api.revokeMediaUrl(address).catch(() => {});
}

/** Null where the engine has none to give. */
async function addressOrNull(creating: Promise<string | null>): Promise<string | null> {
  try {
    return await creating;
  } catch (error) {
    debugPrint(`player: no media address: ${errorText(error)}`);
    return null;
  }
}

/** What a web page plays, or a file of the cloud drive. */
export interface PageMedia {
  /** The tab whose cookies the server gets. */
  readonly tab: BrowserTab;
  readonly url: string;
  readonly title: string;
  readonly kind?: "video" | "audio";
  readonly headers?: ReadonlyMap<string, string> | null;
  /** The id under which the watch history lists it; without one it isn't listed. */
  readonly showId?: string | null;
  /** Names the film or song where its address changes: many addresses have a signature that is renewed. */
  readonly stableKey?: string;
  /** The tap that has asked for it, where the caller had to wait for something before. */
  readonly request?: PlayRequest;
}

/** Answers whether it was played, once the person has gone back. */
export async function playPageMediaInApp(context: UiContext, media: PageMedia): Promise<boolean> {
  const { tab, url, title, kind = "video", headers = null, showId = null, stableKey = url } = media;
  const { request = new PlayRequest() } = media;
  const address = await addressOrNull(EngineHost.instance.api.createMediaUrl(tab.id, url, headers));
  // The progress is kept under `stableKey`, since the gateway's address is a new one each time.
  return playFromGateway(context, address, { title, kind, showId, stableKey }, { request });
}

/** Plays a short clip in the player. The watch history doesn't list it. */
export async function playClip(context: UiContext, url: string, title: string): Promise<void> {
  const request = new PlayRequest();
  const engine = EngineHost.instance;
  const address = await addressOrNull(engine.createMediaUrlForPartition(engine.storageOf(false), url));
  await playFromGateway(context, address, { title, stableKey: url }, { request });
}

/** Where and for whom a title of the feed is played. */
export interface TitlePlayback {
  readonly context: UiContext;
  readonly incognito: boolean;
  readonly client: FeedClient;
  readonly language: string;
  /** Opens what doesn't play in the app as a page of the web. */
  openPage(url: string): unknown;
}

/** Plays a title: the given episode, perhaps by its number, or of a series the one that is next for this person. */
export async function playTitle(
  playback: TitlePlayback,
  item: FeedItem,
  episode: FeedEpisode | number | null,
): Promise<void> {
  const { context, incognito, client, language } = playback;
  const request = new PlayRequest();
  preparePlayer();
  const list = new EpisodeList({ item, client, language, incognito, ...watchedEpisodes });
  try {
    const known = () => list.ownActionFor(episode);
    const action = await within(systemClock, PATIENCE_MS, list.resolvePlayback(episode), known);
    if (!context.mounted || request.isOvertaken) return;
    if (action && isHttpUrlWithHost(action.target)) {
      const first = typeof episode === "object" ? episode : null;
      await runFeedItemAction(playback, request, action, list, first ?? list.currentEpisode);
      return;
    }
    const notice = item.episodesTotal === null ? "notPlayable" : "episodeNotPlayable";
    showToast(context, new PlayerTexts(context).notice(notice), { tone: "error" });
  } finally {
    list.dispose();
  }
}

/** Plays in the app what can be played there, and opens all else as a page. */
async function runFeedItemAction(
  playback: TitlePlayback,
  request: PlayRequest,
  { kind, target }: FeedAction,
  list: EpisodeList,
  episode: FeedEpisode | null,
): Promise<void> {
  if (kind === "play" && (await playFeedItemInApp(playback, request, target, list, episode))) return;
  if (playback.context.mounted && ["play", "url", "read"].includes(kind)) await playback.openPage(target);
}

async function playFeedItemInApp(
  playback: TitlePlayback,
  request: PlayRequest,
  target: string,
  list: EpisodeList,
  first: FeedEpisode | null,
): Promise<boolean> {
  const { context, incognito } = playback;
  const engine = EngineHost.instance;
  const storage = engine.storageOf(incognito);
  const createAddress = (url: string) => addressOrNull(engine.createMediaUrlForPartition(storage, url));
  const issued: string[] = [];
  let hasClosed = false;
  const { item } = list;
  const fieldsOf = (episode: FeedEpisode | null): SourceFields => {
    const number = episode?.number ?? null;
    const { isChinese } = appLocalizationsOf(context);
    const title = number === null ? item.title : `${item.title}${isChinese ? ` 第 ${number} 集` : ` · Ep ${number}`}`;
    return { title, showId: item.id, episode: number };
  };
  const episodes: PlayerEpisodeContext = {
    list,
    async resolve(episode, action) {
      if (action?.kind !== "play" || !isHttpUrlWithHost(action.target)) return null;
      const address = await createAddress(action.target);
      if (address === null) return null;
      // The person may have gone back meanwhile.
      if (hasClosed) revokeMediaUrl(address);
      else issued.push(address);
      return new PlaybackSource({ ...fieldsOf(episode), uri: address });
    },
  };
  const isSeries = item.episodesTotal !== null;
  const address = await createAddress(target);
  const options = { request, episodes: isSeries ? episodes : null };
  const wasPlayed = await playFromGateway(context, address, fieldsOf(first), options);
  hasClosed = true;
  for (const one of issued) revokeMediaUrl(one);
  return wasPlayed;
}
