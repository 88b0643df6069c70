import { type ReactNode, useRef } from "react";
import { cssColor } from "../../../base/color.ts";
import { currentPalette } from "../../../brand/brand-palette.ts";
import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import { useBoundedMotion } from "../../art/ambient-motion.tsx";
import { glyphs } from "../../glyphs.ts";
import type { PressAction } from "../../press.tsx";
import { useBox } from "../../use-box.tsx";
import { PictureButton } from "../controls/picture-button.tsx";
import { BlurredBackdrop } from "./blurred-backdrop.tsx";
import { NCoverImage } from "./cover-image.tsx";
import styles from "./preview-box.module.css";
import { NTitleCover } from "./title-cover.tsx";

/** The frame in which a title's trailer plays; until it does, a still picture of the title stands there. */
export function NPreviewBox(props: {
  title: string;
  /** Shown as it is. */
  banner?: PictureSource | null;
  /** Shown blurred, where there is no banner. */
  poster?: PictureSource | null;
  /** What plays. It is there from the beginning, and seen once `previewShown`. */
  preview?: ReactNode;
  previewShown: boolean;
  /** The part that has been played, 0 to 1. */
  progress?: number | null;
  badgeLabel: string;
  muted: boolean;
  onToggleMute: PressAction;
  /** What the sound button does while the sound is on, and while it is off. */
  muteLabel: string;
  unmuteLabel: string;
  onFullScreen: PressAction;
  fullScreenLabel: string;
  closeLabel: string;
  onClose: PressAction;
}) {
  const { title, banner, poster, preview, badgeLabel, muted, progress } = props;
  const isPlaying = Boolean(preview) && props.previewShown;
  const cover = <NTitleCover title={title} showText={false} />;
  return (
    <div className={styles.box} style={{ color: cssColor(currentPalette.value.onDark) }}>
      <div className={styles.layer}>
        {banner ? <NCoverImage source={banner} fallback={cover} /> : cover}
        {!banner && poster && <DriftingPoster poster={poster} />}
      </div>
      {preview && <div className={`${styles.layer} ${styles.preview} ${isPlaying ? styles.shown : ""}`}>{preview}</div>}
      <div className={`${styles.layer} ${styles.shade}`} />
      {isPlaying && <span className={styles.badge}>{badgeLabel}</span>}
      <div className={styles.top}>
        <PictureButton icon={glyphs.x} label={props.closeLabel} onPressed={props.onClose} />
      </div>
      {isPlaying && (
        <div className={styles.bottom}>
          <PictureButton
            icon={muted ? glyphs.volumeX : glyphs.volume2}
            label={muted ? props.unmuteLabel : props.muteLabel}
            onPressed={props.onToggleMute}
          />
          <PictureButton icon={glyphs.maximize} label={props.fullScreenLabel} onPressed={props.onFullScreen} />
        </div>
      )}
      {isPlaying && typeof progress === "number" && (
        <span className={styles.progress} style={{ width: `${Math.min(Math.max(progress, 0), 1) * 100}%` }} />
      )}
    </div>
  );
}

/** Comes nearer and goes away again, twice. */
function DriftingPoster({ poster }: { poster: PictureSource }) {
  const element = useRef<HTMLDivElement>(null);
  const box = useBox(element);
  useBoundedMotion(element, {
    keyframes: { transform: ["scale(1.05)", "scale(1.18)"] },
    periodMs: 24_000,
    budgetMs: 96_000,
    reverse: true,
    easing: "cubic-bezier(0.42, 0, 0.58, 1)",
  });
  return (
    <div ref={element} className={`${styles.layer} ${styles.poster}`}>
      {box && <BlurredBackdrop source={poster} box={box} />}
    </div>
  );
}
