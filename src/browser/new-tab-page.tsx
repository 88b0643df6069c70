import { useEffect, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { appLocale, appLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { NHue } from "../brand/brand-palette.ts";
import { appServices } from "../data/app-services.ts";
import type { SpeedDialSite } from "../data/speed-dial-site.ts";
import { useLiveQuery } from "../data/use-live-query.tsx";
import { hostOrSelf } from "../formats/web-addresses.ts";
import { HomeFeedSection } from "../home/home-feed-section.tsx";
import { openTitle } from "../home/open-title.tsx";
import { NMascotImage } from "../kit/art/mascot-image.tsx";
import { NIconTile } from "../kit/content/icon-tile.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { Ink } from "../kit/ink.tsx";
import { runAction } from "../kit/press.tsx";
import { NPageBackdrop } from "../kit/shells/page-backdrop.tsx";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { pictureAt } from "../toolkit/picture-cache.ts";
import { Picture } from "../toolkit/pictures.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import styles from "./new-tab-page.module.css";

/** What a tab without a page shows: who the browser is, where to type, and the person's own sites. */
export function NewTabPage({ page, incognito }: { page: BrowserPageState; incognito: boolean }) {
  const feeds = incognito ? null : page.services.feeds;
  // The page is made anew for each tab.
  const [tab] = useState(page.tabs.current);
  return (
    <NPageBackdrop quiet={incognito}>
      <div className={styles.scroll}>
        <div className={`${styles.page} ${feeds ? "" : styles.alone}`}>
          {incognito ? <IncognitoHeader /> : <BrandHeader />}
          <SearchButton page={page} />
          {!incognito && <Sites page={page} />}
        </div>
        {feeds && tab && (
          <HomeFeedSection
            feeds={feeds}
            tab={tab}
            onOpen={(item) => openTitle(page, feeds.feed, item)}
            onSearch={() => openAddressBar(page)}
          />
        )}
      </div>
    </NPageBackdrop>
  );
}

function BrandHeader() {
  const { language } = useUiContext().read(appLocale);
  const brand = BrandPack.current;
  const tagline = language === "zh" ? brand.tagline : (brand.taglineLatin ?? brand.tagline);
  return (
    <>
      <NMascotImage mood="normal" size={120} animate />
      <h1 className={styles.name}>{brand.appTitleFor(language)}</h1>
      {tagline && <p className={styles.tagline}>{tagline}</p>}
    </>
  );
}

function IncognitoHeader() {
  const texts = appLocalizationsOf(useUiContext());
  return (
    <>
      <NIcon glyph={glyphs.hatGlasses} size={64} className={styles.hat} />
      <h1 className={styles.title}>{texts.pick("无痕标签", "Incognito")}</h1>
      <p className={styles.tagline}>
        {texts.pick(
          "在这里看过的网页、搜过的词、登录的账号, 关掉无痕标签就全部清空。",
          "Pages you visit, searches and sign-ins here are all cleared when you close your incognito tabs.",
        )}
      </p>
    </>
  );
}

/** The field must be there before the press is over, or a phone leaves its keyboard closed. */
function openAddressBar(page: BrowserPageState): void {
  flushSync(() => page.onAddressFocusChanged(true));
}

/** Looks like the field that it brings up: the address bar, with all that it offers. */
function SearchButton({ page }: { page: BrowserPageState }) {
  const texts = appLocalizationsOf(useUiContext());
  return (
    <button type="button" className={styles.search} onClick={() => openAddressBar(page)}>
      <Ink />
      <NIcon glyph={glyphs.search} size={20} />
      {texts.pick("搜索或输入网址", "Search or type URL")}
    </button>
  );
}

function Sites({ page }: { page: BrowserPageState }) {
  const { database } = page.services;
  const sites = useLiveQuery(useMemo(() => database.watchTableChanges(), [database]));
  if (!sites || sites.length === 0) return null;
  const { current } = page.tabs;
  return (
    <ul className={styles.sites}>
      {sites.map((site) => (
        <li key={site.url}>
          <button
            type="button"
            className={styles.site}
            onClick={() => runAction(() => page.submitAddress(current, site.url))}
          >
            <SiteIcon site={site} />
            <span className={styles.label}>{nameOf(site)}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}

/** The site's own icon, or its first letter until there is one. */
function SiteIcon({ site }: { site: SpeedDialSite }) {
  const pixelRatio = useSelected(deviceFacts, ({ value }) => value.pixelRatio);
  const favicons = appServices()?.favicons;
  const address = useSelected(favicons ?? noIcons, () => favicons?.iconAddressFor(site.url) ?? null);
  useEffect(() => {
    if (favicons) logFailure(favicons.fetchIcon(site.url), "site icon not fetched: ");
  }, [favicons, site.url]);
  const pixels = Math.ceil(ICON_SIZE * pixelRatio);

  const name = nameOf(site);
  const letter = [...name][0]!.toUpperCase();
  return (
    <NIconTile size={56} hue={hues[letter.charCodeAt(0) % hues.length]!}>
      {address === null ? (
        letter
      ) : (
        <Picture
          source={pictureAt(address)}
          cover={{ width: pixels, height: pixels }}
          fit="contain"
          className={styles.icon}
          fallback={letter}
        />
      )}
    </NIconTile>
  );
}

const ICON_SIZE = 32;
const hues: readonly NHue[] = ["blue", "purple", "pink", "cyan"];
const noIcons = new ChangeNotifier();

function nameOf({ title, url }: SpeedDialSite): string {
  return title || hostOrSelf(url).replace(/^www\./, "");
}
