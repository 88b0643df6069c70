/*
 * Shows what `RecentMedia` holds, one row for each medium, or a status panel when nothing is left.
 * The list draws itself again when `sniffer.recent` notifies, so clearing needs no state here.
 * Each row works out one quality from the remembered lines, names it in its subtitle and hands the
 * same one to the download. `tab` serves the downloads and their check, while a tap on a row goes
 * through `pageOpener`.
 */
import { pagesLocalizationsOf, snifferLocalizationsOf } from "../base/localizations.ts";
import { pageOpener } from "../base/page-opener.ts";
import { join, timeTextOf } from "../downloads/download-texts.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { NListTile } from "../kit/content/rows/list-tile.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import { MediumPicture } from "./medium-picture.tsx";
import { qualityNameOf, refusalTextOf } from "./medium-texts.ts";
import { preferredQuality } from "./qualities.ts";
import type { RecentMedium } from "./recent-media.ts";
import styles from "./recent-media-page.module.css";
import type { SnifferController } from "./sniffer-controller.ts";
import { downloadMedium } from "./take-medium.tsx";

/** Lists what pages have shown in the last days, to be found again in `tab`. */
export function openRecentMedia(context: UiContext, sniffer: SnifferController, tab: BrowserTab): Promise<void> {
  return pushPage(context, {
    name: "sniffer/recent",
    build: () => (
      <TrackedPage pageName="sniffer/recent">
        <RecentMediaPage sniffer={sniffer} tab={tab} />
      </TrackedPage>
    ),
  });
}

function RecentMediaPage({ sniffer, tab }: { sniffer: SnifferController; tab: BrowserTab }) {
  const context = useUiContext();
  const texts = snifferLocalizationsOf(context);
  // Reading `media` is what drops entries older than seven days, and that drop notifies nobody:
  // one that gets too old while the page is open stays until the next drawing.
  const { media } = useNotifier(sniffer.recent);
  const clear = async () => {
    // Asked first because clearing also takes the kept pictures and the stored list, and nothing
    // here brings them back.
    const isConfirmed = await showConfirmDialog(context, texts.pick("清空这个列表?", "Clear this list?"), {
      confirmLabel: texts.pick("清空", "Clear"),
    });
    // The list empties and notifies before the file is written, so the status panel can appear
    // while this still waits.
    if (isConfirmed) await sniffer.recent.clear();
  };
  return (
    <NPageScaffold
      title={texts.pick("最近发现", "Found recently")}
      actions={
        media.length > 0 && (
          <NToolbarButton icon={glyphs.trash2} label={texts.pick("清空", "Clear")} onPressed={clear} />
        )
      }
    >
      {media.length === 0 ? (
        <NStatusPanel icon={glyphs.film} title={texts.pick("最近 7 天没有发现资源", "Nothing in the last 7 days")} />
      ) : (
        <div className={styles.scroller}>
          <NListGroup>
            {media.map((medium) => (
              <RecentRow key={medium.item.id} sniffer={sniffer} tab={tab} medium={medium} />
            ))}
          </NListGroup>
        </div>
      )}
    </NPageScaffold>
  );
}

/** A tap opens the page of the medium: addresses of media often work for some hours only. */
function RecentRow(props: { sniffer: SnifferController; tab: BrowserTab; medium: RecentMedium }) {
  const { sniffer, tab, medium } = props;
  const { item, foundAt } = medium;
  const context = useUiContext();
  const texts = snifferLocalizationsOf(context);
  // With 1080, 720 and 480 on offer and 900 remembered, nothing matches exactly, so the first
  // lower one, 720, is taken. When all are refused it still returns one, which is why the next
  // line has to check. It needs at least one quality; `readSniffedItem` turns away stored entries
  // without any.
  const quality = preferredQuality(item.qualities, sniffer.settings.lines);
  // Null means that nothing stands in the way. What counts is whether the tab that would download
  // is incognito, not the one in which the medium was found.
  const canDownload = refusalTextOf(context, item, quality, { incognito: tab.incognito, canPlay: false }) === null;
  // Reckoned while drawing: the text doesn't move on by itself as time passes.
  const time = timeTextOf(pagesLocalizationsOf(context), foundAt, Date.now());
  return (
    <div className={styles.row}>
      <NListTile
        title={item.title}
        titleMaxLines={1}
        subtitle={join(qualityNameOf(context, quality), hostOrSelf(item.pageUrl), time)}
        leading={<MediumPicture item={item} picture={sniffer.recent.pictureOf(item)} width={80} />}
        trailing={
          canDownload && (
            <NToolbarButton
              icon={glyphs.download}
              label={texts.pick("下载", "Download")}
              onPressed={() => downloadMedium(context, sniffer.host, { item, quality, tab })}
            />
          )
        }
        onTap={() => pageOpener.current?.(item.pageUrl, false)}
      />
    </div>
  );
}
