/** Hue in degrees, saturation and brightness from 0 to 100. */
export interface Hsv {
  readonly hue: number;
  readonly saturation: number;
  readonly value: number;
}

/** Reads "#rrggbb"; null for anything else. */
export function parseColor(text: string): Hsv | null {
  if (!/^#[0-9a-f]{6}$/i.test(text)) return null;
  const [red, green, blue] = [1, 3, 5].map((at) => parseInt(text.slice(at, at + 2), 16) / 255) as [
    number,
    number,
    number,
  ];
  const most = Math.max(red, green, blue);
  const range = most - Math.min(red, green, blue);
  // The place on the color wheel in sixths, counted from the strongest part: red is at 0, green at
  // 2, blue at 4. Grey has no hue and gets 0.
  const sixth =
    range === 0
      ? 0
      : most === red
        ? (green - blue) / range
        : most === green
          ? (blue - red) / range + 2
          : (red - green) / range + 4;
  // Adding 6 brings negative places round: "#ff00ff" gives -1, then 5, and so 300 degrees.
  return { hue: ((sixth + 6) % 6) * 60, saturation: most === 0 ? 0 : (range / most) * 100, value: most * 100 };
}

export function formatColor({ hue, saturation, value }: Hsv): string {
  // One curve serves all three parts, only shifted. For hue 120 at full strength the places are 1,
  // 5 and 3, which gives "#00ff00".
  const part = (shift: number) => {
    const place = (shift + hue / 60) % 6;
    const share = 1 - (saturation / 100) * Math.max(0, Math.min(place, 4 - place, 1));
    return Math.round((value / 100) * share * 255)
      .toString(16)
      .padStart(2, "0");
  };
  return `#${part(5)}${part(3)}${part(1)}`;
}
