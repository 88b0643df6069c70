/*
 * Asks the page about its players, then opens a sheet with the media of the tab and carries out
 * what was chosen there. The list comes from the controller and is drawn anew whenever that
 * notifies, so finds that arrive later still show up. One medium is open with its qualities and
 * actions, and the others are rows that open on a tap. An action doesn't run inside the sheet: it
 * goes as a function through `onLeave` to the closing sheet, which hands it back to
 * `showSnifferPanelForTab` to be called.
 */
import { useState } from "react";
import { isWebPageUrl } from "../addresses/page-kinds.ts";
import { snifferLocalizationsOf } from "../base/localizations.ts";
import { join } from "../downloads/download-texts.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { Switch } from "../kit/content/controls/switch.tsx";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NListTile } from "../kit/content/rows/list-tile.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { contextOfNow } from "../tabs/context-of-now.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import { MediumPicture, pictureInPage, pictureOfPage } from "./medium-picture.tsx";
import { qualityNameOf, refusalTextOf, sizeTextOf } from "./medium-texts.ts";
import type { FoundMedium } from "./page-media.ts";
import { preferenceOf, preferredQuality } from "./qualities.ts";
import { QualityPicker } from "./quality-picker.tsx";
import { openRecentMedia } from "./recent-media-page.tsx";
import type { Quality } from "./sniffed-item.ts";
import type { SnifferController } from "./sniffer-controller.ts";
import styles from "./sniffer-panel.module.css";
import { downloadMedium, playMedium, saveMediumToDrive } from "./take-medium.tsx";

/** Lists the media that a tab's page has shown, to play or to keep them. */
export async function showSnifferPanelForTab(
  sniffer: SnifferController,
  below: BrowserPageLink,
  tab: BrowserTab,
): Promise<void> {
  const { context } = below;
  const now = contextOfNow(below);
  // When this settles, the page's answer is already worked into the list, so the sheet opens with
  // it. Playlists that were still unclear are only being read by then: what they tell arrives
  // while the sheet is open, by way of the notifier. A tab without any record returns at once, and
  // the sheet then opens empty.
  await sniffer.inspect(tab);
  // The page may take a while to answer. Meanwhile the screen may have gone or the tab may have
  // been closed, and then no sheet may open.
  if (!now.mounted || tab.closed) return;
  const page = pictureOfPage(tab);
  // Pictures go to the recent media, which outlast the page, so an incognito tab gets an empty
  // loop here. The controller keeps the same rule when it adds media to that list.
  for (const medium of tab.incognito ? [] : sniffer.mediaOf(tab)) {
    const picture = pictureOf({ page, medium });
    if (picture) sniffer.recent.keepPicture(medium.item, picture);
  }
  const title = snifferLocalizationsOf(context).pick("本页发现的资源", "Found on this page");
  // A choice is carried out once the sheet has closed, on the screen where it was opened.
  const next = await showAdaptiveSheet<() => Promise<void>>(
    context,
    (close) => <SnifferPanel sniffer={sniffer} below={below} tab={tab} page={page} onLeave={close} />,
    title,
  );
  // Without a choice there is no function to call, and the sheet just closes. The mounted check
  // comes again because the sheet can stay open for any length of time.
  if (context.mounted) await next?.();
}

interface PanelProps {
  readonly sniffer: SnifferController;
  readonly tab: BrowserTab;
  /** What the tab's page looks like. */
  readonly page: PictureSource;
  /** Where the panel was opened. */
  readonly below: BrowserPageLink;
  /** Closes the panel, and then does what was chosen. */
  readonly onLeave: (next: () => Promise<void>) => void;
}

function SnifferPanel(props: PanelProps) {
  const { sniffer, tab, below, onLeave } = props;
  const texts = snifferLocalizationsOf(useUiContext());
  useNotifier(sniffer);
  // Read anew at each drawing, since the controller replaces the array when something changes. It
  // belongs to the controller and mustn't be sorted in place, which is why `toSorted` makes a copy
  // below.
  const media = sniffer.mediaOf(tab);
  // Nothing may move under a finger: media keep their places while the panel is open, and new ones come last.
  const [order] = useState(() => media.map(({ item }) => item.id));
  // Places count from 1, so that 0 can mean unknown. With the order a, b the medium b gets 1 + 1 =
  // 2, while a new c gets -1 + 1 = 0, which is falsy and becomes infinity: behind all known ones.
  const placeOf = ({ item }: FoundMedium) => order.indexOf(item.id) + 1 || Number.POSITIVE_INFINITY;
  // Two new media both have the place infinity, and infinity minus infinity is NaN, so equal
  // places are compared first. The sort is stable: new media keep the order among themselves that
  // the controller gave them.
  const ordered = media.toSorted((a, b) => (placeOf(a) === placeOf(b) ? 0 : placeOf(a) - placeOf(b)));
  const [openId, setOpenId] = useState<string | null>(null);
  // Before the first tap, and when the medium that was open has left the list, the first one is
  // open. With an empty list this is undefined and nothing is drawn as open.
  const open = ordered.find(({ item }) => item.id === openId) ?? ordered[0];
  return (
    <div className={styles.panel}>
      {ordered.length === 0 && (
        <p className={styles.empty}>
          {texts.pick("还没有发现视频, 先在网页里播放一下", "Nothing yet. Play the video on the page first")}
        </p>
      )}
      {ordered.map((medium) =>
        medium === open ? (
          <OpenMedium key={medium.item.id} {...props} medium={medium} />
        ) : (
          <MediumRow key={medium.item.id} {...props} medium={medium} onOpen={() => setOpenId(medium.item.id)} />
        ),
      )}
      <div className={styles.end}>
        <SiteSwitch sniffer={sniffer} tab={tab} />
        {sniffer.recent.media.length > 0 && (
          <NListTile
            title={texts.pick("最近 7 天发现的资源", "Found in the last 7 days")}
            titleStyle={quiet}
            trailing={<NIcon glyph={glyphs.chevronRight} size={24} />}
            onTap={() => onLeave(() => openRecentMedia(below.context, sniffer, tab))}
          />
        )}
      </div>
    </div>
  );
}

/** The look of rows that are seldom needed. */
const quiet = { color: "var(--color-on-surface-variant)", font: "var(--text-body-medium)" };

/** Everything that can be done with one medium. */
function OpenMedium(props: PanelProps & { medium: FoundMedium }) {
  const { sniffer, tab, below, onLeave, medium } = props;
  const { item } = medium;
  const { host, settings } = sniffer;
  const context = useUiContext();
  const texts = snifferLocalizationsOf(context);
  const [chosen, setChosen] = useState<string | null>(null);
  // The choice is kept as a variant and not as an object, because the list may bring new quality
  // objects while the panel is open. If the chosen variant is no longer among them, the general
  // preference decides again.
  const quality =
    item.qualities.find(({ variant }) => variant === chosen) ?? preferredQuality(item.qualities, settings.lines);
  const choose = (next: Quality) => {
    // The state is needed even though the preference is stored too: setting `lines` doesn't
    // notify, so without it nothing would be drawn anew. In an incognito tab it is the sole trace
    // of the choice, and it is lost once another medium is opened.
    setChosen(next.variant);
    if (!tab.incognito) settings.lines = preferenceOf(next);
  };
  const taken = { item, quality, tab };
  // Null means that a download can be offered. Otherwise its text is shown, the download button is
  // missing and the play button is the filled one, so one of the two stands out in either case.
  // The button for the drive doesn't follow this value but has conditions of its own.
  const refusal = refusalTextOf(context, item, quality, { incognito: tab.incognito, canPlay: true });
  const { drive } = host;
  const size = sizeTextOf(context, quality);
  return (
    <section className={styles.open} aria-label={item.title}>
      <div className={styles.head}>
        <MediumPicture item={item} picture={pictureOf(props)} width={128} />
        <div className={styles.texts}>
          <h3 className={styles.title}>{item.title}</h3>
          <p className={styles.detail}>
            {medium.shown?.isPlaying
              ? texts.pick("网页正在播放", "Playing on the page")
              : qualityNameOf(context, quality)}
          </p>
        </div>
      </div>
      {item.qualities.length > 1 && <QualityPicker qualities={item.qualities} selected={quality} onSelected={choose} />}
      {refusal && <p className={styles.refusal}>{refusal}</p>}
      <div className={styles.actions}>
        <NActionButton
          label={texts.pick("播放", "Play")}
          filled={refusal !== null}
          onPressed={() => onLeave(() => playMedium(contextOfNow(below), taken))}
        />
        {drive && !item.live && quality.refusal !== "protected" && (
          <span className={styles.drive}>
            <NToolbarButton
              icon={glyphs.cloud}
              label={texts.pick("存到网盘", "Save to Drive")}
              onPressed={() => onLeave(() => saveMediumToDrive(below.context, drive, taken))}
            />
          </span>
        )}
        {!refusal && (
          <NActionButton
            label={texts.pick("下载", "Download")}
            trailingText={size}
            filled
            onPressed={() => onLeave(() => downloadMedium(below.context, host, taken))}
          />
        )}
      </div>
    </section>
  );
}

/** One line for a medium, with what a person most likely wants to do with it. */
function MediumRow(props: PanelProps & { medium: FoundMedium; onOpen: () => void }) {
  const { sniffer, tab, below, onLeave, medium, onOpen } = props;
  const { item } = medium;
  const { host, settings } = sniffer;
  const context = useUiContext();
  const texts = snifferLocalizationsOf(context);
  // A row has no picker, so its buttons act on the preferred quality, the one that its subtitle
  // names unless a refusal stands there.
  const quality = preferredQuality(item.qualities, settings.lines);
  const taken = { item, quality, tab };
  const refusal = refusalTextOf(context, item, quality, { incognito: tab.incognito, canPlay: true });
  return (
    <NListTile
      title={item.title}
      titleMaxLines={1}
      subtitle={refusal ?? join(qualityNameOf(context, quality), sizeTextOf(context, quality))}
      subtitleMaxLines={2}
      leading={<MediumPicture item={item} picture={pictureOf(props)} width={80} />}
      trailing={
        refusal === null ? (
          <NToolbarButton
            icon={glyphs.download}
            label={texts.pick("下载", "Download")}
            onPressed={() => onLeave(() => downloadMedium(below.context, host, taken))}
          />
        ) : (
          <NToolbarButton
            icon={glyphs.play}
            label={texts.pick("播放", "Play")}
            onPressed={() => onLeave(() => playMedium(contextOfNow(below), taken))}
          />
        )
      }
      onTap={onOpen}
    />
  );
}

/**
 * Null when the page doesn't show the medium in a known player. `MediumPicture` gets that null as
 * it is, while the loop before the sheet skips such media.
 */
function pictureOf({ page, medium }: { page: PictureSource; medium: FoundMedium }): PictureSource | null {
  return medium.shown && pictureInPage(page, medium.shown);
}

/** Whether the bar over this site's pages tells of what they show. */
function SiteSwitch({ sniffer, tab }: { sniffer: SnifferController; tab: BrowserTab }) {
  const texts = snifferLocalizationsOf(useUiContext());
  const { url } = tab.state.value;
  if (!isWebPageUrl(url)) return null;
  // This isn't kept as state here: `switchAt` makes the settings notify, the controller passes
  // that on, and the panel draws the switch with its new value. For an incognito tab the answer
  // given there comes before the stored one.
  const isOn = sniffer.isOnFor(tab);
  return (
    <NListTile
      title={texts.pick("在这个网站发现视频时提示", "Show when videos are found on this site")}
      titleStyle={quiet}
      trailing={<Switch value={isOn} />}
      role="switch"
      aria-checked={isOn}
      onTap={() => sniffer.settings.switchAt(url, !isOn, tab.incognito)}
    />
  );
}
