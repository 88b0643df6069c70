/*
 * Draws the head of a title's page and, above it, a bar with the way back that stays while the
 * head scrolls away. The head's frame is measured to size the blurred backdrop and to choose
 * between the compact and the wide layout. An observer on the same frame notices when the head has
 * passed under the bar and switches the bar's style. Texts, pictures, trailer and actions come in
 * through the props.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { BrandPack } from "../../brand/brand-pack.ts";
import { BlurredBackdrop } from "../../kit/content/titles/blurred-backdrop.tsx";
import { NCoverImage } from "../../kit/content/titles/cover-image.tsx";
import { NTitleCover } from "../../kit/content/titles/title-cover.tsx";
import { controlLabelsOf } from "../../kit/control-labels.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { scrollerOf } from "../../kit/scroller-of.tsx";
import { useBox } from "../../kit/use-box.tsx";
import { useTheme } from "../../kit/use-theme.tsx";
import { darkThemeFor } from "../../theme/app-theme.ts";
import { NAppearance } from "../../theme/appearance.ts";
import { ThemedArea } from "../../theme/theme-provider.tsx";
import type { PictureSource } from "../../toolkit/picture-cache.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import styles from "./title-hero.module.css";

/**
 * Compared with the width of the head itself, not with that of the window.
 */
const COMPACT = 480;
const BLUR = 28;
/**
 * Serves as the height of the bar and as the observer's margin. The two must agree, or the bar
 * would switch before or after the head's lower edge reaches it.
 */
const BAR_HEIGHT = 60;

/** The head of a title's page: its poster, what it is, and what can be done with it. Always dark. */
export function FeedVideoDetailBody(props: {
  title: string;
  poster: PictureSource | null;
  /** A wide picture, which fills the head, blurred. Without one the poster does. */
  backdrop: PictureSource | null;
  /** A few words each. */
  meta: readonly string[];
  /**
   * Null or an empty string draws nothing, and the same holds for `badge`.
   */
  score: string | null;
  badge: string | null;
  /**
   * Each text is also its React key, so none may occur twice in the list. The same goes for
   * `meta`.
   */
  tags: readonly string[];
  /** Plays behind the texts. */
  trailer: ReactNode;
  actions: ReactNode;
  onBack: () => void;
}) {
  const { title, poster, backdrop, meta, score, badge, tags, trailer, actions, onBack } = props;
  const around = useTheme();
  // Null where the surroundings are dark already; otherwise a dark theme is made for the skin in
  // use there.
  const theme =
    around.brightness === "dark" ? null : darkThemeFor(NAppearance.ofBrand(BrandPack.current), around.skinId);
  const frame = useRef<HTMLDivElement>(null);
  const box = useBox(frame);
  const picture = backdrop ?? poster;
  // Before the first measurement the width counts as 0, so the head starts out compact. At exactly
  // 480 it is wide.
  const isCompact = (box?.width ?? 0) < COMPACT;
  const back = controlLabelsOf(useUiContext()).back;
  const [isPassed, setPassed] = useState(false);
  useEffect(() => {
    // One call can bring several entries for the frame, oldest first, so the last one tells how
    // things stand. The negative margin cuts the bar's 60 px off the top of the scroller's view: a
    // head 400 px high that starts at the top counts as passed after about 340 px of scrolling.
    const observer = new IntersectionObserver((entries) => setPassed(!entries.at(-1)!.isIntersecting), {
      root: scrollerOf(frame.current!),
      rootMargin: `-${BAR_HEIGHT}px 0px 0px`,
    });
    // The header is rendered in all cases, so the ref is set by the time this effect runs after
    // mounting.
    observer.observe(frame.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <>
      {/* It stays when the head is scrolled away. */}
      <div className={`${styles.way} ${isPassed ? styles.passed : ""}`}>
        <div className={styles.bar} style={{ height: BAR_HEIGHT }} aria-hidden="true">
          {title}
        </div>
        <button type="button" className={styles.back} title={back} aria-label={back} onClick={onBack}>
          <Ink />
          <NIcon glyph={glyphs.arrowLeft} size={24} />
        </button>
      </div>
      <ThemedArea theme={theme}>
        <header ref={frame} className={`${styles.hero} ${isCompact ? styles.compact : ""}`}>
          <div className={styles.backdrop}>
            <NTitleCover title={title} showText={false} />
            {picture && box && <BlurredBackdrop source={picture} box={box} sigma={BLUR} />}
          </div>
          {trailer}
          <div className={styles.shade} />
          <div className={styles.content}>
            <div className={styles.poster}>
              {poster ? (
                <NCoverImage source={poster} fallback={<NTitleCover title={title} />} />
              ) : (
                <NTitleCover title={title} />
              )}
            </div>
            <div className={styles.texts}>
              <h1 className={styles.title}>{title}</h1>
              {(meta.length > 0 || score) && (
                <p className={styles.meta}>
                  {meta.map((part) => (
                    <span key={part}>{part}</span>
                  ))}
                  {score && <span className={styles.score}>{score}</span>}
                </p>
              )}
              {badge && <p className={styles.badge}>{badge}</p>}
              {tags.length > 0 && (
                <ul className={styles.tags}>
                  {tags.map((tag) => (
                    <li key={tag}>{tag}</li>
                  ))}
                </ul>
              )}
            </div>
            <div className={styles.actions}>{actions}</div>
          </div>
        </header>
      </ThemedArea>
    </>
  );
}
