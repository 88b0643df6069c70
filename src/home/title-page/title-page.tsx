/*
 * Opens and draws the page of a single title. openTitlePage notes the title in the watch progress
 * store, unless incognito, and pushes the page. FeedDetailPage creates one EpisodeList and hands
 * that same instance to the head's buttons and to the episode section, so the play label and the
 * picker read the same state. Watch progress decides when more episodes are loaded, and related
 * titles are fetched on the side. Opening a related title goes through openTitlePage again with
 * the same services, so pages can stack.
 */
import { useEffect, useState } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../../base/localizations.ts";
import { EpisodeList } from "../../feed/episode-list.ts";
import { EpisodePicker, episodesExtent } from "../../feed/episode-picker.tsx";
import type { Feed } from "../../feed/feed.ts";
import { type FeedCollection, FeedCollections } from "../../feed/feed-collections.ts";
import type { FeedImage, FeedItem } from "../../feed/feed-item.ts";
import type { FeedEpisode } from "../../feed/feed-page.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { type PressAction, runAction } from "../../kit/press.tsx";
import { NBackdropScaffold } from "../../kit/shells/page-scaffold.tsx";
import { pushPage } from "../../kit/shells/push-page.ts";
import { WatchProgressStore, watchedEpisodes } from "../../player/watch-progress-store.ts";
import { TrackedPage } from "../../reporting/tracked-page.tsx";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../../toolkit/use-value.ts";
import { FeedList } from "../titles/feed-list.tsx";
import { feedKindLabel, runningTime } from "../titles/feed-texts.ts";
import { FeedVideoDetailBody } from "./title-hero.tsx";
import styles from "./title-page.module.css";
import { TitleTrailer } from "./title-trailer.tsx";

/** What a title's page can lead to. */
export interface TitleServices {
  readonly feed: Feed;
  readonly language: string;
  readonly incognito: boolean;
  /** Opens what a title leads to on the web. */
  read(item: FeedItem): unknown;
  /** Plays a title: the given episode, or the one that is next. Null where nothing can be played. */
  readonly play: ((item: FeedItem, episode: FeedEpisode | null) => unknown) | null;
}

/**
 * The promise settles with that of pushPage. The services and the item are captured here, so the
 * page keeps working with the objects it was opened with.
 */
export async function openTitlePage(context: UiContext, services: TitleServices, item: FeedItem): Promise<void> {
  // Runs before the page is pushed, so the store has been told of the title before anything on the
  // page reads progress. Incognito skips it, and ContinueWatching draws only those entries for
  // which the store finds an item.
  if (!services.incognito) WatchProgressStore.instance.rememberItem(item);
  await pushPage(context, {
    name: "feed/detail",
    build: () => (
      <TrackedPage pageName="feed/detail">
        <FeedDetailPage services={services} item={item} />
      </TrackedPage>
    ),
  });
}

/** All about one title: what it is, its episodes, and others like it. */
export function FeedDetailPage({ services, item }: { services: TitleServices; item: FeedItem }) {
  const { feed, language, incognito } = services;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // The list is built inside useOwned, with the title, language and incognito flag of this page.
  // Actions and Episodes both get this one object, and a second list would let the button and the
  // picker disagree.
  const episodes = useNotifier(
    useOwned(() => new EpisodeList({ item, client: feed.client, language, incognito, ...watchedEpisodes })),
  );
  const progress = useNotifier(WatchProgressStore.instance);
  // Both values below are dependencies of the loading effect: a new last episode, or finishing the
  // current one, makes loadThroughCurrent run again.
  const last = progress.lastEpisodeOf(item.id);
  // The null check comes first because isFinished needs an episode to ask about. A title never
  // begun therefore counts as not over.
  const isOver = last !== null && progress.isFinished(item.id, last);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is watched meanwhile may lead to a later page of them.
  useEffect(() => void episodes.loadThroughCurrent(), [episodes, last, isOver]);
  const related = useRelated(services, item);

  const { year, region, duration, score, badge, genres, tags } = item;
  // Empty values must go before String is applied, or a missing year would be printed as "null". A
  // duration of 0 is dropped too, because && passes the 0 on to the filter: 2021, "JP" and 0
  // become "2021" and "JP".
  const facts = [year, region, duration && runningTime(texts, duration)].filter(Boolean).map(String);
  const kind = feedKindLabel(texts, item.kind);
  // Where there is little else to say of it, the badge joins the line.
  const isBadgeApart = facts.length > 0 || score !== null;
  // The badge is shown in exactly one place. With no facts and no score, a badge "New" makes the
  // line [kind, "New"] and the separate badge is null. With a score of 8.1 and no facts the line
  // holds the kind alone and the badge goes to its own prop.
  const meta = [kind, ...facts, isBadgeApart ? null : badge].filter((part) => part !== null);
  return (
    <NBackdropScaffold>
      <main className={styles.page}>
        <div>
          <FeedVideoDetailBody
            title={item.title}
            poster={feed.picture(item.image)}
            backdrop={feed.picture(backdropOf(item.banner))}
            meta={meta}
            score={
              score === null ? null : texts.pick(`${score.toFixed(1)} 分`, `${score.toFixed(1)} 分`, score.toFixed(1))
            }
            badge={isBadgeApart ? badge : null}
            tags={[...new Set([...genres, ...tags])]}
            trailer={<TitleTrailer services={services} item={item} />}
            actions={<Actions services={services} item={item} episodes={episodes} />}
            onBack={() => context.navigator.maybePop()}
          />
          <div className={styles.body}>
            {item.summary && <p className={styles.summary}>{item.summary}</p>}
            <Episodes services={services} episodes={episodes} />
            {related.length > 0 && (
              <section>
                <h2 className={styles.heading}>{texts.pick("相似推荐", "相似推薦", "More like this")}</h2>
                <FeedList
                  items={related}
                  complete
                  feed={feed}
                  onOpen={(other) => openTitlePage(context, services, other)}
                />
              </section>
            )}
          </div>
        </div>
      </main>
    </NBackdropScaffold>
  );
}

/** Titles like this one, but none for adults. None at all when they can't be loaded. */
function useRelated({ feed, language }: TitleServices, item: FeedItem): readonly FeedItem[] {
  // Starts empty, and the page leaves out the whole section, heading included, while it is empty.
  const [related, setRelated] = useState<readonly FeedItem[]>([]);
  useEffect(() => {
    // Belongs to one run of the effect. The cleanup clears it, so an answer that arrives after the
    // item or language has changed, or after the page is gone, is dropped instead of replacing
    // newer titles.
    let isWanted = true;
    // The error handler is the second argument of then, so it hears of a failed request. It only
    // logs and leaves the state untouched, which keeps the rest of the page usable.
    feed.client.related(item, language).then(
      (found) => isWanted && setRelated(found.filter(({ adult }) => !adult)),
      (error) => debugPrint(`feed related: ${errorText(error)}`),
    );
    return () => {
      isWanted = false;
    };
  }, [feed, item, language]);
  return related;
}

/** The narrowest picture that is wide enough for any screen, else the widest. */
function backdropOf(banner: readonly FeedImage[]): FeedImage | null {
  // Sorted on a copy, because sort works in place and the banner belongs to the feed item.
  const byWidth = [...banner].sort((a, b) => a.width! - b.width!);
  // Relies on the ascending order: the first match is the narrowest that suffices. Widths 1920,
  // 640 and 1280 give 1280, while 960 and 640 give 960 through the fallback. An empty banner gives
  // null.
  return byWidth.find(({ width }) => width! >= 1280) ?? byWidth.at(-1) ?? null;
}

/**
 * Draws at most one main button, for reading or for playing, followed by the two switches. Reading
 * wins: the play button appears only if the title can't be read and play is not null.
 */
function Actions({ services, item, episodes }: { services: TitleServices; item: FeedItem; episodes: EpisodeList }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const collections = useNotifier(FeedCollections.shared);
  const { play, read } = services;
  // Where there is an action, its kind alone decides between reading and playing, and the kind of
  // the item is looked at only without one. An action of kind "play" on an article thus still
  // counts as playable.
  const { action } = item;
  // Returns the handler for one collection. Membership is looked up when the button is pressed,
  // not when it is drawn. Adding takes the whole item, since CollectionsPage draws its cards from
  // what is stored, while removing needs just the id.
  const toggle = (name: FeedCollection) => () =>
    collections.has(name, item.id) ? collections.remove(name, item.id) : collections.add(name, item);
  // A title that a web page has asked for has no action.
  const canRead = action ? action.kind !== "play" : ["article", "novel", "comic"].includes(item.kind);
  const isFavorite = collections.has("favorite", item.id);
  const isKept = collections.has("later", item.id);
  // With no main button beside them the two switches would be bare icons, so each then gets a
  // visible text as well.
  const isAlone = !canRead && !play;
  return (
    <>
      {canRead && (
        <div className={styles.main}>
          <NActionButton
            label={
              !action || action.kind === "read"
                ? texts.pick("阅读", "閱讀", "Read")
                : texts.pick("打开", "開啟", "Open")
            }
            filled
            onPressed={() => read(item)}
          />
        </div>
      )}
      {!canRead && play && (
        <div className={styles.main}>
          <NActionButton label={playLabel(texts, episodes)} filled onPressed={() => play(item, null)} />
        </div>
      )}
      <KeepButton
        icon={glyphs.heart}
        isOn={isFavorite}
        label={
          isFavorite
            ? texts.pick("取消收藏", "取消收藏", "Remove from favorites")
            : texts.pick("加入收藏", "加入收藏", "Add to favorites")
        }
        text={isAlone ? texts.pick("收藏", "收藏", "Favorite") : null}
        onPress={toggle("favorite")}
      />
      <KeepButton
        icon={glyphs.clock}
        isOn={isKept}
        label={
          isKept
            ? texts.pick("从稍后再看中移除", "從稍後再看中移除", "Remove from watch later")
            : texts.pick("稍后再看", "稍後再看", "Watch later")
        }
        text={isAlone ? texts.pick("稍后再看", "稍後再看", "Watch later") : null}
        onPress={toggle("later")}
      />
    </>
  );
}

/** A switch of the head. Without a `text` it is a square. */
function KeepButton(props: { icon: Glyph; isOn: boolean; label: string; text: string | null; onPress: PressAction }) {
  // The label serves as tooltip and accessible name, which the square form needs because it shows
  // nothing but an icon. It tells what a press will do, so it changes with isOn.
  const { icon, isOn, label, text, onPress } = props;
  return (
    <button
      type="button"
      className={`${styles.keep} ${isOn ? styles.kept : ""} ${text ? styles.wide : ""}`}
      title={label}
      aria-label={label}
      onClick={() => runAction(onPress)}
    >
      <Ink />
      <NIcon glyph={icon} size={24} />
      {text}
    </button>
  );
}

function playLabel(texts: NimbrelPagesLocalizations, episodes: EpisodeList): string {
  // Undefined when the list has marked no episode, which leads to the plain label. With episode 5
  // marked the button reads "Continue episode 5".
  const number = episodes.marked?.number;
  // Compared with undefined rather than tested for truth, so that an episode numbered 0 would
  // still be named.
  if (number === undefined) return texts.pick("立即播放", "立即播放", "Play");
  return texts.pick(`继续看第 ${number} 集`, `繼續看第 ${number} 集`, `Continue episode ${number}`);
}

function Episodes({ services, episodes }: { services: TitleServices; episodes: EpisodeList }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const { item, total } = episodes;
  // Two separate sources can rule the section out: the item has no episode total, or the list has
  // a total of exactly 0. Any other total keeps the section.
  if (item.episodesTotal === null || total === 0) return null;
  // When play is null, onSelect below becomes null as well, so the picker still shows the episodes
  // but is given nothing to call.
  const { play } = services;
  return (
    <section>
      <h2 className={styles.heading}>
        {texts.pick("选集", "選集", "Episodes")}
        <span className={styles.extent}>{episodesExtent(texts, episodes)}</span>
      </h2>
      <EpisodePicker episodes={episodes} onSelect={play && ((episode) => play(item, episode))} />
    </section>
  );
}
