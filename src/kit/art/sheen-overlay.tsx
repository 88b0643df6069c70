import { useRef } from "react";
import { fullMotion } from "../../theme/motion.ts";
import type { NSkinTokens } from "../../theme/skins/skin-tokens.ts";
import { useBoundedMotion } from "./ambient-motion.tsx";
import styles from "./sheen-overlay.module.css";

/** A band of light that passes twice over its parent, a button, where the skin wants full motion. */
export function NSheenOverlay({ skin }: { skin: NSkinTokens }) {
  return fullMotion(skin) && <Sheen />;
}

function Sheen() {
  const element = useRef<HTMLSpanElement>(null);
  useBoundedMotion(element, {
    // The rest of the time passes between the two.
    keyframes: { transform: ["translateX(-120%)", "translateX(120%)", "translateX(120%)"], offset: [0, 0.6, 1] },
    periodMs: 3600,
    budgetMs: 7200,
    pseudoElement: "::after",
  });
  return <span ref={element} className={styles.sheen} aria-hidden="true" />;
}
