import { useEffect, useRef } from "react";
import { reducedMotion } from "../theme/motion.ts";
import styles from "./ink.module.css";
import "./kit.css";
import { isOwn } from "./press.tsx";

/** How long a finger must stay before the ink shows: one that moves on at once is scrolling. */
const TOUCH_DELAY_MS = 60;
const SPREAD_MS = 320;
const FADE_MS = 240;
const RELEASES = ["pointerup", "pointercancel", "pointerleave"] as const;

/**
 * The answer of a surface to being touched: a child of the element that is pressed, behind its content.
 *
 * It tints the surface while the pointer is over it, and spreads from where it was pressed. It fills the
 * nearest positioned element and takes over its corners.
 */
export function Ink() {
  const element = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const ink = element.current!;
    const surface = ink.parentElement!;
    const press = (event: PointerEvent) => {
      if (event.button !== 0 || !isOwn(event) || surface.matches(":disabled, [aria-disabled=true]")) return;
      const wave = startWave(ink, event);
      const fade = () => {
        for (const name of RELEASES) surface.removeEventListener(name, fade);
        wave.animate({ opacity: [1, 0] }, { duration: FADE_MS, fill: "forwards" }).onfinish = () => wave.remove();
      };
      for (const name of RELEASES) surface.addEventListener(name, fade);
    };
    surface.addEventListener("pointerdown", press);
    return () => surface.removeEventListener("pointerdown", press);
  }, []);
  return <span ref={element} className={styles.ink} aria-hidden="true" />;
}

function startWave(ink: HTMLElement, event: PointerEvent): HTMLElement {
  const box = ink.getBoundingClientRect();
  const [x, y] = [event.clientX - box.left, event.clientY - box.top];
  // Its soft edge ends up outside of the farthest corner.
  const radius = 1.3 * Math.hypot(Math.max(x, box.width - x), Math.max(y, box.height - y));
  const wave = document.createElement("span");
  wave.className = styles.wave!;
  wave.style.cssText = `left: ${x - radius}px; top: ${y - radius}px; width: ${radius * 2}px; height: ${radius * 2}px`;
  ink.append(wave);
  const delay = event.pointerType === "touch" ? TOUCH_DELAY_MS : 0;
  const from = reducedMotion() ? "scale(1)" : "scale(0.2)";
  const easing = "cubic-bezier(0.2, 0, 0, 1)";
  wave.animate({ transform: [from, "scale(1)"] }, { duration: SPREAD_MS, delay, easing, fill: "backwards" });
  wave.animate({ opacity: [0, 1] }, { duration: 80, delay, fill: "backwards" });
  return wave;
}
