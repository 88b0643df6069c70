import { Fragment, type ReactNode, useEffect, useRef, useState } from "react";
import styles from "./appearing.module.css";

/**
 * Moves its content in and out when `shown` changes; what is there from the beginning simply stands there. It fills
 * its positioned parent. What was `covered` until now goes unseen. Shown again, the content begins anew, also when it was
 * still on its way out.
 */
export function Appearing(props: {
  shown: boolean;
  covered?: boolean;
  /** May set `--duration` and `--scale`. */
  className?: string | undefined;
  children: ReactNode;
}) {
  const { shown, covered = false, className = "", children } = props;
  const [was, setWas] = useState({ shown, covered });
  const [motion, setMotion] = useState<"entering" | "leaving" | null>(null);
  const [times, setTimes] = useState(0);
  const content = useRef<HTMLDivElement>(null);
  if (shown !== was.shown || covered !== was.covered) {
    setWas({ shown, covered });
    if (shown !== was.shown) setMotion(shown ? "entering" : was.covered ? null : "leaving");
    if (shown && !was.shown) setTimes(times + 1);
  }
  useEffect(() => {
    if (motion === null) return;
    let isLatest = true;
    // No event tells the end of a movement that turns round just when it is over.
    const ends = content.current!.getAnimations().map(({ finished }) => finished);
    void Promise.allSettled(ends).then(() => {
      if (isLatest) setMotion(null);
    });
    return () => {
      isLatest = false;
    };
  }, [motion]);
  if (!shown && motion !== "leaving") return null;
  return (
    <div ref={content} className={`${styles.content} ${motion ? styles[motion] : ""} ${className}`} inert={!shown}>
      <Fragment key={times}>{children}</Fragment>
    </div>
  );
}
