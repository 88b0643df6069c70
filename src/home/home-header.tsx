/*
 * Draws the head of the home page in two forms: one with hot searches and suggestions, the other
 * with just a name and a plain search box. Both take their engines and what is allowed from the
 * same hook, and both keep the state of the box in `useSearchPageState`. In the richer form the
 * chips are built upon that state and supply the hints of the box, so the state has to come first.
 * Incognito puts a notice in place of the name and turns off the trending strip, the AI search and
 * the choosing of a default engine.
 */
import { useLayoutEffect } from "react";
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { isExtensionUrl } from "../addresses/page-kinds.ts";
import { apiLanguageCode, appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandLogo } from "../brand/brand-logo-view.tsx";
import { BrandPack } from "../brand/brand-pack.ts";
import type { SearchEngine } from "../brand/search-engine.ts";
import type { AppDatabase } from "../data/app-database.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { NMascotImage } from "../kit/art/mascot-image.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import type { HotSearchService } from "../search/hot-searches.ts";
import { type HomeSearchMode, recordSearchSubmission } from "../search/recent-searches.ts";
import { openSearchEngineSettings } from "../search/search-engine-settings-page.tsx";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useOwned, useValue } from "../toolkit/use-value.ts";
import { BrandGradientTitle } from "./brand-gradient-title.tsx";
import styles from "./home-header.module.css";
import type { HomeLayout, HomeModuleFlags } from "./home-layout.ts";
import { HomeSearchBar, type HomeSearchBarProps, useSearchPageState } from "./search/home-search-bar.tsx";
import { SearchLynx } from "./search/search-lynx.tsx";
import { TrendingChipsState } from "./search/trending-chips-state.ts";
import { TrendingStrip } from "./search/trending-strip.tsx";

export interface HomeHeaderProps {
  readonly layout: HomeLayout;
  readonly flags: HomeModuleFlags;
  readonly incognito: boolean;
  readonly settings: SettingsStore;
  readonly onSearch: (query: string, mode: HomeSearchMode, engine: SearchEngine | null) => unknown;
  readonly onImageSearch: (query: string) => unknown;
  readonly onTyping: (isTyping: boolean) => void;
}

export interface ImmersiveHeaderProps extends HomeHeaderProps {
  /** The brand's mark stands beside the page already. */
  readonly hasRail: boolean;
  readonly hotSearches: HotSearchService | null;
  /** Null where nothing that is typed may leave the device. */
  readonly feedClient: HomeSearchBarProps["feedClient"];
  /**
   * The header reads neither this nor the fields below it: the whole props object goes to the
   * search box as its `suggestions`, so they must stay part of these props.
   */
  readonly trendingTitles: readonly FeedItem[];
  readonly pictureOf: (item: FeedItem) => PictureSource | null;
  readonly openTitle: ((item: FeedItem) => unknown) | null;
  readonly database: AppDatabase;
  readonly owner: bigint;
  readonly openPage: (url: string) => unknown;
}

/** The head of the page that has everything: the name, the box that the lynx holds, and what many people search. */
export function ImmersiveHeader(props: ImmersiveHeaderProps) {
  const { flags, incognito, hasRail, onSearch, onTyping, hotSearches, feedClient } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const search = useSearchSettings(props);
  const chipsContext = {
    language: search.language,
    hotSearches,
    allowsHotSearches: flags.hot,
    incognito,
    words: texts.pick(ownWords.simplified, ownWords.traditional, ownWords.english),
    onSubmit: onSearch,
  };
  // The hints are empty here because the chips, which have the real ones, need this state to be
  // built. The search box gets them directly from the chips further down.
  const state = useSearchPageState({
    ...search,
    feedClient,
    hintWords: noWords,
    hintQueries: noQueries,
    onSubmit: onSearch,
  });
  const chips = useOwned(() => new TrendingChipsState(chipsContext, state));
  // Without a list of dependencies this runs after each drawing and before it is seen. The chips
  // thus get the present language, flags and callbacks; with a list that misses one of them they
  // would go on working with an old value.
  useLayoutEffect(() => chips.configure(chipsContext));
  useNotifier(chips);
  // Placeholders stand only where there is nothing yet: loading with 0 words shows 6 of them, 3
  // highlighted. Loading again with 10 words at hand keeps those in sight, with no placeholders
  // and 4 highlighted.
  const isWaiting = chips.loading && chips.words.length === 0;
  // There are no hot searches for an engine that the person has added.
  const hasTrending = flags.hot && !incognito && (chips.words.length > 0 || !search.selectedEngine?.isCustom);
  // This return must stay below the hooks: `flags.search` may change between two drawings, and
  // React needs the same hooks in the same order each time.
  if (!flags.search) return <div className={styles.immersive}>{incognito ? <IncognitoHeading /> : <Name />}</div>;
  return (
    <div className={styles.immersive}>
      {incognito && <IncognitoHeading />}
      <HomeSearchBar
        {...search}
        state={state}
        feedClient={feedClient}
        hintWords={chips.hintWords}
        hintQueries={chips.hintQueries}
        onSubmit={(query, mode, engine) => chips.submitSearch(query, mode, engine)}
        heading={!incognito && (hasRail ? <div className={styles.sky} /> : <Name />)}
        onEdge={!incognito && <SearchLynx />}
        suggestions={props}
        onTyping={onTyping}
      />
      {hasTrending && (
        <div className={styles.trending}>
          <TrendingStrip
            heading={texts.pick("热搜", "熱搜", "Trending")}
            words={chips.words}
            placeholderCount={isWaiting ? 6 : 0}
            highlightCount={isWaiting ? 3 : 4}
            onTap={(index) => chips.onChipTap(index)}
          />
        </div>
      )}
    </div>
  );
}

/** The quiet head of a page: who the browser is, and a plain box. */
export function StandardHeader(props: HomeHeaderProps) {
  const { flags, incognito, onSearch, onTyping } = props;
  // Both sizes follow the theme's spacing: with a `spaceXl` of 20 the mascot is 100 and the logo
  // 60.
  const { showMascot, spaceXl } = useTheme().tokens;
  const search = {
    ...useSearchSettings(props),
    feedClient: null,
    hintWords: noWords,
    hintQueries: noQueries,
    // The state and the search box are both given this one object, so a query submitted through
    // either is recorded first and then handed to the page. Passing the bare `onSearch` to one of
    // them would leave its queries unrecorded.
    onSubmit(query: string, mode: HomeSearchMode, engine: SearchEngine | null) {
      recordSearchSubmission(mode, incognito, query);
      return onSearch(query, mode, engine);
    },
  };
  // Called even when `flags.search` is off and no box is drawn, since a hook can't be called
  // conditionally.
  const state = useSearchPageState(search);
  return (
    <div className={styles.standard}>
      {incognito ? (
        <IncognitoHeading />
      ) : (
        <>
          {showMascot ? <NMascotImage mood="normal" size={5 * spaceXl} animate /> : <BrandLogo size={3 * spaceXl} />}
          <h1 className={styles.title}>
            <BrandName />
          </h1>
        </>
      )}
      {flags.search && <HomeSearchBar {...search} state={state} suggestions={null} onTyping={onTyping} />}
    </div>
  );
}

/** What the search box is told of the person's engines. */
function useSearchSettings({ layout, incognito, settings, onImageSearch }: HomeHeaderProps) {
  const context = useUiContext();
  // In incognito nothing that is asked may leave the device.
  const aiSearch = useValue(aiSearchPageUrl);
  // Also decides about the image search below: in incognito this is false whatever the address,
  // and so `onImageSearch` becomes null too. When it is true the address can't be null, which is
  // why it can be passed to `isExtensionUrl` unchecked.
  const aiAvailable = aiSearch !== null && !incognito;
  // The store stays the same object while its contents change, so without this subscription the
  // engines read below would be out of date until something else causes a drawing.
  useNotifier(settings);
  // In incognito `onEngineChosen` is null, so a choice made there doesn't become the default
  // engine in the settings, which normal tabs use as well.
  return {
    engines: settings.visibleSearchEngines,
    selectedEngine: settings.searchConfig.defaultEngine(BrandPack.current),
    layoutDefaultEngineId: layout.defaultEngineId,
    aiAvailable,
    language: apiLanguageCode(context.read(appLocale).language),
    onEngineChosen: incognito ? null : (engine: SearchEngine) => settings.setDefaultEngine(engine),
    onManageEngines: () => openSearchEngineSettings(context, settings),
    // Only a page of the app's own can be handed a picture.
    onImageSearch: aiAvailable && isExtensionUrl(aiSearch) ? onImageSearch : null,
  };
}

/** The name of the browser over the box. Without a mascot its mark stands before it. */
function Name() {
  const { showMascot } = useTheme().tokens;
  return (
    <h1 className={styles.name}>
      {!showMascot && <BrandLogo size={28} />}
      <BrandName />
    </h1>
  );
}

function BrandName() {
  const { language } = useUiContext().read(appLocale);
  return <BrandGradientTitle text={BrandPack.current.appTitleFor(language)} />;
}

function IncognitoHeading() {
  const texts = pagesLocalizationsOf(useUiContext());
  // The paragraph gets a class of its own only over the "space" backdrop; otherwise it has none
  // and looks as the block around it says.
  const { backdropStyle } = useTheme().tokens;
  return (
    <div className={styles.incognito}>
      <NMascotImage mood="sleepy" size={120} />
      <h1>{texts.pick("无痕标签", "無痕標籤", "Incognito")}</h1>
      <p className={backdropStyle === "space" ? styles.overStars : undefined}>
        {texts.pick(
          "在这里看过的网页、搜过的词、登录的账号, 关掉无痕标签就全部清空。",
          "在這裡看過的網頁、搜過的詞、登入的帳號, 關掉無痕標籤就全部清空。",
          "Pages you visit, searches and sign-ins here are all cleared when you close your incognito tabs.",
        )}
      </p>
    </div>
  );
}

/**
 * This list and the map below are made once, so each drawing passes on the same objects. An empty
 * literal in a component would be a new object every time and look like a change to whatever
 * compares by identity.
 */
const noWords: readonly string[] = [];
const noQueries: ReadonlyMap<string, string> = new Map();

/** Suggested where films can be described, and in place of hot searches where the brand has none. */
const ownWords = {
  simplified: ["治愈的动画", "一口气看完的短剧", "烧脑悬疑片", "适合全家看的电影", "自然纪录片", "九十年代老电影"],
  traditional: ["療癒的動畫", "一口氣看完的短劇", "燒腦懸疑片", "適合全家看的電影", "自然紀錄片", "九十年代老電影"],
  english: [
    "Comforting anime",
    "A series for one evening",
    "Mind-bending mysteries",
    "Films for the whole family",
    "Nature documentaries",
    "Films of the nineties",
  ],
};
