/*
 * Draws the search box and turns what is done in it into calls of a `SearchPageState` that the
 * owner holds. Each render hands the newest props to that state and reads text, mode, engine and
 * marked row back from it. Where suggestions are given, the state and the known pages become
 * sections, whose items form one flat list of rows for the arrow keys. Submitting or choosing a
 * suggestion first closes the panel and then acts. Smaller hooks measure the room, rotate the
 * hints and tell screen readers which row is marked.
 */
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import { nameForLocale } from "../../brand/search-engine.ts";
import type { AppDatabase } from "../../data/app-database.ts";
import { appServices } from "../../data/app-services.ts";
import { useAddressSuggestions } from "../../data/use-address-suggestions.tsx";
import type { FeedItem } from "../../feed/feed-item.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { OmniboxField } from "../../kit/content/controls/omnibox-field.tsx";
import { NToolbarButton } from "../../kit/content/controls/toolbar-button.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { runAction } from "../../kit/press.tsx";
import { scrollerOf } from "../../kit/scroller-of.tsx";
import { NSegmentedTabs } from "../../kit/shells/segmented-tabs.tsx";
import { useWidth } from "../../kit/shells/use-width.tsx";
import { useTextScale } from "../../kit/use-theme.tsx";
import { RecentSearchStore } from "../../search/recent-searches.ts";
import { engineImage, prefetchEngineIcons } from "../../search/search-engine-icon.tsx";
import { SearchEnginePicker } from "../../search/search-engine-picker.tsx";
import { SearchSuggestionList, suggestionRowId } from "../../search/search-suggestion-list.tsx";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import { systemClock } from "../../toolkit/clock.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { PictureSource } from "../../toolkit/picture-cache.ts";
import { useIsInFront, useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useOwned, useSelected, useValue } from "../../toolkit/use-value.ts";
import styles from "./home-search-bar.module.css";
import { type SearchBarSettings, SearchPageState } from "./search-page-state.ts";
import { buildSuggestionSections } from "./suggestion-sections.ts";

/** From this width on, with text of the usual size, the box is higher and has room for names beside its icons. */
const WIDE = 600;
/**
 * The first ones are taken, in the order in which `useAddressSuggestions` gives them.
 */
const MAX_KNOWN_PAGES = 4;

/**
 * Includes the settings of the state because the props are passed to `configure` as they are.
 */
export interface HomeSearchBarProps extends SearchBarSettings {
  /** Made by the owner with `useSearchPageState`: other parts of its page may follow the state, too. */
  readonly state: SearchPageState;
  readonly onManageEngines: () => unknown;
  /** Searches by a picture; null where the app can't. */
  readonly onImageSearch: ((text: string) => unknown) | null;
  /** What stands over the box, such as the name of the browser. The switch of the modes may take its place. */
  readonly heading?: ReactNode;
  /** Sits on the upper edge of the box. */
  readonly onEdge?: ReactNode;
  /** Offers suggestions below the box while one types. Without them the box is a plain one. */
  readonly suggestions: {
    readonly trendingTitles: readonly FeedItem[];
    readonly pictureOf: (item: FeedItem) => PictureSource | null;
    readonly openTitle: ((item: FeedItem) => unknown) | null;
    /** Whether the last searches are left out: in incognito nobody shall see them. */
    readonly incognito: boolean;
    /** Where the pages are that the person knows, and the account whose bookmarks are among them. */
    readonly database: AppDatabase;
    readonly owner: bigint;
    readonly openPage: (url: string) => unknown;
  } | null;
  /**
   * Follows the focus, not the letters: true when the field gets it, false when it is gone.
   */
  readonly onTyping?: (isTyping: boolean) => void;
}

/** The state of a search box, as long as its owner is shown. */
export function useSearchPageState(settings: SearchBarSettings): SearchPageState {
  // These settings only serve to make the state; later ones reach it through `configure`. The next
  // line redraws the owner at each change, and the bar with it. The bar doesn't listen by itself,
  // so an owner that makes its state without this hook has to see to that.
  const state = useOwned(() => new SearchPageState(systemClock, settings));
  useNotifier(state);
  return state;
}

/** The box for everything that the home page can be asked for: a page, a search, or a film that one describes. */
export function HomeSearchBar(props: HomeSearchBarProps) {
  const { state } = props;
  // Without a list of dependencies this runs after every render and before the browser paints, so
  // a press finds the state with the settings that are on the screen.
  useLayoutEffect(() => state.configure(props));
  useHintRotation(state);
  useEngineIcons(props.engines);
  const bar = useRef<HTMLDivElement>(null);
  const textScale = useTextScale();
  const [isWide, setWide] = useState(false);
  // Larger text needs more room: 720 pixels are wide at a scale of 1, but count as 576 at a scale
  // of 1.25 and are narrow then.
  useWidth(bar, (width) => setWide(width / textScale >= WIDE));
  const modes = props.aiAvailable && <ModeSwitch state={state} withIcon={!isWide} />;
  // A wide box with suggestions takes the switch of the modes inside, and the heading stays. In
  // all other cases the switch, if there is one, stands above in place of the heading.
  const isInBox = isWide && props.suggestions !== null;
  return (
    <search ref={bar} className={styles.bar}>
      {modes && !isInBox ? <div className={styles.above}>{modes}</div> : props.heading}
      {props.suggestions ? (
        <BoxWithPanel {...props} isWide={isWide} leading={isInBox && modes} />
      ) : (
        <div className={`${styles.box} ${styles.plain}`}>
          {props.onEdge}
          <EnginePicker {...props} iconOnly={false} />
          <Field state={state} onSubmitted={(text) => state.submit(text)} onFocusChange={props.onTyping} />
          <ImageSearch {...props} />
        </div>
      )}
    </search>
  );
}

function BoxWithPanel(props: HomeSearchBarProps & { isWide: boolean; leading: ReactNode }) {
  const { state, suggestions, isWide, leading, hintWords } = props;
  // `HomeSearchBar` draws this component only when there are suggestions, so they can't be null
  // here.
  const { trendingTitles, pictureOf, openTitle, incognito, database, owner, openPage } = suggestions!;
  const texts = pagesLocalizationsOf(useUiContext());
  const box = useRef<HTMLDivElement>(null);
  const recent = useSelected(RecentSearchStore.instance, ({ items }) => items);
  // " film " is looked up as "film"; blank text or a closed panel passes null instead.
  const knownPages = useAddressSuggestions(database, owner, state.isPanelOpen ? state.text.trim() || null : null);

  // Wraps an action so that the panel is closed before it runs. Arguments go through unchanged and
  // the result comes back, so a caller can still wait for it.
  const closing =
    <A extends unknown[]>(act: (...args: A) => unknown) =>
    (...args: A) => {
      closePanel(state);
      return act(...args);
    };
  const sections = buildSuggestionSections(state, {
    texts,
    recent: incognito ? [] : recent,
    hintWords,
    trendingTitles,
    knownPages: knownPages.slice(0, MAX_KNOWN_PAGES),
    pictureOf,
    submit: closing((text: string) => state.submit(text)),
    searchWords: closing((word: string) => state.searchWords(word)),
    openTitle: openTitle && closing(openTitle),
    openPage: closing((url: string) => {
      // Opening a known page goes past the state's own `submit`, so the state has to be told
      // separately.
      state.answer();
      return openPage(url);
    }),
  });
  // One numbering for all sections: after a section of three items, the first item of the next one
  // is row 3. Chips are not among the rows, so the arrow keys pass them by.
  const rows = sections.flatMap(({ items = [] }) => items);
  // The mark is kept as an id and not as a number, so it stays with its row when others come in
  // above it. If that row is gone this is -1, and nothing is marked.
  const selectedIndex = rows.findIndex(({ id }) => id === state.markedRow);
  // Chips alone are enough to show the panel. One that is open but has nothing to offer isn't
  // drawn, though Escape still closes it.
  const isShown = state.isPanelOpen && sections.some(({ chips = [], items = [] }) => chips.length + items.length > 0);
  const maxHeight = useRoomBelow(box, isShown);
  const submit = closing(() => state.submit(state.text));
  const label = texts.pick("搜索", "搜尋", "Search");

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it: taking them would
    // disturb somebody who is choosing Chinese characters.
    if (event.nativeEvent.isComposing || !state.isPanelOpen) return;
    // The handler also sees keys pressed on the buttons in the box. Arrows and Enter count only in
    // the field, Escape everywhere.
    const isTyping = event.target instanceof HTMLInputElement;
    const step = ({ ArrowDown: 1, ArrowUp: -1 } as const)[event.key];
    // Undefined when no row is marked. Enter then goes on to the field, which submits the text as
    // it stands.
    const marked = rows[selectedIndex];
    if (event.key === "Escape") closePanel(state);
    else if (isTyping && step) {
      state.moveSelection(
        step,
        rows.map(({ id }) => id),
      );
    } else if (isTyping && event.key === "Enter" && marked) runAction(marked.onTap);
    else return;
    // Only keys that were used here come this far. The handler runs in the capture phase, so
    // stopping them keeps the field from submitting its text as well when Enter chose a row;
    // preventing the default keeps the arrows from moving the caret.
    event.preventDefault();
    event.stopPropagation();
  };
  // -1 while the panel isn't drawn, or the field would name a row that doesn't exist.
  useMarkedRow(box, isShown ? selectedIndex : -1);
  return (
    <div ref={box} className={`${styles.box} ${isWide ? styles.wide : ""}`} onKeyDownCapture={onKeyDown}>
      {props.onEdge}
      {leading && <div className={styles.modes}>{leading}</div>}
      <EnginePicker {...props} iconOnly={!isWide} />
      <Field
        state={state}
        area={box}
        onSubmitted={(text) => closing(() => state.submit(text))()}
        onFocusChange={(focused) => {
          // The plain box tells only its owner. Here the state must know as well, because the
          // panel depends on the focus.
          state.onFocusChanged(focused);
          props.onTyping?.(focused);
        }}
      />
      <ImageSearch {...props} />
      <div className={styles.submit}>
        {isWide ? (
          <NActionButton label={label} filled size="compact" shadows={[]} onPressed={submit} />
        ) : (
          <NToolbarButton icon={glyphs.search} label={label} filled onPressed={submit} />
        )}
      </div>
      {isShown && (
        <div className={styles.panel}>
          <SearchSuggestionList sections={sections} selectedIndex={selectedIndex} maxHeight={maxHeight} />
        </div>
      )}
    </div>
  );
}

/**
 * The state is told directly and not just through the blur: if the focus is already somewhere
 * else, the field has no change to report. It may hear of the same loss twice.
 */
function closePanel(state: SearchPageState): void {
  (document.activeElement as HTMLElement | null)?.blur();
  state.onFocusChanged(false);
}

function Field(props: {
  state: SearchPageState;
  onSubmitted: (text: string) => unknown;
  /**
   * When undefined, the property is left out for `OmniboxField` instead of being passed on.
   */
  onFocusChange: ((focused: boolean) => void) | undefined;
  /** While the focus is in this element, the text is being edited. */
  area?: RefObject<HTMLElement | null>;
}) {
  const { state, onSubmitted, onFocusChange, area } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  const name = texts.pick("搜索或输入网址", "搜尋或輸入網址", "Search or enter address");
  // In the AI mode the hint is fixed and also serves as the label for screen readers. Otherwise
  // the hints of the state take turns, and the label stays with the steady name.
  const hint =
    state.mode === "ai"
      ? texts.pick(
          "想看什么? 说说剧情、演员或心情",
          "想看什麼? 說說劇情、演員或心情",
          "What to watch? Describe the plot, cast or mood",
        )
      : (state.hint ?? name);
  return (
    <div className={`${styles.field} ${state.mode === "ai" ? styles.alone : ""}`}>
      <OmniboxField
        text={state.text}
        hint={hint}
        semanticLabel={state.mode === "ai" ? hint : name}
        flat
        onChanged={(text) => state.onTextChanged(text)}
        onSubmitted={onSubmitted}
        {...(onFocusChange && { onFocusChange })}
        {...(area && { area })}
      />
    </div>
  );
}

function ModeSwitch({ state, withIcon }: { state: SearchPageState; withIcon: boolean }) {
  const texts = pagesLocalizationsOf(useUiContext());
  // Its length decides about the icon: "AI 搜片" has five characters and gets the stars, "AI Search"
  // has nine and goes without.
  const ai = texts.pick("AI 搜片", "AI 搜片", "AI Search");
  return (
    <NSegmentedTabs
      labels={[texts.pick("搜索", "搜尋", "Search"), ai]}
      // A longer name needs its room.
      icons={withIcon && ai.length < 8 ? [null, glyphs.stars] : null}
      pill
      height={36}
      selectedIndex={state.mode === "ai" ? 1 : 0}
      onChanged={(index) => state.chooseMode(index === 1 ? "ai" : "web")}
    />
  );
}

function EnginePicker(props: HomeSearchBarProps & { iconOnly: boolean }) {
  const { state, engines, iconOnly, onManageEngines } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const locale = context.read(appLocale).toString();
  const { currentEngine } = state;
  // The AI mode has no engine to choose, and without a current one there would be no id to select
  // below.
  if (state.mode === "ai" || !currentEngine) return null;
  return (
    <SearchEnginePicker
      options={engines.map((engine) => ({
        id: engine.id,
        name: nameForLocale(engine, locale),
        image: engineImage(engine),
      }))}
      selectedId={currentEngine.id}
      onSelected={(id) => runAction(() => state.selectEngine(id))}
      title={texts.pick("搜索引擎", "搜尋引擎", "Search engine")}
      compact
      iconOnly={iconOnly}
      manageLabel={texts.pick("管理搜索引擎…", "管理搜尋引擎…", "Manage search engines…")}
      onManage={onManageEngines}
    />
  );
}

/**
 * `isWide` has a default because the plain box doesn't pass it: there, only the icon is shown.
 */
function ImageSearch({ state, onImageSearch, isWide = false }: HomeSearchBarProps & { isWide?: boolean }) {
  const texts = pagesLocalizationsOf(useUiContext());
  if (state.mode !== "ai" || !onImageSearch) return null;
  const label = texts.pick(
    "以图搜图: 选择、粘贴或拖入图片",
    "以圖搜圖: 選擇、貼上或拖入圖片",
    "Search by image: pick, paste or drop",
  );
  // Blank text doesn't hold the search back; it is passed on as an empty string.
  const search = () => onImageSearch(state.text.trim());
  if (!isWide) return <NToolbarButton icon={glyphs.image} label={label} onPressed={search} />;
  return (
    <button type="button" className={styles.image} title={label} aria-label={label} onClick={() => runAction(search)}>
      <Ink />
      <NIcon glyph={glyphs.image} size={22} />
      {texts.pick("图片", "圖片", "Image")}
    </button>
  );
}

/** The hints rest where nobody can see them. */
function useHintRotation(state: SearchPageState): void {
  const isInFront = useIsInFront();
  // Read only so that a change of it runs the effect again, even if the page stays in front.
  const isReduced = useSelected(deviceFacts, ({ value }) => value.reducedMotion);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the state reads the wish for less motion for itself.
  useEffect(() => state.setPageInFront(isInFront), [state, isInFront, isReduced]);
}

/**
 * For the case without app services: the hook needs something to listen to, and nothing ever
 * notifies this one.
 */
const noIcons = new ChangeNotifier();

function useEngineIcons(engines: HomeSearchBarProps["engines"]): void {
  // Redraws the bar when icons arrive, since the picker asks for the image of each engine while it
  // is being drawn.
  useNotifier(appServices()?.favicons ?? noIcons);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once is enough, others come with the next page.
  useEffect(() => prefetchEngineIcons(engines), []);
}

/** How high the panel may be: down to the keyboard, if there is one. */
function useRoomBelow(box: { readonly current: HTMLElement | null }, isShown: boolean): number | undefined {
  const { height, keyboardHeight } = useValue(deviceFacts);
  // Undefined until the panel is first shown. Measuring in a layout effect sets it before that
  // panel is painted.
  const [room, setRoom] = useState<number>();
  useLayoutEffect(() => {
    // The last value is kept while the panel is hidden, and it is measured anew when it comes
    // back.
    if (!isShown) return;
    const scroller = scrollerOf(box.current!);
    const measure = () => {
      // The nearer end counts: with the scroller ending at 900, a height of 800 and a keyboard of
      // 300, the panel has to end at 500.
      const end = Math.min(scroller.getBoundingClientRect().bottom, height - keyboardHeight);
      // With that end at 500, a box whose lower edge is at 200 leaves 276 after the gaps. At 450
      // only 26 would be left, and the panel gets 128 instead.
      setRoom(Math.max(end - box.current!.getBoundingClientRect().bottom - GAPS, SMALLEST_PANEL));
    };
    measure();
    // Reports when the scroller changes its size. A new height or keyboard comes through the
    // dependencies, which measure and set up the observer again.
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    return () => observer.disconnect();
  }, [box, isShown, height, keyboardHeight]);
  return room;
}

/** Above and below the panel. */
const GAPS = 8 + 16;
/**
 * Takes precedence over the room there is, so a panel of this height may reach below the edge or
 * behind the keyboard.
 */
const SMALLEST_PANEL = 128;

/** Tells people who can't see it which row is marked. */
function useMarkedRow(box: { readonly current: HTMLElement | null }, index: number): void {
  // The focus stays in the field while the arrows move the mark, so the field has to name the
  // marked row by its id. The number must be the one by which the list counts its rows.
  useEffect(() => {
    const field = box.current!.querySelector("input");
    if (index < 0 || !field) return;
    field.setAttribute("aria-activedescendant", suggestionRowId(index));
    // Runs before the next row is named and when the mark is gone, so the field doesn't go on
    // pointing to an old row.
    return () => field.removeAttribute("aria-activedescendant");
  }, [box, index]);
}
