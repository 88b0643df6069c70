/*
 * Opens a sheet about one site's standing with the armor and may offer a reload once it has
 * closed. showFingerprintArmor owns the sequence: it notes whether the site is allowed, waits for
 * the sheet and for an overview page opened from it, then compares. The panel derives its contents
 * from the controller and siteStatusFor on each render and changes the armor directly, so nothing
 * is handed back through the sheet.
 */
import { appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import { NDesktopButton } from "../../kit/content/controls/desktop-button.tsx";
import { Switch } from "../../kit/content/controls/switch.tsx";
import { showAdaptiveSheet } from "../../kit/overlays/sheets.tsx";
import { toastPresenterOf } from "../../kit/overlays/toasts.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorController } from "../armor-controller.ts";
import { autoIdentity } from "../armor-identity.ts";
import { armorLabelsOf, armorStanceFor } from "../armor-vocabulary.ts";
import { ArmorFigure } from "../figure/armor-figure.tsx";
import { ArmorFigureStage } from "../figure/armor-figure-stage.tsx";
import type { TabKind } from "../fingerprint-watcher.ts";
import { siteStatusFor } from "../site-status.ts";
import { ArmorColors } from "./armor-colors.tsx";
import { openArmorPage } from "./armor-page.tsx";
import styles from "./armor-status-panel.module.css";
import { allowSiteText, armorTitle, backToAutoText, readOnlyText, timesText, todayText } from "./armor-texts.ts";
import { FpModeBadge } from "./marks.tsx";
import { ArmorWarningBanner } from "./notices.tsx";
import { panelItemLabel, sitePanelFooterOf, sitePanelTitleOf } from "./site-panel-texts.ts";
import { useArmor } from "./use-armor.ts";

/** The page that a tab shows, as the armor sees it. */
export interface ArmorSite extends TabKind {
  /**
   * Goes into siteStatusFor. The panel's texts and its switch use the host that comes back in the
   * status, not this one.
   */
  readonly host: string | null;
  /** For pages that come from no site, such as a local file. */
  readonly hasNoAddress: boolean;
  /**
   * Runs only when the person presses the action in the toast.
   */
  readonly reload: () => Promise<void>;
}

/** Shows what a site has read, and lets it through when it breaks. */
export async function showFingerprintArmor(context: UiContext, armor: ArmorController, site: ArmorSite): Promise<void> {
  const texts = pagesLocalizationsOf(context);
  // A function rather than a value, because it is asked before the sheet opens and again at the
  // end. Each call works out the status afresh from the armor.
  const isAllowed = () => siteStatusFor(armor, site.host, site.hasNoAddress, site).kind === "allowed";
  const wasAllowed = isAllowed();
  // Fetched before the first await, so the toast at the end needs no lookup through a context
  // whose widgets may have changed by then.
  const toasts = toastPresenterOf(context);
  // Already resolved, so awaiting it changes nothing unless the overview was opened. In that case
  // it is replaced by that page's promise, since a site can be allowed there as well, for instance
  // in the detection log.
  let visit = Promise.resolve();
  await showAdaptiveSheet(
    context,
    (close) => (
      <ArmorStatusPanel
        armor={armor}
        site={site}
        onOpenOverview={() => {
          // Closing may settle the awaited sheet, but the code after that await cannot run before
          // this synchronous handler has ended. By then visit holds the page's promise.
          close();
          visit = openArmorPage(context, armor);
          return visit;
        }}
      />
    ),
    armorTitle(texts),
  );
  await visit;
  // Only a change from not allowed to allowed goes on to the toast. A site that was allowed
  // before, one that still is not, and one that was switched on and off again all end here.
  if (wasAllowed || !isAllowed()) return;
  // The site reads real values from now on, but many read them only once. What was typed there may be lost by loading it
  // again: that is for the person to decide.
  const message = texts.pick(
    "网站还有问题的话，请刷新页面",
    "網站還有問題的話，請重新整理頁面",
    "If the site still doesn't work, reload it",
  );
  toasts.show(message, {
    action: { label: texts.pick("刷新", "重新整理", "Reload"), onPressed: site.reload },
  });
}

function ArmorStatusPanel(props: { armor: ArmorController; site: ArmorSite; onOpenOverview: () => Promise<void> }) {
  const { armor, site, onOpenOverview } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  useArmor(armor);
  // With a read-only armor the panel still shows the state but offers no change: the banner loses
  // its action, the switch is left out and the footer says why.
  const { settings, activeIdentity: identity, kernelConnected, isArmorReadOnly } = armor;
  const { level } = settings;
  // One status per render keeps title, list and switch in step. Its kind decides on the blocks:
  // "real" brings the banner, "protected" and "allowed" bring the switch. The list depends on
  // counts alone, so it can stand beside either.
  const status = siteStatusFor(armor, site.host, site.hasNoAddress, site);
  const { kind, host, counts, modes } = status;
  const labels = armorLabelsOf(texts, kernelConnected);
  const appTitle = BrandPack.current.appTitleFor(context.read(appLocale).language);
  const { title, subtitle } = sitePanelTitleOf(texts, status, kernelConnected, appTitle);
  const allowTitle = allowSiteText(texts);
  return (
    <ArmorColors className={styles.panel}>
      <header className={styles.header}>
        <div className={styles.figure}>
          <ArmorFigureStage radius={16}>
            <ArmorFigure
              framing="bust"
              modes={modes ?? armor.resolver().modesFor(identity, level)}
              stance={armorStanceFor(identity, level, kind === "allowed")}
              motionLevel={0}
            />
          </ArmorFigureStage>
        </div>
        <div aria-live="polite">
          <h3>{title}</h3>
          <p>{subtitle}</p>
        </div>
      </header>
      {kind === "real" && (
        <ArmorWarningBanner
          compact
          title={texts.pick("正在用「真实设备」身份", "正在用「真實裝置」身份", "Using the “Real device” identity")}
          text={texts.pick("排查完记得换回", "排查完記得換回", "Switch back when done")}
          actionLabel={backToAutoText(texts)}
          onAction={isArmorReadOnly ? null : () => armor.selectIdentity(autoIdentity.id)}
        />
      )}
      {counts.size > 0 && (
        <section>
          <div className={styles.readsHeader}>
            <h4>{texts.pick(`${host} 读了这些`, `${host} 讀了這些`, `${host} read these`)}</h4>
            <span>{todayText(texts)}</span>
          </div>
          <ul className={styles.reads}>
            {[...counts].map(([item, count]) => {
              // Without modes, or without an entry for this item, the badge says "pass". The
              // figure above falls back differently: it takes the modes of the active identity at
              // the current level.
              const mode = modes?.[item] ?? "pass";
              return (
                <li key={item}>
                  <span className={styles.item}>{panelItemLabel(texts, labels, item)}</span>
                  <span className={styles.count}>{timesText(texts, count)}</span>
                  <FpModeBadge mode={mode} label={labels.results[mode]} />
                </li>
              );
            })}
          </ul>
        </section>
      )}
      {(kind === "protected" || kind === "allowed") && !isArmorReadOnly && (
        <div className={styles.allow}>
          <div>
            <h3>{allowTitle}</h3>
            <p>
              {texts.pick(
                `网站出问题时用，只对 ${host} 生效`,
                `網站出問題時用，只對 ${host} 生效`,
                `For when a site breaks; only affects ${host}`,
              )}
            </p>
          </div>
          <Switch
            label={allowTitle}
            value={kind === "allowed"}
            onChanged={(isAllowed) => armor.setSiteAllowed(host, isAllowed, site.incognito)}
          />
        </div>
      )}
      <footer className={styles.footer}>
        {isArmorReadOnly && <p>{readOnlyText(texts)}</p>}
        <div>
          <span>{sitePanelFooterOf(texts, identity, level, kind)}</span>
          <NDesktopButton
            kind="text"
            compact
            label={texts.pick("打开总览", "開啟總覽", "Open overview")}
            onPressed={onOpenOverview}
          />
        </div>
      </footer>
    </ArmorColors>
  );
}
