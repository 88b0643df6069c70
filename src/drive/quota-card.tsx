/*
 * Draws the card that tells how much of the drive's space is used. The numbers decide the level,
 * and the level decides whether there is an alarm colour, which then reaches the ring, the styles,
 * the warning and the spoken label. Sizes and colours go to the style sheet as custom properties
 * on the outer element. The texts arrive ready made; only the percentage is made here.
 */
import { type CSSProperties, useRef, useState } from "react";
import { cssColor, withOpacity } from "../base/color.ts";
import { currentPalette } from "../brand/brand-palette.ts";
import { NHorizonGlowPainter, NUsageRingPainter } from "../kit/art/component-painters.tsx";
import { NMascotImage } from "../kit/art/mascot-image.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { useWidth } from "../kit/shells/use-width.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { DarkArea } from "./dark-area.tsx";
import { quotaLevelOf, quotaPercentLabel } from "./quota.ts";
import styles from "./quota-card.module.css";

interface QuotaCardProps {
  /** In bytes. */
  readonly used: number;
  /**
   * In bytes as well. At 0 or below nothing can be divided by it: the ring is then full if
   * anything is used, and empty otherwise.
   */
  readonly limit: number;
  readonly greeting: string;
  readonly heading: string;
  readonly usedWord: string;
  readonly usedText: string;
  readonly limitText: string;
  /** What fills the space, the most important part first. Those that find no room are left out. */
  readonly breakdown: readonly string[];
  /** Shown when little or nothing is left. */
  readonly warning: string;
}

/** How full the drive is, at the head of its first page. Dark in light mode, too. */
export function NQuotaCard(props: QuotaCardProps) {
  // The card is a component of its own so that its call of `useTheme` happens inside the dark
  // area, not around it.
  return (
    <DarkArea>
      <Card {...props} />
    </DarkArea>
  );
}

function Card(props: QuotaCardProps) {
  const { used, limit, greeting, heading, usedWord, usedText, limitText, breakdown, warning } = props;
  const { colors, tokens } = useTheme();
  const palette = currentPalette.value;
  const card = useRef<HTMLElement>(null);
  const [isWide, setIsWide] = useState(false);
  // The card's own width counts, not the window's, and exactly 600 is already wide. Until it has
  // been measured, the narrow form is drawn.
  useWidth(card, (width) => setIsWide(width >= 600));

  const { spaceXl, spaceS } = tokens;
  // With a spaceXl of 32 and a spaceS of 8, the ring would be 128 wide in the wide form and 106 in
  // the narrow one.
  const diameter = isWide ? 4 * spaceXl : 3 * spaceXl + spaceS + 2;
  const level = quotaLevelOf(used, limit);
  // Null means that there is no alarm. Colours are numbers, and black without opacity could be 0,
  // so the checks below compare with null.
  const alarm = level === "full" ? colors.error : level === "nearFull" ? tokens.warning : null;
  const percent = quotaPercentLabel(used, limit);
  // The glow takes the last but one colour of the gradient; one with fewer than two colours has
  // none there, and the primary colour steps in.
  const look = {
    "--night": cssColor(palette.backgroundDark),
    "--glow": cssColor(withOpacity(palette.gradientAction.at(-2) ?? palette.primary, 0.85)),
    "--alarm": alarm === null ? cssColor(palette.onDark) : cssColor(alarm),
    "--texts": cssColor(palette.onDark),
    "--ring": `${diameter}px`,
  } as CSSProperties;
  // Filtering removes the false of a missing warning and any empty text, so no double spaces or
  // stray words get into the label.
  const value = [percent, usedWord, usedText, limitText, alarm !== null && warning].filter(Boolean).join(" ");
  // The label says everything in one go, and the content below is hidden from screen readers so
  // that it isn't read twice. The breakdown isn't part of the label.
  return (
    <section
      ref={card}
      className={`${styles.card} ${isWide ? styles.wide : ""}`}
      style={look}
      aria-label={`${heading}: ${value}`}
    >
      <div className={styles.sky}>
        <NHorizonGlowPainter background={palette.backgroundDark} colors={palette.gradientBrand} />
      </div>
      {tokens.showMascot && (
        <div className={styles.mascot} aria-hidden="true">
          <NMascotImage mood="happy" size={diameter * (isWide ? 2.8 : 0.9)} />
        </div>
      )}
      <div className={styles.content} aria-hidden="true">
        <div className={styles.greeting}>{greeting}</div>
        <div className={styles.heading}>{heading}</div>
        <div className={styles.usage}>
          <NQuotaRing
            fraction={limit > 0 ? used / limit : used > 0 ? 1 : 0}
            alarm={alarm}
            percent={percent}
            usedWord={usedWord}
          />
          <div className={styles.texts}>
            <div className={styles.size}>
              <b>{usedText}</b> {limitText}
            </div>
            {breakdown.length > 0 && (
              <div className={styles.breakdown}>
                <div>
                  {breakdown.map((part) => (
                    <span key={part}>{part}</span>
                  ))}
                </div>
              </div>
            )}
            {alarm !== null && (
              <div className={styles.warning}>
                <NIcon glyph={glyphs.alertTriangle} size={16} />
                <span>{warning}</span>
              </div>
            )}
          </div>
        </div>
      </div>
    </section>
  );
}

/** How much of the space is used. Even the first small file makes a visible part. */
function NQuotaRing(props: { fraction: number; alarm: number | null; percent: string; usedWord: string }) {
  const { fraction, alarm, percent, usedWord } = props;
  const { onDark, gradientBrand } = currentPalette.value;
  // A fraction of 0.001 is drawn as 0.02 and one of 1.3 as a full ring, while 0 stays empty; the
  // percentage in the middle isn't bounded here. Giving the alarm colour twice makes a gradient of
  // a single colour.
  return (
    <div className={styles.ring}>
      <NUsageRingPainter
        className={styles.arc}
        fraction={fraction <= 0 ? 0 : Math.min(Math.max(fraction, 0.02), 1)}
        trackColor={withOpacity(onDark, 0.14)}
        colors={alarm === null ? gradientBrand.slice(0, 2) : [alarm, alarm]}
      />
      <b>{percent}</b>
      <span>{usedWord}</span>
    </div>
  );
}
