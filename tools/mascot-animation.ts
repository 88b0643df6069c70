/**
 * Turns the mascot's drawing into a vector animation: its groups become layers that move.
 *
 * The layers hang on each other as the parts of a body do, so a hop moves everything and a nod the whole head.
 */

const FRAMES_PER_SECOND = 30;
const IDLE = 0;
const HAPPY = 120;
const FLICK = 180;
const END = 204;
const markers = [
  { cm: "idle", tm: IDLE, dr: HAPPY - IDLE },
  { cm: "happy", tm: HAPPY, dr: FLICK - HAPPY },
  { cm: "earFlick", tm: FLICK, dr: END - FLICK },
];
/** How much larger than the still pictures the animation's frame is: hops and ears need room. */
const ROOM = 1.12;

type Vector = readonly number[];
/**
 * The value has one number for a rotation or opacity and two for a scale or move. Steps are passed
 * on in the order written, so frames must ascend.
 */
type Step = readonly [frame: number, value: Vector];

interface Motion {
  /** The part on which it hangs. */
  readonly parent?: string;
  /** The point of the drawing around which the layer turns and grows. */
  readonly pivot: readonly [x: number, y: number];
  readonly rotation?: readonly Step[];
  readonly scale?: readonly Step[];
  readonly move?: readonly Step[];
  /** Frames in which the layer is to be seen; always without. */
  readonly shown?: readonly Step[];
}

/**
 * Hops start 30 frames apart and the body's last step comes 23 frames after a start, so the steps
 * of one hop end before those of the next begin.
 */
const HOPS = [HAPPY, HAPPY + 30];

/**
 * Keys must equal the ids of the drawing's groups, since a group without an entry here is left
 * out. A parent is named by the same key.
 */
const motions: Readonly<Record<string, Motion>> = {
  body: {
    pivot: [200, 408],
    scale: [
      [IDLE, [100, 100]],
      [30, [100.8, 98.6]],
      [60, [100, 100]],
      [90, [100.8, 98.6]],
      ...HOPS.flatMap((hop): Step[] => [
        [hop, [100, 100]],
        [hop + 5, [104, 94]],
        [hop + 11, [97, 104]],
        [hop + 19, [100, 100]],
        [hop + 23, [103, 95]],
      ]),
      [FLICK, [100, 100]],
    ],
    move: [
      [IDLE, [0, 0]],
      ...HOPS.flatMap((hop): Step[] => [
        [hop + 5, [0, 0]],
        [hop + 13, [0, -20]],
        [hop + 21, [0, 0]],
      ]),
    ],
  },
  tail: {
    parent: "body",
    pivot: [262, 388],
    rotation: [
      [IDLE, [0]],
      [30, [6]],
      [60, [0]],
      [90, [6]],
      [HAPPY, [0]],
      ...[0, 1, 2, 3, 4].flatMap((wag): Step[] => [
        [HAPPY + 6 + wag * 11, [9]],
        [HAPPY + 11 + wag * 11, [-5]],
      ]),
      [FLICK, [0]],
      [FLICK + 12, [4]],
      [END - 1, [0]],
    ],
  },
  head: {
    parent: "body",
    pivot: [200, 290],
    rotation: [
      [IDLE, [0]],
      [36, [0]],
      [46, [-4]],
      [72, [-4]],
      [84, [0]],
      [HAPPY, [0]],
      [HAPPY + 12, [-4]],
      [HAPPY + 30, [0]],
      [HAPPY + 42, [4]],
      [FLICK, [0]],
      [FLICK + 8, [3]],
      [END - 1, [0]],
    ],
  },
  "ear-left": {
    parent: "head",
    pivot: [112, 150],
    rotation: [
      [IDLE, [0]],
      [58, [0]],
      [62, [-8]],
      [66, [2]],
      [70, [0]],
      ...HOPS.flatMap((hop): Step[] => [
        [hop, [0]],
        [hop + 11, [5]],
        [hop + 21, [-9]],
      ]),
      [FLICK, [0]],
    ],
  },
  "ear-right": {
    parent: "head",
    pivot: [288, 150],
    rotation: [
      [IDLE, [0]],
      ...HOPS.flatMap((hop): Step[] => [
        [hop, [0]],
        [hop + 11, [-5]],
        [hop + 21, [9]],
      ]),
      [FLICK, [0]],
      [FLICK + 4, [18]],
      [FLICK + 8, [-6]],
      [FLICK + 13, [14]],
      [FLICK + 18, [-3]],
      [END - 1, [0]],
    ],
  },
  "face-default": {
    parent: "head",
    pivot: [200, 218],
    scale: [
      ...[32, 88, FLICK + 2].flatMap((blink): Step[] => [
        [blink, [100, 100]],
        [blink + 2, [100, 8]],
        [blink + 5, [100, 100]],
      ]),
    ],
    shown: [
      [IDLE, [100]],
      [HAPPY, [0]],
      [FLICK, [100]],
    ],
  },
  "face-happy": {
    parent: "head",
    pivot: [200, 218],
    shown: [
      [IDLE, [0]],
      [HAPPY, [100]],
      [FLICK, [0]],
    ],
  },
};

/**
 * Reads the drawing with regular expressions, not a parser, so its form matters: the viewBox
 * starts at 0 0 with whole numbers, and a missing one throws. A group ends at the first closing
 * tag, so groups must not be nested. Each group with a motion becomes one layer, or two if its
 * eyes are marked off, and parent names turn into numbers at the end.
 */
export function mascotAnimation(svg: string): unknown {
  const [width = 0, height = 0] = /viewBox="0 0 (\d+) (\d+)"/.exec(svg)!.slice(1).map(Number);
  // Half of the added room goes on each side: a width of 400 grows to 448, which leaves 24 left
  // and right.
  const margin = [(width * (ROOM - 1)) / 2, (height * (ROOM - 1)) / 2] as const;
  const gradients = readGradients(svg);
  const layers: { nm: string; parent?: string }[] = [];
  for (const [, id = "", content = ""] of svg.matchAll(/<g id="([\w-]+)"[^>]*>(.*?)<\/g>/gs)) {
    const motion = motions[id];
    if (!motion) continue;
    // Only the eyes blink; cheeks, nose and mouth stay.
    const [still = "", eyes, mouth] = content.split(/<!-- (?:eyes|mouth) -->/);
    // SVG paints later elements over earlier ones, while Lottie puts the first entry on top, so
    // both layers and shapes are reversed. Only a layer without a parent gets the margin; the
    // others inherit it through their parent and would otherwise be shifted twice.
    const add = (name: string, part: string, how: Motion) =>
      layers.unshift(layer(name, how, readShapes(part, gradients).reverse(), how.parent ? [0, 0] : margin));
    if (eyes === undefined) add(id, content, motion);
    else {
      // An empty scale falls back to a constant 100, so the blink is left to the eyes' own layer.
      // Both layers keep the same parent, rotation and visibility.
      add(id, `${still}${mouth}`, { ...motion, scale: [] });
      add(`${id} eyes`, eyes, motion);
    }
  }
  // Numbered only now, because each unshift moves the layers added before it. Numbers start at 1
  // and must match the `ind` given below.
  const numbers = new Map(layers.map(({ nm }, i) => [nm, i + 1]));
  return {
    v: "5.7.0",
    nm: "mascot",
    fr: FRAMES_PER_SECOND,
    ip: 0,
    op: END,
    w: width * ROOM,
    h: height * ROOM,
    assets: [],
    layers: layers.map((entry, i) => ({ ...entry, ind: i + 1, parent: entry.parent && numbers.get(entry.parent) })),
    markers,
  };
}

/**
 * The anchor is the pivot in the drawing's coordinates, and the position puts that pivot back in
 * place, plus margin and move. At rest a child's anchor and position are equal, so it stays where
 * it was drawn. With a margin of 24 the body's pivot of 200, 408 lands at 224, 432, and at the top
 * of a hop at 224, 412.
 */
function layer(name: string, motion: Motion, shapes: unknown[], [left, top]: readonly [number, number]) {
  const [x, y] = motion.pivot;
  return {
    ty: 4,
    nm: name,
    ...(motion.parent ? { parent: motion.parent } : {}),
    ip: 0,
    op: END,
    st: 0,
    sr: 1,
    bm: 0,
    ks: {
      a: fixed([x, y, 0]),
      p: animated(
        motion.move?.map(([frame, [dx = 0, dy = 0]]) => [frame, [x + left + dx, y + top + dy, 0]]),
        [x + left, y + top, 0],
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

/**
 * A lone number is unwrapped, so [100] becomes 100, while points, colours and stops stay arrays.
 */
function fixed(value: Vector) {
  return { a: 0, k: value.length === 1 ? value[0] : value };
}

/** Every step begins and ends softly. */
function animated(steps: readonly Step[] | undefined, rest: Vector) {
  if (!steps?.length) return fixed(rest);
  const ease = { i: { x: 0.55, y: 1 }, o: { x: 0.45, y: 0 } };
  return {
    a: 1,
    k: steps.map(([t, s], i) => {
      // The last step has no following one to ease towards, so it carries no curve.
      if (i === steps.length - 1) return { t, s };
      // The curve needs one entry for each number of the value: one for a rotation, three for a
      // scale.
      const all = (value: { x: number; y: number }) => ({ x: s.map(() => value.x), y: s.map(() => value.y) });
      return { t, s, i: all(ease.i), o: all(ease.o) };
    }),
  };
}

/**
 * With `h` set, a value stays until the next step and then jumps. The two faces thus swap at a
 * single frame, without a fade between them.
 */
function held(steps: readonly Step[]) {
  return { a: 1, k: steps.map(([t, s]) => ({ t, s, h: 1 })) };
}

interface Gradient {
  readonly start: Vector;
  readonly end: Vector;
  /**
   * Flat list of four numbers a stop: offset, red, green, blue. Two stops make eight numbers, and
   * `count` tells the player how many stops to expect.
   */
  readonly stops: Vector;
  readonly count: number;
}

function readGradients(svg: string): Map<string, Gradient> {
  const gradients = new Map<string, Gradient>();
  // Attributes must stand in just this order with whole numbers, and the stops must share one line
  // with their gradient, as the dot does not match a line break here.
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

/**
 * Turns six hex digits into shares of 1, rounded to three places: #ff8000 gives 1, 0.502, 0.
 */
function channels(color: string): number[] {
  return [1, 3, 5].map((at) => Math.round((Number.parseInt(color.slice(at, at + 2), 16) / 255) * 1000) / 1000);
}

/**
 * Makes one group of each self-closing path or ellipse, in drawing order; other elements are
 * passed over. Within a group the geometry comes first, then the paint that applies to it, and the
 * transform last.
 */
function readShapes(content: string, gradients: Map<string, Gradient>): unknown[] {
  return [...content.matchAll(/<(path|ellipse) ([^>]*?)\/>/g)].map(([, tag, written = ""]) => {
    const attributes = Object.fromEntries([...written.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, k, v]) => [k, v!]));
    const number = (name: string) => Number(attributes[name]);
    // Lottie wants an ellipse's full width and height, hence the doubled radii.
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
  // A stroke takes precedence: the fill of such an element is not read.
  if (stroke) {
    const width = fixed([Number(attributes["stroke-width"])]);
    return { ty: "st", c: fixed([...channels(stroke), 1]), o: opacity, w: width, lc: 2, lj: 2 };
  }
  // A plain colour does not match and looks up the empty id, which no gradient can have, so it
  // ends as a flat fill.
  const gradient = gradients.get(/^url\(#(\w+)\)$/.exec(fill)?.[1] ?? "");
  if (!gradient) return { ty: "fl", c: fixed([...channels(fill), 1]), o: opacity, r: 1 };
  const { start, end, stops, count } = gradient;
  return { ty: "gf", t: 1, s: fixed(start), e: fixed(end), g: { p: count, k: fixed(stops) }, o: opacity, r: 1 };
}

/** Path data of moves, cubic curves and closes, as vertices with their two tangents. */
function readPath(data: string): unknown[] {
  // The lookahead keeps each M with its part, so every subpath becomes a shape of its own.
  return data
    .split(/(?=M)/)
    .map((part) => part.trim())
    .filter((part) => part !== "")
    .map((part) => {
      // Command letters are dropped here, so the data must hold absolute coordinates and nothing
      // but M, C and Z; another command would shift the grouping below.
      const numbers = part.match(/-?[\d.]+/g)!.map(Number);
      const points = Array.from({ length: numbers.length / 2 }, (_, i) => numbers.slice(i * 2, i * 2 + 2));
      // After the starting point each curve brings two control points and an end point, so the
      // vertices are points 0, 3, 6 and so on.
      const vertices = points.filter((_, i) => i % 3 === 0);
      const tangent = (point: number[] | undefined, from: number[]) =>
        point ? [point[0]! - from[0]!, point[1]! - from[1]!] : [0, 0];
      // Tangents are relative to their vertex, and a missing neighbour gives 0, 0. For "M0 0C1 2 3
      // 4 5 6" the first vertex goes out by 1, 2 and the second, at 5, 6, comes in by -2, -2.
      const incoming = vertices.map((vertex, i) => tangent(points[i * 3 - 1], vertex));
      const outgoing = vertices.map((vertex, i) => tangent(points[i * 3 + 1], vertex));
      const closed = part.endsWith("Z");
      const [first, last] = [vertices[0]!, vertices.at(-1)!];
      // A closed shape that ends where it began has that point once.
      if (closed && first[0] === last[0] && first[1] === last[1]) {
        vertices.pop();
        outgoing.pop();
        // The dropped last vertex held the tangent of the closing curve, so it passes to the first
        // vertex, whose own was 0, 0.
        incoming[0] = incoming.pop()!;
      }
      return { ty: "sh", ks: { a: 0, k: { v: vertices, i: incoming, o: outgoing, c: closed } } };
    });
}
