/*
 * Lists the sites that have read fingerprint traits, with a range, a filter and a way to delete
 * the records. On each render the sites are summarised from the log, put in order, filtered by
 * host, cut to a maximum and turned into rows. Only the range and the filter text live here; log
 * and stats belong to the controller, and the switches in the rows write back to it.
 */
import { useMemo, useState } from "react";
import { counted } from "../../base/counted.ts";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NDesktopButton } from "../../kit/content/controls/desktop-button.tsx";
import { NSearchField } from "../../kit/content/controls/search-field.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { showConfirmDialog } from "../../kit/overlays/dialogs.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorController } from "../armor-controller.ts";
import { armorHostKey } from "../armor-mode-resolver.ts";
import { armorLabelsOf } from "../armor-vocabulary.ts";
import { ArmorGlassPanel } from "./armor-glass-panel.tsx";
import { noReadsYetText, todayText } from "./armor-texts.ts";
import styles from "./detection-log-tab.module.css";
import { ArmorNoticeRow } from "./notices.tsx";
import { ArmorSegmentedChoice } from "./segmented-choice.tsx";
import { SteadyOrder, siteReadEntryOf } from "./site-read-entry.ts";
import { SiteReadList } from "./site-read-list.tsx";
import { useArmor } from "./use-armor.ts";

/** With more the list would be slow; the filter finds the others. */
const MOST_ROWS = 50;
/**
 * Lengths in days, indexed by the range state. The order has to match the two labels of the
 * segmented choice: 0 is today alone, 1 the last 7 days.
 */
const ranges = [1, 7];

/** Which sites have read what, today or in a week. */
export function ArmorDetectionLogTab({ armor }: { armor: ArmorController }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  useArmor(armor);
  const [range, setRange] = useState(0);
  const [filterText, setFilterText] = useState("");
  const { stats, detectionLog, isUnprotected, isArmorReadOnly, kernelConnected: isConnected } = armor;
  // The day is taken from the stats, not from the clock, so summary, rows and empty text all speak
  // of the same day.
  const today = stats.day;
  // The subtitle counts this list, so its number ignores the filter and the cut.
  const sites = detectionLog.summarize(today, ranges[range]!);
  // What was typed goes through armorHostKey before it is compared, and emptyText also judges the
  // result, not the raw text. An empty key filters nothing out, because every string includes the
  // empty one.
  const filter = armorHostKey(filterText);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another range is another list.
  const order = useMemo(() => new SteadyOrder(), [range]);
  // Sorting comes before filtering, so the order object, which is kept until the range changes,
  // gets the full list on each render. The other way round it would see a different set with each
  // key typed.
  const found = order.sort(sites).filter(({ host }) => host.includes(filter));
  const labels = armorLabelsOf(texts, isConnected);
  const resolver = armor.resolver();
  // The cut comes after the filter, so a site beyond the first 50 can still be found by its host.
  // With 120 matches 50 rows are made and the notice below the list appears; with exactly 50 it
  // does not.
  const entries = found.slice(0, MOST_ROWS).map((site) => {
    // Asked of the resolver now, not taken from the record, so a row for an older read still shows
    // whether the site is allowed at present.
    const isAllowed = resolver.isHostAllowed(site.host);
    return siteReadEntryOf(texts, labels, site, { today, isAllowed, isUnprotected, isConnected });
  });

  // Used only when there are no rows. A filter is named first, even if the log is empty too. Next
  // comes the case that the week, or the whole log up to today, has nothing. What remains is an
  // empty today with entries on earlier days, and only that text points to the other range.
  const emptyText = () => {
    if (filter !== "") return texts.pick("没有匹配的网站", "沒有匹配的網站", "No matching sites");
    if (range > 0 || detectionLog.daysWithEntries(today).length === 0) return noReadsYetText(texts);
    return texts.pick(
      "今天还没有网站读取指纹，之前的记录在「近 7 天」里。",
      "今天還沒有網站讀取指紋，之前的記錄在「近 7 天」裡。",
      "No site has read fingerprints today. Earlier records are under “Last 7 days”.",
    );
  };

  async function clear() {
    const message = texts.pick(
      "7 天内的检测记录都会删掉，无法恢复。放行名单、身份和防护设置不受影响。",
      "7 天內的檢測記錄都會刪掉，無法恢復。放行名單、身份和防護設定不受影響。",
      "All records from the last 7 days will be deleted and can't be restored. Allowed sites, identities and protection settings are not affected.",
    );
    const isSure = await showConfirmDialog(context, message, {
      title: texts.pick("清除检测记录？", "清除檢測記錄？", "Clear the detection log?"),
      confirmLabel: texts.pick("清除", "清除", "Clear"),
    });
    // The tab can be gone by the time the dialog is answered; then even a yes deletes nothing.
    if (isSure && context.mounted) armor.clearDetectionLog();
  }

  // Looks at the log and the feed as a whole, whatever range or filter is set. The button stays
  // usable while either has something, and gets null as its action otherwise.
  const hasRecords = !detectionLog.isEmpty || stats.feed.length > 0;
  const title = texts.pick("检测记录", "檢測記錄", "Detection log");
  return (
    <>
      <ArmorGlassPanel
        title={title}
        subtitle={texts.pick(
          `${sites.length} 个网站读取过指纹`,
          `${sites.length} 個網站讀取過指紋`,
          `${counted(sites.length, "site")} read fingerprints`,
        )}
        trailing={
          <NDesktopButton
            kind="text"
            compact
            label={texts.pick("清除记录", "清除記錄", "Clear log")}
            onPressed={hasRecords ? clear : null}
          />
        }
      >
        <div className={styles.filters}>
          <ArmorSegmentedChoice
            kind="choice"
            name={title}
            labels={[todayText(texts), texts.pick("近 7 天", "近 7 天", "Last 7 days")]}
            selected={range}
            onSelect={setRange}
          />
          <div className={styles.filter}>
            <NSearchField hint={texts.pick("按网站筛选", "按網站篩選", "Filter by site")} onChanged={setFilterText} />
          </div>
        </div>
        {entries.length === 0 ? (
          <p className={styles.empty}>{emptyText()}</p>
        ) : (
          <SiteReadList
            entries={entries}
            labels={labels}
            onSwitch={isArmorReadOnly ? null : (host, isAllowed) => armor.setSiteAllowed(host, isAllowed)}
          />
        )}
        {found.length > entries.length && (
          <div className={styles.more}>
            <ArmorNoticeRow
              icon={glyphs.info}
              text={texts.pick(
                `只列出读得最多的 ${entries.length} 个网站，其余的可以按网站筛选。`,
                `只列出讀得最多的 ${entries.length} 個網站，其餘的可以按網站篩選。`,
                `Only the ${entries.length} sites with the most reads are listed. Filter by site to find the rest.`,
              )}
            />
          </div>
        )}
      </ArmorGlassPanel>
      <ArmorNoticeRow
        icon={glyphs.lock}
        text={texts.pick(
          "记录只存本机，保留 7 天，不上传。",
          "記錄只存本機，保留 7 天，不上傳。",
          "Records stay on this device for 7 days and are never uploaded.",
        )}
      />
    </>
  );
}
