/** Strokes for the illustrated scenes: SVG texts for a picture 900 high and `W` wide. */

export const H = 900;

/** Offset, colour and perhaps opacity. */
export type Stops = readonly (readonly [number, string, number?])[];
export type Line = (x: number) => number;

/**
 * Counts on through the whole run, so no two gradients share an id, whichever scenes are drawn.
 * Drawing a scene twice therefore changes its ids but not its looks.
 */
let ids = 0;
export const id = (p: string) => `${p}${++ids}`;
/** The same numbers for the same seed: a picture that is drawn again looks the same. */
export const rnd = (first: number) => {
  let seed = first;
  return () => {
    // `| 0` and `Math.imul` keep the sums within 32 bits. The last step makes the number unsigned
    // and divides by 2 to the power of 32, so the result is at least 0 and stays below 1.
    seed = (seed + 0x6d2b79f5) | 0;
    let t = Math.imul(seed ^ (seed >>> 15), 1 | seed);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  };
};
export const f = (n: number) => n.toFixed(1);

/** A gradient: its definition, and how to fill with it. */
export function lin(stops: Stops, [x1, y1, x2, y2] = [0, 0, 0, 1]): [definition: string, fill: string] {
  // The direction is given in fractions of the shape that is filled, from top to bottom by
  // default. Callers must put the definition into the same picture as the fill, or the reference
  // finds nothing.
  const i = id("l");
  const s = stops.map(([o, c, a = 1]) => `<stop offset="${o}" stop-color="${c}" stop-opacity="${a}"/>`).join("");
  return [`<linearGradient id="${i}" x1="${x1}" y1="${y1}" x2="${x2}" y2="${y2}">${s}</linearGradient>`, `url(#${i})`];
}
export function sky(W: number, stops: Stops): string {
  const [d, u] = lin(stops);
  return `${d}<rect width="${W}" height="${H}" fill="${u}"/>`;
}
export function glow(x: number, y: number, r: number, color: string, a = 1, ry = r): string {
  const i = id("g");
  return `<radialGradient id="${i}"><stop offset="0" stop-color="${color}" stop-opacity="${a}"/><stop offset=".35" stop-color="${color}" stop-opacity="${a * 0.45}"/><stop offset="1" stop-color="${color}" stop-opacity="0"/></radialGradient><ellipse cx="${x}" cy="${y}" rx="${r}" ry="${ry}" fill="url(#${i})"/>`;
}
export function stars(W: number, n: number, seed: number, yMax: number, color = "#fff"): string {
  const r = rnd(seed);
  let s = "";
  // `n` counts for a width of 600 and grows with `W`, so the density stays: 46 becomes 123 at
  // 1600. The power of 1.3 draws the stars towards the top.
  for (let i = 0; i < (n * W) / 600; i++)
    s += `<circle cx="${f(r() * W)}" cy="${f(r() ** 1.3 * yMax)}" r="${f(0.8 + r() * 2)}" fill="${color}" opacity="${f(0.3 + r() * 0.7)}"/>`;
  return s;
}
/** A ridge from edge to edge; `sharp` gives peaks instead of waves. */
export function ridgeLine(y: number, amp: number, scale: number, seed: number, sharp = 0): Line {
  const r = rnd(seed);
  // Five waves, each weaker and shorter than the one before. Their phases are drawn here, once, so
  // the line gives the same height for the same `x` however often it is asked.
  const waves = Array.from({ length: 5 }, (_, k) => ({ a: amp / 1.7 ** k, l: scale / 1.9 ** k, p: r() * 7 }));
  return (x) =>
    y -
    waves.reduce((s, { a, l, p }) => {
      const t = x / l + p;
      const wave = Math.sin(t);
      // The arcsine of a sine is a zigzag between -1 and 1 once scaled; `sharp` mixes it with the
      // round wave, from 0 for waves to 1 for peaks.
      const tri = (2 / Math.PI) * Math.asin(wave);
      return s + a * (sharp ? tri * sharp + wave * (1 - sharp) : wave);
    }, 0);
}
export function ridge(W: number, line: Line, fill: string): string {
  const step = 8;
  let d = `M0 ${H}`;
  // Runs one step beyond `W`, so that the right edge is covered even when the width is no multiple
  // of 8.
  for (let x = 0; x <= W + step; x += step) d += `L${x} ${f(line(x))}`;
  return `<path d="${d}L${W + step} ${H}Z" fill="${fill}"/>`;
}
export type Hill = readonly [
  y: number,
  amp: number,
  scale: number,
  seed: number,
  top: string,
  bottom?: string,
  sharp?: number,
];

export function hills(W: number, list: readonly Hill[]): string {
  return list
    .map(([y, amp, scale, seed, c0, c1, sharp]) => {
      // Without a second colour both stops are equal and the hill is plain. Hills later in the
      // list cover earlier ones.
      const [d, u] = lin([
        [0, c0],
        [1, c1 ?? c0],
      ]);
      return d + ridge(W, ridgeLine(y, amp, scale, seed, sharp), u);
    })
    .join("");
}
export function cloud(x: number, y: number, s: number, fill: string, o = 1): string {
  const [d, u] = lin([
    [0, fill],
    [1, fill, 0.15],
  ]);
  const b = [
    [-150, 0, 60],
    [-85, -38, 74],
    [0, -66, 92],
    [92, -34, 78],
    [160, 2, 58],
  ];
  return `${d}<g transform="translate(${x} ${y}) scale(${s})" opacity="${o}"><path fill="${u}" d="${b
    .map(([cx = 0, cy = 0, r = 0]) => `M${cx - r} ${cy}a${r} ${r} 0 1 1 ${2 * r} 0a${r} ${r} 0 1 1 ${-2 * r} 0Z`)
    .join("")}M-205 0h420v50h-420Z"/></g>`;
}
export function cloudBank(W: number, y: number, s: number, seed: number, top: string, bottom: string): string {
  const r = rnd(seed);
  const [d, u] = lin([
    [0, top],
    [1, bottom],
  ]);
  let p = `M-50 ${H}V${y}`;
  let x = -50;
  // `x` adds up only the widths of the bumps, as the path itself is relative; it goes on until the
  // last one ends beyond the right edge.
  while (x < W + 80) {
    const w = s * (0.6 + r());
    p += `a${f(w / 2)} ${f(w / 2.3)} 0 0 1 ${f(w)} ${f((r() - 0.5) * s * 0.25)}`;
    x += w;
  }
  return `${d}<path d="${p}V${H}Z" fill="${u}"/>`;
}
function pine(x: number, y: number, h: number, fill: string): string {
  const w = h * 0.36;
  return `<path fill="${fill}" d="M${f(x)} ${f(y - h)}l${f(w * 0.5)} ${f(h * 0.42)}h${f(-w * 0.2)}l${f(w * 0.42)} ${f(h * 0.34)}h${f(-w * 0.2)}l${f(w * 0.36)} ${f(h * 0.28)}H${f(x - w * 0.9)}l${f(w * 0.36)} ${f(-h * 0.28)}h${f(-w * 0.2)}l${f(w * 0.42)} ${f(-h * 0.34)}h${f(-w * 0.2)}Z"/>`;
}
export function pines(W: number, line: Line, seed: number, h: number, gap: number, fill: string): string {
  const r = rnd(seed);
  let s = "";
  // Each foot is set 12 below the line, so a ridge painted afterwards along the same line hides
  // it.
  for (let x = 0; x < W; x += gap * (0.5 + r())) s += pine(x, line(x) + 12, h * (0.55 + r() * 0.7), fill);
  return s;
}
/** Light on water. */
export function glints(cx: number, y0: number, y1: number, color: string, seed: number, spread = 150, n = 26): string {
  const r = rnd(seed);
  let s = "";
  for (let i = 0; i < n; i++) {
    const t = i / n;
    // From far to near the strips lie further apart and get wider, thicker and fainter, as
    // reflections do towards the viewer.
    const y = y0 + (y1 - y0) * t ** 1.3;
    const w = (18 + r() * 90) * (0.5 + t);
    const x = cx + (r() - 0.5) * spread * (0.4 + t * 1.2);
    s += `<rect x="${f(x - w / 2)}" y="${f(y)}" width="${f(w)}" height="${f(2 + t * 5)}" rx="3" fill="${color}" opacity="${f(0.75 - t * 0.4)}"/>`;
  }
  return s;
}
export const ray = (x: number, y: number, x1: number, x2: number, y2: number, color: string, a: number) => {
  const [d, u] = lin([
    [0, color, a],
    [1, color, 0],
  ]);
  return `${d}<path d="M${x} ${y}L${x1} ${y2}H${x2}Z" fill="${u}"/>`;
};
