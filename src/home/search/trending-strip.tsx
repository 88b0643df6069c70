import { useLayoutEffect, useRef, useState } from "react";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { runAction } from "../../kit/press.tsx";
import styles from "./trending-strip.module.css";

/** What many people search, in one line: as many words as fit. */
export function TrendingStrip(props: {
  heading: string;
  /** The first one is searched most. */
  words: readonly string[];
  /** Places that are held while the words are on their way. */
  placeholderCount: number;
  /** How many of the first words stand out. */
  highlightCount: number;
  onTap: (index: number) => unknown;
}) {
  const { heading, words, placeholderCount, highlightCount, onTap } = props;
  const strip = useRef<HTMLDivElement>(null);
  const [fitting, setFitting] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other words take other room.
  useLayoutEffect(() => {
    const line = strip.current;
    if (!line) return;
    // What doesn't fit has gone to the next line, which nobody sees.
    const measure = () => {
      const chips = [...line.children] as HTMLElement[];
      const next = chips.findIndex((chip) => chip.offsetTop > chips[0]!.offsetTop);
      setFitting(next < 0 ? chips.length : next);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(line);
    return () => observer.disconnect();
  }, [words.join("\n"), placeholderCount]);
  if (words.length + placeholderCount === 0) return null;
  return (
    <div className={styles.strip}>
      <span className={styles.heading}>
        <NIcon glyph={glyphs.flame} size={14} />
        {heading}
      </span>
      <div ref={strip} className={styles.words}>
        {Array.from({ length: placeholderCount }, (_, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same.
          <span key={i} className={styles.placeholder} />
        ))}
        {words.map((word, i) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a server may send a word twice.
            key={`${word} ${i}`}
            type="button"
            className={`${styles.chip} ${i < highlightCount ? styles.highlighted : ""}`}
            inert={placeholderCount + i >= fitting}
            onClick={() => runAction(() => onTap(i))}
          >
            <Ink />
            <b>{i + 1}</b> <bdi>{word}</bdi>
          </button>
        ))}
      </div>
    </div>
  );
}
