/*
 * Shows the armor's state as words, a count and a figure. Identity and level, read from the
 * controller on each render, give the stance and the modes, and from these come the title, the
 * chips and the plates. Single reads take another way: the controller's hits go straight to the
 * figure through a link object instead of through props. The measured width chooses between two
 * layouts.
 */
import { useEffect, useRef, useState } from "react";
import { appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import { useWidth } from "../../kit/shells/use-width.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorController } from "../armor-controller.ts";
import { armorLabelsOf, armorStanceFor, type FpItem, type FpMode, fpItems } from "../armor-vocabulary.ts";
import { ArmorFigure } from "../figure/armor-figure.tsx";
import { ArmorFigureStage } from "../figure/armor-figure-stage.tsx";
import { ArmorFigureLink } from "../figure/armor-figure-view-state.ts";
import type { ArmorChipText } from "../figure/figure-layout.ts";
import { ArmorGlassPanel } from "./armor-glass-panel.tsx";
import { timesText, todayText } from "./armor-texts.ts";
import styles from "./hero-card.module.css";
import { FpModeDot } from "./marks.tsx";
import { armorStateTexts } from "./overview-texts.ts";
import { useArmor } from "./use-armor.ts";

/** From this width on, the figure has texts beside it. */
const WIDE_FROM = 440;

/** On a phone the protection level below the figure stays on the first screen. Beside it there is room for its texts. */
function figureHeightFor(width: number): number {
  // At 440 the formula gives 268, at 500 it gives 340, and from about 617 on the cap of 480 holds.
  // A width of 0, before anything is measured, falls into the first branch and gives 292.
  return width < WIDE_FROM ? 292 : Math.min(1.2 * width - 260, 480);
}

/** The armor at a glance: its state in words, what it has done today, and the figure that plays each read. */
export function ArmorHeroCard({ armor }: { armor: ArmorController }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  useArmor(armor);
  const { settings, activeIdentity: identity, kernelConnected, stats } = armor;
  const { level } = settings;
  // No third argument here: the card speaks for the armor as a whole, while the status panel also
  // passes whether its site is allowed.
  const stance = armorStanceFor(identity, level);
  // Standing by means that protection is set but has no kernel to work through. The stances "real"
  // and "off" are left out, as a connected kernel would have nothing to put into effect for them.
  const isStandby = !kernelConnected && stance !== "real" && stance !== "off";
  const resolver = armor.resolver();
  const modes = resolver.modesFor(identity, level);
  const count = resolver.handledCountFor(identity, level);
  const { title, subtitle } = armorStateTexts(texts, identity, level, isStandby, count);
  const labels = armorLabelsOf(texts, kernelConnected);
  const { items } = stats;
  // One chip for each item in fpItems, with its name, the wording of its mode and the reads of
  // today.
  const chips = Object.fromEntries(
    fpItems.map((item): [FpItem, ArmorChipText] => {
      // Gives "Today 3x" in English for three reads. The entry is read without a check, so the
      // stats must hold one for each item, even with no reads.
      const detail = `${todayText(texts)} ${timesText(texts, items[item].reads)}`;
      return [item, { label: labels.items[item], modeLabel: labels.modes[modes[item]], detail }];
    }),
  );

  // The initialiser runs once, so the link stays the same for the card's life. A new one on each
  // render would make the effect below subscribe again and again.
  const [link] = useState(() => new ArmorFigureLink());
  // The arrow returns what listen gives back, and React calls that as the cleanup when the armor
  // changes or the card goes away. So listen has to return a function, and dropping the return
  // value would leave old listeners playing hits.
  useEffect(() => armor.hits.listen(({ item, mode }) => link.playHit(item, mode)), [armor, link]);

  const frame = useRef<HTMLDivElement>(null);
  // Until a width is reported the card uses the narrow layout, because 0 is below WIDE_FROM.
  const [width, setWidth] = useState(0);
  useWidth(frame, setWidth);
  const isWide = width >= WIDE_FROM;
  // Made once and placed in one of two spots: next to the title when wide, below the figure when
  // narrow. English alone needs a singular, for exactly 1.
  const processed = (
    <p className={styles.count}>
      <strong>{stats.processed.toLocaleString(context.read(appLocale))}</strong>
      <span>
        {texts.pick(
          "次读取，今天替你处理过",
          "次讀取，今天替你處理過",
          stats.processed === 1 ? "read handled for you today" : "reads handled for you today",
        )}
      </span>
    </p>
  );
  // On standby only the light and the title turn to "off". The figure still gets the true stance
  // and shows the chosen modes, but with motionLevel 0 since no kernel is connected.
  const light = isStandby ? "off" : stance;
  return (
    <ArmorGlassPanel>
      <div ref={frame} className={isWide ? styles.wide : undefined}>
        <div className={styles.top}>
          <span className={styles.light} data-state={light} />
          <div>
            <h2 data-state={light}>{title}</h2>
            <p className={styles.subtitle}>{subtitle}</p>
          </div>
          {isWide && processed}
        </div>
        <div className={styles.stage}>
          <ArmorFigureStage>
            <ArmorFigure
              framing="full"
              modes={modes}
              stance={stance}
              chips={chips}
              link={link}
              motionLevel={kernelConnected ? undefined : 0}
              playIntro
              semanticLabel={texts.pick("指纹铠甲人形图", "指紋鎧甲人形圖", "Fingerprint armor figure")}
              maxHeight={figureHeightFor(width)}
            />
          </ArmorFigureStage>
          {!isWide && processed}
        </div>
        <p className={styles.footnote}>
          {texts.pick(
            "网站读取指纹时，能看到它撞上哪一块甲片",
            "網站讀取指紋時，能看到它撞上哪一塊甲片",
            "When a site reads a fingerprint, you will see which plate it hits",
          )}
        </p>
        <ul className={styles.legend}>
          <ArmorLegendEntry
            mode="noise"
            title={labels.modes.noise}
            text={texts.pick(
              "每个网站拿到的值都带细微扰动，跨网站对不上",
              "每個網站拿到的值都帶細微擾動，跨網站對不上",
              "Each site gets a slightly perturbed value, so sites can't be matched up",
            )}
          />
          <ArmorLegendEntry
            mode="unify"
            title={labels.modes.unify}
            text={texts.pick(
              "换成大多数人都一样的常见值",
              "換成大多數人都一樣的常見值",
              "Replaced with a common value most people share",
            )}
          />
          <ArmorLegendEntry
            mode="pass"
            title={texts.pick("放行 · 无甲片", "放行 · 無甲片", "Allow · no plate")}
            text={texts.pick(
              "这一处没有甲片，网站读到真实值",
              "這一處沒有甲片，網站讀到真實值",
              "No plate here; the site reads the real value",
            )}
          />
        </ul>
      </div>
    </ArmorGlassPanel>
  );
}

/**
 * The title is passed in rather than looked up by mode, because the entry for "pass" has its own
 * wording, which adds that there is no plate.
 */
function ArmorLegendEntry({ mode, title, text }: { mode: FpMode; title: string; text: string }) {
  return (
    <li>
      <FpModeDot mode={mode} size={8} />
      <div>
        <strong>{title}</strong>
        <p>{text}</p>
      </div>
    </li>
  );
}
