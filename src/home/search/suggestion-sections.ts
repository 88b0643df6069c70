/*
 * Turns the state of the search box and the owner's data into the sections of the panel below it.
 * An empty box gets recent searches and trending words; a typed text gets a search row, known
 * pages and related titles. Nothing is kept between calls: each row carries its own tap handler,
 * which leads back to the callbacks in the sources. Sections without rows are returned too, so
 * their order stays fixed.
 */
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import type { AddressSuggestion } from "../../data/address-suggestions.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { glyphs } from "../../kit/glyphs.ts";
import type { SuggestionItem, SuggestionSection } from "../../search/suggestion-section.ts";
import { addressDisplayHost } from "../../tabs/page-titles.ts";
import type { PictureSource } from "../../toolkit/picture-cache.ts";
import { feedKindLabel } from "../titles/feed-texts.ts";
import type { SearchPageState } from "./search-page-state.ts";

const MAX_RECENT = 8;
const MAX_TRENDING = 10;

/** What the panel below the search box is made of. */
export interface SuggestionSources {
  readonly texts: NimbrelPagesLocalizations;
  readonly recent: readonly string[];
  readonly hintWords: readonly string[];
  /**
   * Used in both modes: as the trending rows themselves in ai mode, and as pictures for matching
   * hint words on the web.
   */
  readonly trendingTitles: readonly FeedItem[];
  /** Pages that the person knows and that match what is typed. */
  readonly knownPages: readonly AddressSuggestion[];
  readonly pictureOf: (item: FeedItem) => PictureSource | null;
  /** Each closes the panel first. */
  readonly submit: (text: string) => unknown;
  readonly searchWords: (word: string) => unknown;
  /**
   * Null makes a tap on a title search for its name instead.
   */
  readonly openTitle: ((item: FeedItem) => unknown) | null;
  readonly openPage: (url: string) => unknown;
}

/**
 * Text of blanks alone counts as empty, as it does when the box is submitted.
 */
export function buildSuggestionSections(
  state: Pick<SearchPageState, "text" | "mode" | "relatedTitles">,
  sources: SuggestionSources,
): readonly SuggestionSection[] {
  const typed = state.text.trim();
  return typed === "" ? suggestionsToBegin(state, sources) : suggestionsFor(typed, state, sources);
}

function suggestionsFor(
  typed: string,
  { mode, relatedTitles }: Pick<SearchPageState, "mode" | "relatedTitles">,
  { texts, knownPages, pictureOf, submit, openTitle, openPage }: SuggestionSources,
): readonly SuggestionSection[] {
  // These may still belong to an earlier text, since the box keeps its last titles until new ones
  // arrive; the highlight follows the current text.
  const titles = relatedTitles.map((item): SuggestionItem => {
    // An unknown year is left out, so no separator dangles after the kind.
    const details = [feedKindLabel(texts, item.kind), item.year].filter((part) => part !== null);
    return {
      id: `title ${item.id}`,
      text: item.title,
      highlight: typed,
      subtitle: details.join(" · "),
      image: pictureOf(item),
      showThumbnail: true,
      onTap: () => (openTitle ? openTitle(item) : submit(item.title)),
    };
  });
  const search =
    mode === "ai"
      ? texts.pick(`AI 搜片「${typed}」`, `AI 搜片「${typed}」`, `AI search "${typed}"`)
      : texts.pick(`搜索「${typed}」`, `搜尋「${typed}」`, `Search "${typed}"`);
  // What comes later stands lower: no row moves away from under a finger.
  return [
    { items: [{ id: "search", text: search, icon: glyphs.search, onTap: () => submit(typed) }] },
    {
      items: knownPages.map(({ title, url, kind }) => ({
        id: `page ${url}`,
        text: title,
        highlight: typed,
        subtitle: addressDisplayHost(url) ?? "",
        icon: kind === "bookmark" ? glyphs.bookmark : glyphs.history,
        onTap: () => openPage(url),
      })),
    },
    { title: texts.pick("相关影片", "相關影片", "Related titles"), items: titles },
  ];
}

function suggestionsToBegin(
  { mode }: Pick<SearchPageState, "mode">,
  { texts, recent, hintWords, trendingTitles, pictureOf, submit, searchWords }: SuggestionSources,
): readonly SuggestionSection[] {
  const isWeb = mode === "web";
  const words = isWeb ? hintWords : trendingTitles.map(({ title }) => title);
  // The id comes from the position, so a word that occurs twice still gives two distinct rows.
  const trending = words.slice(0, MAX_TRENDING).map((text, i): SuggestionItem => {
    // A hint word gets a picture only if it equals a trending title exactly; otherwise the row has
    // just its rank and text.
    const title = trendingTitles.find((item) => item.title === text);
    return {
      id: `trending ${i}`,
      text,
      rank: i + 1,
      // Hint words go through searchWords, which applies their replacement queries and keeps
      // address-like ones as searches. Titles go through submit, which follows the ai mode.
      onTap: () => (isWeb ? searchWords(text) : submit(text)),
      ...(title && { image: pictureOf(title), showThumbnail: true }),
    };
  });
  // A question mark keeps words from being opened as an address: that is for the address bar, not for people.
  const searches = new Map(recent.slice(0, MAX_RECENT).map((search) => [search.replace(/^\?(?=.)/, ""), search]));
  return [
    {
      title: texts.pick("最近搜索", "最近搜尋", "Recent"),
      chips: [...searches.keys()],
      // Chips show the text without its mark, so the map leads back to the stored search:
      // "?a.example" is shown as "a.example" but submitted with the mark, and is searched for
      // again.
      onChipTap: (words) => submit(searches.get(words)!),
    },
    {
      title: isWeb ? texts.pick("热搜", "熱搜", "Trending") : texts.pick("大家在问", "大家在問", "Trending asks"),
      items: trending,
    },
  ];
}
