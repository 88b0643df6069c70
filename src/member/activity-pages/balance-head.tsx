/*
 * Draws the top of a section: the points with the latest changes, or words in their place, and the
 * brand's character if the theme shows it. Balance and changes both come from the centre's
 * notifiers, so the head follows whatever the sections below do there. The same list of changes
 * feeds the status text beside the number and turns the character's face happy while it isn't
 * empty.
 */
import type { ActivitySection } from "../../addresses/activity-section.ts";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NMascotStill } from "../../kit/art/mascot-image.tsx";
import { NMascotOnEdge } from "../../kit/art/mascot-on-edge.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { useTheme } from "../../kit/use-theme.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { activitySectionTitle } from "../activity-sections.ts";
import { hasPoints, shortReward } from "../rewards.ts";
import { type ActivityParts, isSectionOn } from "./activity-parts.ts";
import styles from "./balance-head.module.css";

/**
 * Shared by the frame and both faces, so that they agree in size.
 */
const LYNX = 96;

/** How many points there are, and the way to what they are for. The brand's character holds the card below. */
export function BalanceHead({ center, open, section }: ActivityParts & { section: ActivitySection }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const { showMascot } = useTheme().tokens;
  // Undefined, null and 0 are three different things here. Undefined leaves the texts out, null
  // shows the invitation to collect points, and 0 is a balance like any other, "0 points". A plain
  // truth test would mix them up.
  const balance = useValue(center.balance);
  // Both faces stay mounted, and only the `unseen` class moves from one to the other when the list
  // fills or empties.
  const changes = useValue(center.changes);
  // The two sections point at each other: from "welfare" the button leads to "claims", from any
  // other section to "welfare". It is left out if the brand lacks what the target needs.
  const next = section === "welfare" ? "claims" : "welfare";
  return (
    <header className={styles.head}>
      {balance !== undefined && (
        <div className={styles.texts}>
          {!hasPoints() ? (
            <h1 className={styles.title}>{activitySectionTitle(texts, section)}</h1>
          ) : balance === null ? (
            <>
              <h1 className={styles.title}>{texts.pick("每天攒一点积分", "每天攢一點積分", "A few points a day")}</h1>
              <span className={styles.hint}>
                {texts.pick("换网盘空间, 换 VIP", "換網盤空間, 換 VIP", "for drive space or VIP")}
              </span>
            </>
          ) : (
            <>
              <h1 className={styles.balance}>
                <strong>{balance}</strong> {texts.pick("积分", "積分", balance === 1 ? "point" : "points")}
                <span className={styles.changes} role="status">
                  {changes.map(shortReward).join(" ")}
                </span>
              </h1>
              {isSectionOn(next) && (
                <button
                  type="button"
                  className={styles.way}
                  // The next section has such a button in the same place, which a double tap mustn't reach.
                  onClick={({ detail }) => detail < 2 && open(next)}
                >
                  {next === "claims" ? activitySectionTitle(texts, next) : texts.pick("去兑换", "去兌換", "Exchange")}
                  <NIcon glyph={glyphs.chevronRight} size={18} />
                </button>
              )}
            </>
          )}
        </div>
      )}
      {showMascot && (
        <NMascotOnEdge size={LYNX} className={styles.lynx}>
          <div className={changes.length > 0 ? styles.unseen : undefined}>
            <NMascotStill mood="normal" size={LYNX} />
          </div>
          <div className={changes.length > 0 ? undefined : styles.unseen}>
            <NMascotStill mood="happy" size={LYNX} />
          </div>
        </NMascotOnEdge>
      )}
    </header>
  );
}
