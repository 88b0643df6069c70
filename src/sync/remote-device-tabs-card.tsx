/*
 * Draws one device's synced tabs as a card: an info row naming the device, then its tabs, most of
 * them folded away at first if the list is long. The card gets its tabs ready filtered and sorted,
 * and keeps only the number of rows to show as state. Opening a tab and the "More" menu go back to
 * the caller through `openUrl` and `onMore`. The title helper and the limit for one press are
 * exported, so that the page around the cards uses the same name and the same limit.
 */
import { useState } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import type { NHue } from "../brand/brand-palette.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { NListTile } from "../kit/content/rows/list-tile.tsx";
import { glyphs } from "../kit/glyphs.ts";
import type { PressAction } from "../kit/press.tsx";
import { SiteIcon } from "../tabs/site-icon.tsx";
import { systemClock } from "../toolkit/clock.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import styles from "./remote-tabs-page.module.css";
import { formatReportAge } from "./report-age.ts";
import type { SyncedDevice, SyncedTab } from "./synced-device.ts";

const FIRST_TABS = 5;
/** How many tabs a press shows or opens: all of a real device, but not the endless list of a fake one. */
export const TABS_A_PRESS = 500;

const platforms: Readonly<Record<string, string>> = {
  android: "Android",
  ios: "iOS",
  windows: "Windows",
  mac: "macOS",
  linux: "Linux",
};

/**
 * An empty name falls back to the platform, so a device without a name still has a title here and
 * in the question before it is removed.
 */
export function deviceTitle({ deviceName, platform }: SyncedDevice): string {
  return deviceName || platformLabel(platform);
}

/**
 * The platform is a string from another device, so only own members of the table count: a plain
 * lookup of "constructor" would find an inherited function. An unknown platform is shown as it
 * came.
 */
function platformLabel(platform: string): string {
  return Object.hasOwn(platforms, platform) ? platforms[platform]! : platform;
}

/** A device with the pages that are open on it: the first few, until the person wants to see all. */
export function RemoteDeviceTabsCard(props: {
  device: SyncedDevice;
  tabs: readonly SyncedTab[];
  openUrl: (url: string) => Promise<void>;
  onMore: PressAction;
}) {
  const { device, tabs, openUrl, onMore } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  // Grows at a press and doesn't shrink while the card stays mounted. Of 12 tabs, 5 are shown
  // first with "Show 7 more"; a press raises the limit to 505, and the tile goes away.
  const [limit, setLimit] = useState(FIRST_TABS);
  const shown = tabs.slice(0, limit);
  const hidden = tabs.length - shown.length;
  const isPhone = ["android", "ios"].includes(device.platform);
  return (
    <NListGroup>
      <NInfoRow
        icon={isPhone ? glyphs.smartphone : glyphs.laptop}
        hue={isPhone ? "blue" : "purple"}
        title={deviceTitle(device)}
        subtitle={factsOf(texts, device, tabs.length)}
        trailing={
          <NToolbarButton icon={glyphs.ellipsis} label={texts.pick("更多", "更多", "More")} onPressed={onMore} />
        }
      />
      <div className={`n-text-after-tile ${styles.tabs}`}>
        {shown.map((tab, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a page may be open more than once.
          <TabRow key={index} tab={tab} pinned={texts.pick("已固定", "已釘選", "Pinned")} openUrl={openUrl} />
        ))}
        {hidden > 0 && (
          <NListTile
            className={styles.tab}
            leading={<span className={styles.site} />}
            title={texts.pick(`再显示 ${hidden} 个`, `再顯示 ${hidden} 個`, `Show ${hidden} more`)}
            titleStyle={{ color: "var(--n-accent-text)", fontWeight: 600 }}
            onTap={() => setLimit(limit + TABS_A_PRESS)}
          />
        )}
      </div>
    </NListGroup>
  );
}

function factsOf(texts: NimbrelPagesLocalizations, device: SyncedDevice, count: number): string {
  // A report time of 0 or less counts as unknown. The age is then empty, and the filter below
  // drops it together with its separator, as it does an empty platform.
  const age = device.reportedAt > 0 ? formatReportAge(texts, device.reportedAt, systemClock.now()) : "";
  const tabs = texts.pick(`${count} 个标签`, `${count} 個標籤`, count === 1 ? "1 tab" : `${count} tabs`);
  return [platformLabel(device.platform), age, tabs].filter((part) => part !== "").join(" · ");
}

function TabRow(props: { tab: SyncedTab; pinned: string; openUrl: (url: string) => Promise<void> }) {
  const { tab, pinned, openUrl } = props;
  const host = hostOrSelf(tab.url);
  const letter = host
    .replace(/^www\./, "")
    .charAt(0)
    .toUpperCase();
  return (
    <NListTile
      className={styles.tab}
      leading={
        <span className={styles.site}>
          <SiteIcon url={tab.url} size={28} fallback={letter} hue={hues[letter.charCodeAt(0) % hues.length]!} />
        </span>
      }
      title={tab.title || tab.url}
      titleMaxLines={1}
      subtitle={host}
      trailing={tab.pinned && <NBadge text={pinned} tone="neutral" />}
      onTap={() => openUrl(tab.url)}
    />
  );
}

/**
 * The order and the length both decide which letter gets which hue, so adding one here recolours
 * sites.
 */
const hues: readonly NHue[] = ["blue", "purple", "pink", "cyan"];
