/*
 * Draws the mascot in two moods, calm and curious, on the edge of the search box. Both are
 * rendered together and no state here picks one, so that is left to the stylesheet's classes.
 */
import { NMascotAnimation } from "../../kit/art/mascot-animation.tsx";
import { mascotAnimates, NMascotStill } from "../../kit/art/mascot-image.tsx";
import { NMascotOnEdge } from "../../kit/art/mascot-on-edge.tsx";
import { useTheme } from "../../kit/use-theme.tsx";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useSelected } from "../../toolkit/use-value.ts";
import styles from "./search-lynx.module.css";

const SIZE = 104;

/** The brand's character holds the search box. While somebody types in it, it gets curious. */
export function SearchLynx() {
  const context = useUiContext();
  const { showMascot } = useTheme().tokens;
  // The result is unused: the subscription redraws this when reduced motion changes, so that
  // mascotAnimates is asked again. It stands above the early return because hooks must run in the
  // same order each time.
  useSelected(deviceFacts, ({ value }) => value.reducedMotion);
  if (!showMascot) return null;
  const still = <NMascotStill mood="normal" size={SIZE} />;
  return (
    <NMascotOnEdge size={SIZE} className={styles.lynx}>
      <div className={styles.calm}>
        {mascotAnimates(context) ? <NMascotAnimation mood="normal" size={SIZE} fallback={still} /> : still}
      </div>
      <div className={styles.curious}>
        <NMascotStill mood="curious" size={SIZE} />
      </div>
    </NMascotOnEdge>
  );
}
