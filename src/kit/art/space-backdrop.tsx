import { type Color, cssColor, withOpacity } from "../../base/color.ts";
import { brandTinted, currentPalette } from "../../brand/brand-palette.ts";
import { randomSource } from "./random-source.ts";
import styles from "./space-backdrop.module.css";

/**
 * The sky behind pages: stars at night, pale clouds by day. `horizon` lets a planet rise from its bottom;
 * `quiet` is a calmer night, whatever the time of day.
 *
 * Written as gradients of a style sheet, it keeps no picture of the size of the screen for every page.
 */
export function NSpaceBackdropPainter(props: SkyLook) {
  return <div className={styles.sky} style={{ background: skyBackground(props) }} />;
}

interface SkyLook {
  readonly dark: boolean;
  readonly horizon: boolean;
  readonly quiet: boolean;
}

/** The layers as a style sheet wants them, the front one first. */
function skyBackground({ dark, horizon, quiet }: SkyLook): string {
  const { primary, secondary, accent, gradientBrand, onDark, backgroundDark } = currentPalette.value;
  const planet = dark
    ? [disc(nightPlanet), halo(10, 70, withOpacity(primary, 0.4)), halo(4, 30, withOpacity(gradientBrand[0]!, 0.45))]
    : [disc(dayPlanet), halo(10, 70, withOpacity(secondary, 0.2)), halo(4, 30, withOpacity(primary, 0.3))];
  const sky = dark
    ? [
        ...stars.map((star) => starlight(star, onDark)),
        glow([1, 0.3], [0.6, 0.4], quiet ? withOpacity(accent, 0.14) : withOpacity(secondary, 0.18)),
        glow([0.5, 0], [0.9, 0.45], quiet ? withOpacity(secondary, 0.42) : brandTinted(0xff0b2558)),
        cssColor(backgroundDark),
      ]
    : [
        glow([0.5, 1], [0.8, 0.4], withOpacity(accent, 0.14)),
        glow([1, 0.25], [0.7, 0.45], withOpacity(secondary, 0.2)),
        glow([0, 0], [0.7, 0.4], withOpacity(gradientBrand[0]!, 0.3)),
        `linear-gradient(${tinted(0xffedf3ff)}, ${tinted(0xfff2eeff)} 60%, ${tinted(0xfff8f3ff)})`,
      ];
  return [...(horizon ? planet : []), ...sky].join(", ");
}

function tinted(color: Color): string {
  return cssColor(brandTinted(color));
}

/** An ellipse of light, gone at 70% of its radii. Places and radii are shares of the box. */
function glow([x, y]: readonly [number, number], [rx, ry]: readonly [number, number], color: Color): string {
  const size = `${rx * 100}% ${ry * 100}%`;
  return `radial-gradient(${size} at ${x * 100}% ${y * 100}%, ${cssColor(color)}, ${cssColor(withOpacity(color, 0))} 70%)`;
}

const PLANET_RADIUS = 600;
const planetPlace = `circle ${PLANET_RADIUS}px at 50% calc(84% + ${PLANET_RADIUS}px)`;
const nightPlanet: readonly Color[] = [0xff000814, 0xff000814, 0xff071a44, 0xff1b3f8f, 0xffa9d6ff];
const dayPlanet: readonly Color[] = [0xffffffff, 0xffffffff, 0xfff1eeff, 0xffc9d6ff, 0xff8fb4ff];

function disc(colors: readonly Color[]): string {
  const [, middle, inner, outer, edge] = colors.map(tinted);
  return `radial-gradient(${planetPlace}, ${middle} 90%, ${inner} 97%, ${outer} 99.3%, ${edge} 100%, transparent calc(100% + 1px))`;
}

/** A circle around the planet, drawn `width` wide and then blurred. */
function halo(width: number, sigma: number, color: Color): string {
  const peak = width / (sigma * Math.sqrt(2 * Math.PI));
  const stops = [-2.5, -2, -1.5, -1, -0.5, 0, 0.5, 1, 1.5, 2, 2.5].map((place) => {
    const strength = Math.abs(place) === 2.5 ? 0 : peak * Math.exp(-(place ** 2) / 2);
    return `rgb(from ${cssColor(color)} r g b / calc(alpha * ${strength.toFixed(4)})) ${PLANET_RADIUS + place * sigma}px`;
  });
  return `radial-gradient(${planetPlace}, ${stops.join(", ")})`;
}

interface Star {
  readonly opacity: number;
  readonly x: number;
  readonly y: number;
  readonly radius: number;
}

/** The same sky every night. */
const stars: readonly Star[] = (() => {
  const random = randomSource(7);
  return Array.from({ length: 36 }, () => ({
    opacity: 0.25 + 0.45 * random(),
    x: random(),
    y: random() * 0.8,
    radius: 0.5 + 0.9 * random(),
  }));
})();

function starlight({ opacity, x, y, radius }: Star, color: Color): string {
  const light = `${cssColor(withOpacity(color, opacity))} ${radius}px, transparent ${radius + 0.6}px`;
  return `radial-gradient(${light}) ${x * 100}% ${y * 100}% / 5px 5px no-repeat`;
}
