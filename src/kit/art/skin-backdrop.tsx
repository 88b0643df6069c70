import { useLayoutEffect, useRef } from "react";
import { alphaOf, cssColor, withOpacity } from "../../base/color.ts";
import type { NSkinRadialGradient } from "../../theme/skins/css-values.ts";
import type { NSkinTokens } from "../../theme/skins/skin-tokens.ts";
import type { NSkinBackground, NSkinPicture } from "../../theme/skins/svg-background.ts";
import { GradientFill } from "../../theme/theme-provider.tsx";
import { useBox } from "../use-box.tsx";
import { NBackdropGridLayer } from "./backdrop-grid.tsx";
import styles from "./skin-backdrop.module.css";

/** A skin's own backdrop: its wall, soft lights on it, a shade, a fine grid and grain. It fills its parent. */
export function NSkinBackdrop({ skin }: { skin: NSkinTokens }) {
  const { wall, blobs, blobOpacity, shade, backdropGrid, grain } = skin;
  const colors = blobs.map((blob) => withOpacity(blob, (alphaOf(blob) / 255) * blobOpacity));
  return (
    <div className={styles.layer}>
      {wall.picture ? <SvgBackground picture={wall.picture} /> : <CssBackground layer={wall} />}
      {colors.some((color) => alphaOf(color) > 0) && <Lights colors={colors.map(cssColor).join(" ")} />}
      {shade && <CssBackground layer={shade} />}
      {backdropGrid.isVisible && <NBackdropGridLayer grid={backdropGrid} />}
      {grain > 0 && <div className={`${styles.layer} ${styles.grain}`} style={{ opacity: grain * 0.5 }} />}
    </div>
  );
}

function CssBackground({ layer }: { layer: NSkinBackground }) {
  const { color, linears, radials } = layer;
  return (
    <div className={styles.layer} style={{ backgroundColor: color === null ? undefined : cssColor(color) }}>
      {linears.map((gradient) => (
        <GradientFill key={linears.indexOf(gradient)} gradient={gradient} className={styles.layer} />
      ))}
      <div
        className={styles.layer}
        style={{ backgroundImage: [...radials].reverse().map(radialGradient).join(", ") }}
      />
    </div>
  );
}

function radialGradient({ width, height, centre: [x, y], colors, stops }: NSkinRadialGradient): string {
  const parts = colors.map((color, i) => `${cssColor(color)} ${stops[i]! * 100}%`);
  return `radial-gradient(${width}px ${height}px at ${x * 100}% ${y * 100}%, ${parts.join(", ")})`;
}

/** Covers its box; what doesn't fit is cut off evenly on both sides. */
function SvgBackground({ picture }: { picture: NSkinPicture }) {
  const { width, height, gradient, paths } = picture;
  return (
    <svg className={styles.layer} viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="xMidYMid slice" aria-hidden>
      <foreignObject width={width} height={height}>
        {gradient ? <GradientFill gradient={gradient} className={styles.layer} /> : <div className={styles.black} />}
      </foreignObject>
      {paths.map((path) => (
        <path key={path.data} d={path.data} fill={cssColor(path.color)} />
      ))}
    </svg>
  );
}

/**
 * Centre and radii of the lights: the centre as a share of the page, the radii for a page of 1440 × 900. On other pages
 * they keep their shape.
 */
const lights = [
  [0.094, 0.083, 205, 155],
  [0.424, 0.222, 190, 140],
  [0.247, 0.5, 175, 130],
] as const;

/** Blurred once into a small picture: the blur itself would cost every frame. */
function Lights({ colors }: { colors: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const box = useBox(canvas);
  useLayoutEffect(() => {
    if (!box) return;
    const { width, height } = Object.assign(canvas.current!, { width: box.width / 4, height: box.height / 4 });
    const context = canvas.current!.getContext("2d")!;
    const scale = Math.max(width / 1440, height / 900);
    context.filter = `blur(${70 * scale}px)`;
    colors.split(" ").forEach((color, i) => {
      const [x, y, rx, ry] = lights[i]!;
      context.fillStyle = color;
      context.beginPath();
      context.ellipse(x * width, y * height, rx * scale, ry * scale, 0, 0, 2 * Math.PI);
      context.fill();
    });
  }, [colors, box]);
  return <canvas ref={canvas} className={`${styles.layer} ${styles.lights}`} />;
}
