/** A colour as 0xAARRGGBB, so that equal colours are equal values. */
export type Color = number;

export interface Hsl {
  /** 0 to 360. */
  readonly hue: number;
  readonly saturation: number;
  readonly lightness: number;
  /** The alpha byte, carried along. */
  readonly alpha: number;
}

export const black: Color = 0xff000000;
export const white: Color = 0xffffffff;
export const transparent: Color = 0x00000000;

/** Reads "#RRGGBB" as an opaque colour; null for anything else. */
export function parseOpaqueColor(text: unknown): Color | null {
  if (typeof text !== "string" || !/^#[0-9A-Fa-f]{6}$/.test(text)) return null;
  return (0xff000000 | Number.parseInt(text.slice(1), 16)) >>> 0;
}

export function colorOf(red: number, green: number, blue: number, alpha = 255): Color {
  return ((byte(alpha) << 24) | (byte(red) << 16) | (byte(green) << 8) | byte(blue)) >>> 0;
}

export const alphaOf = (color: Color): number => color >>> 24;
export const redOf = (color: Color): number => (color >>> 16) & 0xff;
export const greenOf = (color: Color): number => (color >>> 8) & 0xff;
export const blueOf = (color: Color): number => color & 0xff;

/** The colour with another alpha byte. */
export function withAlphaByte(color: Color, alpha: number): Color {
  return ((byte(alpha) << 24) | (color & 0xffffff)) >>> 0;
}

/** The colour with an opacity from 0 to 1 instead of its own. */
export function withOpacity(color: Color, opacity: number): Color {
  return withAlphaByte(color, opacity * 255);
}

/** Moves each channel from `from` to `to` by `t`, alpha included. */
export function mixColors(from: Color, to: Color, t: number): Color {
  const mix = (a: number, b: number) => a + (b - a) * t;
  return colorOf(
    mix(redOf(from), redOf(to)),
    mix(greenOf(from), greenOf(to)),
    mix(blueOf(from), blueOf(to)),
    mix(alphaOf(from), alphaOf(to)),
  );
}

/** The colour as a style sheet writes it. */
export function cssColor(color: Color): string {
  const digits = (value: number, length: number) => value.toString(16).padStart(length, "0");
  const alpha = alphaOf(color);
  return `#${digits(color & 0xffffff, 6)}${alpha === 255 ? "" : digits(alpha, 2)}`;
}

export function toHsl(color: Color): Hsl {
  const red = redOf(color) / 255;
  const green = greenOf(color) / 255;
  const blue = blueOf(color) / 255;
  const max = Math.max(red, green, blue);
  const min = Math.min(red, green, blue);
  const delta = max - min;
  const lightness = (max + min) / 2;
  let hue = 0;
  if (delta > 0) {
    if (max === red) hue = 60 * (((green - blue) / delta) % 6);
    else if (max === green) hue = 60 * ((blue - red) / delta + 2);
    else hue = 60 * ((red - green) / delta + 4);
  }
  const saturation = delta === 0 ? 0 : Math.min(delta / (1 - Math.abs(2 * lightness - 1)), 1);
  return { hue: (hue + 360) % 360, saturation, lightness, alpha: alphaOf(color) };
}

export function fromHsl({ hue, saturation, lightness, alpha }: Hsl): Color {
  const chroma = (1 - Math.abs(2 * lightness - 1)) * saturation;
  const second = chroma * (1 - Math.abs(((hue / 60) % 2) - 1));
  const match = lightness - chroma / 2;
  const sector = Math.floor(hue / 60) % 6;
  const [red, green, blue] = [
    [chroma, second, 0],
    [second, chroma, 0],
    [0, chroma, second],
    [0, second, chroma],
    [second, 0, chroma],
    [chroma, 0, second],
  ][sector] as [number, number, number];
  return colorOf((red + match) * 255, (green + match) * 255, (blue + match) * 255, alpha);
}

export function withLightness(color: Color, lightness: number): Color {
  return fromHsl({ ...toHsl(color), lightness });
}

/** Relative luminance in sRGB, 0 for black to 1 for white; alpha doesn't count. */
export function luminanceOf(color: Color): number {
  const linear = (value: number) => {
    const part = value / 255;
    return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(redOf(color)) + 0.7152 * linear(greenOf(color)) + 0.0722 * linear(blueOf(color));
}

function byte(value: number): number {
  return Math.min(255, Math.max(0, Math.round(value)));
}
