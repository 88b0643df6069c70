/*
 * Builds the armor's full page and pushes it as a tracked route. ArmorPage keeps the index of the
 * chosen section; the switcher in the header sets it, and the matching tab is mounted below
 * notices that are the same for all three. The overview tab also gets a callback that jumps to the
 * log.
 */
import { useRef, useState } from "react";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { NPageScaffold } from "../../kit/shells/page-scaffold.tsx";
import { pushPage } from "../../kit/shells/push-page.ts";
import { TrackedPage } from "../../reporting/tracked-page.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorController } from "../armor-controller.ts";
import { autoIdentity } from "../armor-identity.ts";
import { ArmorColors } from "./armor-colors.tsx";
import styles from "./armor-page.module.css";
import { armorTitle, backToAutoText, readOnlyText } from "./armor-texts.ts";
import { ArmorDetectionLogTab } from "./detection-log-tab.tsx";
import { ArmorIdentitiesTab } from "./identities-tab.tsx";
import { ArmorNoticeRow, ArmorWarningBanner } from "./notices.tsx";
import { ArmorOverviewTab } from "./overview-tab.tsx";
import { ArmorSegmentedChoice } from "./segmented-choice.tsx";
import { useArmorSettings } from "./use-armor.ts";

/**
 * Hands back the promise of pushPage. The status panel's opener holds on to it and awaits it
 * before it looks at the site's state again.
 */
export function openArmorPage(context: UiContext, armor: ArmorController): Promise<void> {
  return pushPage(context, {
    name: "armor",
    build: () => (
      <TrackedPage pageName="armor">
        <ArmorPage armor={armor} />
      </TrackedPage>
    ),
  });
}

/**
 * Index of the detection log. It has to match the order of the labels in ArmorPageHeader, where 0
 * is the overview, 1 the identities and 2 the log, so moving a label means changing the conditions
 * in ArmorPage too.
 */
const LOG_SECTION = 2;

function ArmorPage({ armor }: { armor: ArmorController }) {
  const texts = pagesLocalizationsOf(useUiContext());
  // Only the tab with this index is mounted. Switching unmounts the former one, so its local
  // state, such as the range chosen in the log, starts anew on the next visit.
  const [section, setSection] = useState(0);
  const top = useRef<HTMLDivElement>(null);
  // The column is the same element in every section, so its ref is valid here although the new tab
  // has not rendered yet. Its top does not depend on the tab inside it.
  const openLog = () => {
    setSection(LOG_SECTION);
    top.current?.scrollIntoView();
  };
  return (
    <NPageScaffold title={armorTitle(texts)}>
      <ArmorColors className={styles.page}>
        <div ref={top} className={styles.column}>
          <ArmorPageHeader section={section} onSelect={setSection} />
          <Notices armor={armor} />
          {section === 0 && <ArmorOverviewTab armor={armor} onOpenLog={openLog} />}
          {section === 1 && <ArmorIdentitiesTab armor={armor} />}
          {section === LOG_SECTION && <ArmorDetectionLogTab armor={armor} />}
        </div>
      </ArmorColors>
    </NPageScaffold>
  );
}

/**
 * Holds no state of its own: both the switcher and openLog go through ArmorPage's setter, so the
 * marked tab and the mounted one cannot differ.
 */
function ArmorPageHeader({ section, onSelect }: { section: number; onSelect: (section: number) => void }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const sections = [
    texts.pick("总览", "總覽", "Overview"),
    texts.pick("身份", "身份", "Identities"),
    texts.pick("检测记录", "檢測記錄", "Detection log"),
  ];
  return (
    <header className={styles.header}>
      <span className={styles.tile}>
        <NIcon glyph={glyphs.shield} size={18} />
      </span>
      <p>
        {texts.pick(
          "网站读取设备特征时，拿到的是加噪或统一后的值",
          "網站讀取裝置特徵時，拿到的是加噪或統一後的值",
          "When a site reads your device traits, it gets noised or unified values",
        )}
      </p>
      <div className={styles.switcher}>
        <ArmorSegmentedChoice
          kind="tabs"
          name={armorTitle(texts)}
          labels={sections}
          selected={section}
          onSelect={onSelect}
          expand
        />
      </div>
    </header>
  );
}

/** What holds for all parts of the page. */
function Notices({ armor }: { armor: ArmorController }) {
  const texts = pagesLocalizationsOf(useUiContext());
  // Called for its effect alone, since the values shown are read from the controller itself on
  // each render.
  useArmorSettings(armor);
  // The three notices do not exclude each other. With the real identity, no kernel and a read-only
  // armor all of them show, and the banner then gets null instead of an action.
  const { activeIdentity, kernelConnected, isArmorReadOnly } = armor;
  return (
    <>
      {activeIdentity.kind === "real" && (
        <ArmorWarningBanner
          title={texts.pick(
            "正在使用「真实设备」身份，铠甲已卸下",
            "正在使用「真實裝置」身份，鎧甲已卸下",
            "Using the “Real device” identity — armor is off",
          )}
          text={texts.pick(
            "网站读到这台设备的真实特征，可以凭它认出你。排查完记得换回。",
            "網站讀到這臺裝置的真實特徵，可以憑它認出你。排查完記得換回。",
            "Sites read this device's real traits and can recognise you by them. Switch back when you're done troubleshooting.",
          )}
          actionLabel={backToAutoText(texts)}
          onAction={isArmorReadOnly ? null : () => armor.selectIdentity(autoIdentity.id)}
        />
      )}
      {!kernelConnected && (
        <ArmorNoticeRow
          emphasised
          icon={glyphs.info}
          text={texts.pick(
            "防护配置已就绪，接入网页内核后生效",
            "防護配置已就緒，接入網頁核心後生效",
            "Your protection settings are ready and will take effect once the web kernel is connected",
          )}
        />
      )}
      {isArmorReadOnly && <ArmorNoticeRow icon={glyphs.lock} text={readOnlyText(texts)} />}
    </>
  );
}
