/** Turns the mascot's drawing into a vector animation: its groups become layers that move. */

const FRAMES_PER_SECOND = 30;
const markers = [
  { cm: "idle", tm: 0, dr: 120 },
  { cm: "happy", tm: 120, dr: 60 },
  { cm: "earFlick", tm: 180, dr: 24 },
];
const END = 204;
const HAPPY = 120;
const FLICK = 180;

type Vector = readonly number[];
type Step = readonly [frame: number, value: Vector];

interface Motion {
  /** The point of the drawing around which the layer turns and grows. */
  readonly pivot: readonly [x: number, y: number];
  readonly rotation?: readonly Step[];
  readonly scale?: readonly Step[];
  readonly move?: readonly Step[];
  /** Frames in which the layer is to be seen; always without. */
  readonly shown?: readonly Step[];
}

const breathing: readonly Step[] = [
  [0, [100, 100]],
  [30, [101.2, 98.6]],
  [60, [100, 100]],
  [90, [101.2, 98.6]],
  [HAPPY, [100, 100]],
];
const hops: readonly Step[] = [
  [0, [0, 0]],
  [30, [0, 2.5]],
  [60, [0, 0]],
  [90, [0, 2.5]],
  [HAPPY, [0, 0]],
  [128, [0, 5]],
  [136, [0, -22]],
  [144, [0, 0]],
  [150, [0, 4]],
  [158, [0, -16]],
  [166, [0, 0]],
  [FLICK, [0, 0]],
];

const motions: Readonly<Record<string, Motion>> = {
  tail: {
    pivot: [268, 372],
    rotation: [
      [0, [0]],
      [30, [7]],
      [60, [0]],
      [90, [7]],
      [HAPPY, [0]],
      ...[0, 1, 2, 3, 4].flatMap((wag): Step[] => [
        [HAPPY + 6 + wag * 11, [14]],
        [HAPPY + 11 + wag * 11, [-4]],
      ]),
      [FLICK, [0]],
    ],
    move: hops.map(([frame, [x = 0, y = 0]]) => [frame, [x, Math.min(y, 0)]]),
  },
  body: {
    pivot: [200, 402],
    scale: breathing,
    move: hops.map(([frame, [x = 0, y = 0]]) => [frame, [x, Math.min(y, 0)]]),
  },
  "ear-left": {
    pivot: [118, 130],
    rotation: [
      [0, [0]],
      [74, [0]],
      [78, [-7]],
      [82, [0]],
      [HAPPY, [0]],
      [136, [-8]],
      [146, [0]],
      [158, [-6]],
      [168, [0]],
      [FLICK, [0]],
    ],
    move: hops,
  },
  "ear-right": {
    pivot: [282, 130],
    rotation: [
      [0, [0]],
      [HAPPY, [0]],
      [136, [8]],
      [146, [0]],
      [158, [6]],
      [168, [0]],
      [FLICK, [0]],
      [184, [20]],
      [188, [-6]],
      [193, [16]],
      [198, [-3]],
      [203, [0]],
    ],
    move: hops,
  },
  head: { pivot: [200, 280], move: hops },
  "face-default": {
    pivot: [200, 206],
    move: hops,
    scale: [
      ...[44, 98].flatMap((blink): Step[] => [
        [blink, [100, 100]],
        [blink + 2, [100, 12]],
        [blink + 5, [100, 100]],
      ]),
      [FLICK, [100, 100]],
    ],
    shown: [
      [0, [100]],
      [HAPPY, [0]],
      [FLICK, [100]],
    ],
  },
  "face-happy": {
    pivot: [200, 206],
    move: hops,
    shown: [
      [0, [0]],
      [HAPPY, [100]],
      [FLICK, [0]],
    ],
  },
};

export function mascotAnimation(svg: string): unknown {
  const [, top, width, height] = /viewBox="(-?\d+) (-?\d+) (\d+) (\d+)"/.exec(svg)!.slice(1).map(Number) as number[];
  const gradients = readGradients(svg);
  const layers: unknown[] = [];
  for (const [, id = "", content = ""] of svg.matchAll(/<g id="([\w-]+)">(.*?)<\/g>/gs)) {
    const motion = motions[id];
    if (!motion) continue;
    // Only the eyes blink; cheeks, nose and mouth stay.
    const [cheeks = "", eyes, mouth] = content.split(/<!-- (?:eyes|mouth) -->/);
    const parts = eyes === undefined ? [content] : [`${cheeks}${mouth}`, eyes];
    parts.forEach((part, i) => {
      const still = parts.length > 1 && i === 0;
      const shapes = readShapes(part, gradients).reverse();
      layers.unshift(layer(`${id} ${i}`, still ? { ...motion, scale: undefined } : motion, shapes, -top!));
    });
  }
  return {
    v: "5.7.0",
    nm: "mascot",
    fr: FRAMES_PER_SECOND,
    ip: 0,
    op: END,
    w: width,
    h: height,
    assets: [],
    layers: layers.map((entry, i) => ({ ...(entry as object), ind: i + 1 })),
    markers,
  };
}

function layer(name: string, motion: Motion, shapes: unknown[], top: number) {
  const [x, y] = motion.pivot;
  return {
    ty: 4,
    nm: name,
    ip: 0,
    op: END,
    st: 0,
    sr: 1,
    bm: 0,
    ks: {
      a: fixed([x, y, 0]),
      p: animated(
        motion.move?.map(([frame, [dx = 0, dy = 0]]) => [frame, [x + dx, y + top + dy, 0]]),
        [x, y + top, 0],
      ),
      r: animated(motion.rotation, [0]),
      s: animated(
        motion.scale?.map(([frame, [sx = 100, sy = 100]]) => [frame, [sx, sy, 100]]),
        [100, 100, 100],
      ),
      o: motion.shown ? held(motion.shown) : fixed([100]),
    },
    shapes,
  };
}

function fixed(value: Vector) {
  return { a: 0, k: value.length === 1 ? value[0] : value };
}

/** Every step begins and ends softly. */
function animated(steps: readonly Step[] | undefined, rest: Vector) {
  if (!steps) return fixed(rest);
  const ease = { i: { x: 0.55, y: 1 }, o: { x: 0.45, y: 0 } };
  return {
    a: 1,
    k: steps.map(([t, s], i) => {
      if (i === steps.length - 1) return { t, s };
      const all = (value: { x: number; y: number }) => ({ x: s.map(() => value.x), y: s.map(() => value.y) });
      return { t, s, i: all(ease.i), o: all(ease.o) };
    }),
  };
}

function held(steps: readonly Step[]) {
  return { a: 1, k: steps.map(([t, s]) => ({ t, s, h: 1 })) };
}

interface Gradient {
  readonly start: Vector;
  readonly end: Vector;
  readonly stops: Vector;
  readonly count: number;
}

function readGradients(svg: string): Map<string, Gradient> {
  const gradients = new Map<string, Gradient>();
  const element = /<linearGradient id="(\w+)"[^>]*x1="(\d+)" y1="(\d+)" x2="(\d+)" y2="(\d+)">(.*?)<\/linearGradient>/g;
  for (const [, id = "", x1, y1, x2, y2, content = ""] of svg.matchAll(element)) {
    const stops = [...content.matchAll(/offset="([\d.]+)" stop-color="(#\w{6})"/g)];
    gradients.set(id, {
      start: [Number(x1), Number(y1)],
      end: [Number(x2), Number(y2)],
      stops: stops.flatMap(([, offset, color]) => [Number(offset), ...channels(color!)]),
      count: stops.length,
    });
  }
  return gradients;
}

function channels(color: string): number[] {
  return [1, 3, 5].map((at) => Math.round((Number.parseInt(color.slice(at, at + 2), 16) / 255) * 1000) / 1000);
}

function readShapes(content: string, gradients: Map<string, Gradient>): unknown[] {
  return [...content.matchAll(/<(path|ellipse) ([^>]*?)\/>/g)].map(([, tag, written = ""]) => {
    const attributes = Object.fromEntries([...written.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, k, v]) => [k, v!]));
    const number = (name: string) => Number(attributes[name]);
    const shapes =
      tag === "ellipse"
        ? [{ ty: "el", p: fixed([number("cx"), number("cy")]), s: fixed([number("rx") * 2, number("ry") * 2]) }]
        : readPath(attributes.d!);
    const transform = {
      ty: "tr",
      a: fixed([0, 0]),
      p: fixed([0, 0]),
      r: fixed([0]),
      s: fixed([100, 100]),
      o: fixed([100]),
    };
    return { ty: "gr", it: [...shapes, paintOf(attributes, gradients), transform] };
  });
}

function paintOf(attributes: Record<string, string>, gradients: Map<string, Gradient>) {
  const opacity = fixed([Number(attributes.opacity ?? 1) * 100]);
  const { stroke, fill = "" } = attributes;
  if (stroke) {
    const width = fixed([Number(attributes["stroke-width"])]);
    return { ty: "st", c: fixed([...channels(stroke), 1]), o: opacity, w: width, lc: 2, lj: 2 };
  }
  const gradient = gradients.get(/^url\(#(\w+)\)$/.exec(fill)?.[1] ?? "");
  if (!gradient) return { ty: "fl", c: fixed([...channels(fill), 1]), o: opacity, r: 1 };
  const { start, end, stops, count } = gradient;
  return { ty: "gf", t: 1, s: fixed(start), e: fixed(end), g: { p: count, k: fixed(stops) }, o: opacity, r: 1 };
}

/** Path data of moves, cubic curves and closes, as vertices with their two tangents. */
function readPath(data: string): unknown[] {
  return data
    .split(/(?=M)/)
    .map((part) => part.trim())
    .filter((part) => part !== "")
    .map((part) => {
      const numbers = part.match(/-?[\d.]+/g)!.map(Number);
      const points = Array.from({ length: numbers.length / 2 }, (_, i) => numbers.slice(i * 2, i * 2 + 2));
      const vertices = points.filter((_, i) => i % 3 === 0);
      const tangent = (point: number[] | undefined, from: number[]) =>
        point ? [point[0]! - from[0]!, point[1]! - from[1]!] : [0, 0];
      const incoming = vertices.map((vertex, i) => tangent(points[i * 3 - 1], vertex));
      const outgoing = vertices.map((vertex, i) => tangent(points[i * 3 + 1], vertex));
      const closed = part.endsWith("Z");
      const [first, last] = [vertices[0]!, vertices.at(-1)!];
      // A closed shape that ends where it began has that point once.
      if (closed && first[0] === last[0] && first[1] === last[1]) {
        vertices.pop();
        outgoing.pop();
        incoming[0] = incoming.pop()!;
      }
      return { ty: "sh", ks: { a: 0, k: { v: vertices, i: incoming, o: outgoing, c: closed } } };
    });
}
