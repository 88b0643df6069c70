/*
 * Builds illustrated pictures as SVG text, each from a width and the place of its subject.
 * `drawScene` looks up one entry of the `scenes` table by name, lets it produce the elements, and
 * wraps them in a picture of that width and the common height. A scene mostly strings together
 * strokes from `brush.ts` and shapes of its own; later elements cover earlier ones, so the order
 * of the text is the order of depth. What is scattered comes from generators with fixed seeds,
 * which makes the layout repeatable, and the number of such things usually grows with the width.
 */
import {
  cloud,
  cloudBank,
  f,
  glints,
  glow,
  H,
  hills,
  lin,
  pines,
  ray,
  ridge,
  ridgeLine,
  rnd,
  sky,
  stars,
} from "./brush.ts";

/** Draws for a height of 900 and any width, with its subject at `cx`. */
type Scene = (W: number, cx: number) => string;

/**
 * Backdrops are measured by `W`, the subject and its companions by their distance from `cx`.
 * `tools/catalogue-art.node.ts` calls each scene with 600 and 300 and with 1600 and 1060, so a
 * scene has to work for both. Things placed some 500 or more to the left of `cx` only show in the
 * wide picture: `cx - 820` is 240 there, but -520 in the narrow one.
 */
export const scenes = {
  lighthouse(W, cx) {
    // The tower's axis stands 30 to the right of the subject's place; lamp, beam, rock and hut are
    // all measured from it and move together.
    const x = cx + 30;
    // Runs from right to left, since the beam leaves the lamp towards the left: nearly opaque at
    // the tower, gone at the far end. That end lies 1100 away, which is beyond the left edge in
    // both widths.
    const [bd, bu] = lin(
      [
        [0, "#ffe9a8", 0.95],
        [1, "#ffe9a8", 0],
      ],
      [1, 0, 0, 0],
    );
    const [sd, su] = lin([
      [0, "#17456b"],
      [1, "#061527"],
    ]);
    // The replacement relies on the way `ridge` ends its path. It moves the closing corner from
    // the lower right to `L0 900`, so the coast is a wedge, thick on the left and running out to
    // nothing on the right, and the water stays visible below it. The glints are left out from a
    // width of 1000 on. The glow at the lamp comes after the lantern, so it shines over the glass.
    return `${sky(W, [
      [0, "#071a38"],
      [0.45, "#14466e"],
      [0.72, "#3e8a9c"],
      [0.8, "#9fd0bd"],
    ])}${stars(W, 46, 3, 430)}
${glow(x, 320, 420, "#ffe2a0", 0.55)}
${bd}<path d="M${x - 10} 306L${x - 1100} 130V470Z" fill="${bu}" opacity=".75"/>
${sd}<rect y="655" width="${W}" height="245" fill="${su}"/>${W < 1000 ? glints(x - 120, 664, 880, "#ffe2a0", 9, 260) : ""}
${hills(W, [[668, 16, 240, 4, "#2b6a80", "#17456b"]]).replace(/L\d+(\.\d+)? 900Z/, "L0 900Z")}
<path d="M${x - 190} 900C${x - 170} 760 ${x - 130} 690 ${x - 70} 650C${x - 20} 618 ${x + 60} 612 ${x + 110} 640C${x + 220} 690 ${x + 330} 720 ${W + 900} 760V900Z" fill="#081c30"/>
<path d="M${x - 33} 640L${x - 21} 345H${x + 21}L${x + 33} 640Z" fill="#f4efe6"/><path d="M${x} 345H${x + 21}L${x + 33} 640H${x}Z" fill="#c8cfd8" opacity=".6"/>
<path d="M${x - 25} 440H${x + 25}L${x + 28} 510H${x - 28}ZM${x - 30} 575H${x + 30}L${x + 33} 640H${x - 33}Z" fill="#d9503f"/>
<rect x="${x - 32}" y="334" width="64" height="13" rx="4" fill="#0b2238"/><rect x="${x - 17}" y="290" width="34" height="46" fill="#fff3c9"/><path d="M${x - 24} 292Q${x} 246 ${x + 24} 292Z" fill="#d9503f"/>
${glow(x, 312, 120, "#fff6d8", 1)}
<path d="M${x + 60} 640V596L${x + 92} 574L${x + 124} 596V652Z" fill="#122c46"/><rect x="${x + 84}" y="606" width="17" height="20" rx="2" fill="#ffd98a"/>`;
  },
  balloon(W, cx) {
    // The envelope is three outlines of equal height inside each other, 112, 58 and 20 to either
    // side; their alternating colours make the stripes without any seams to match. A dark shape
    // over the right half gives the shading and has to come after them. Two banks of clouds are
    // written before the balloon and one after it, so that it floats between them.
    const x = cx;
    return `${sky(W, [
      [0, "#5a6fd0"],
      [0.35, "#c58fd6"],
      [0.6, "#ffb59a"],
      [0.8, "#ffe0b0"],
    ])}${glow(cx + 190, 560, 460, "#fff0c4", 0.95)}
<circle cx="${cx + 190}" cy="560" r="62" fill="#fff7dd"/>
${cloud(cx - 330, 260, 0.6, "#ffffff", 0.5)}${cloud(cx + 380, 200, 0.45, "#ffffff", 0.45)}${cloud(cx - 820, 380, 0.7, "#ffffff", 0.4)}
${cloudBank(W, 660, 190, 5, "#ffd3bd", "#e79bb4")}${cloudBank(W, 730, 230, 8, "#ffc2b4", "#a578c6")}
<g transform="translate(${x - 40} 340)"><path d="M-112 -20C-112 -104 -62 -150 0 -150S112 -104 112 -20C112 44 52 92 24 130H-24C-52 92 -112 44 -112 -20Z" fill="#e8505b"/>
<path d="M-58 -20C-58 -104 -30 -150 0 -150S58 -104 58 -20C58 44 28 92 14 130H-14C-28 92 -58 44 -58 -20Z" fill="#fff1df"/><path d="M-20 -20C-20 -104 -10 -150 0 -150S20 -104 20 -20C20 44 10 92 5 130H-5C-10 92 -20 44 -20 -20Z" fill="#e8505b"/>
<path d="M0 -150C62 -150 112 -104 112 -20C112 44 52 92 24 130H4C60 70 80 -60 0 -150Z" fill="#7a1f5c" opacity=".22"/>
<path d="M-20 132L-15 176M20 132L15 176" stroke="#5b3350" stroke-width="3"/><rect x="-21" y="174" width="42" height="32" rx="6" fill="#8a4f3d"/><rect x="-13" y="160" width="26" height="18" rx="2" fill="#fffdf6"/><path d="M-13 161L0 171L13 161" fill="none" stroke="#d9a38d" stroke-width="2.5"/></g>
${cloudBank(W, 812, 260, 13, "#fbb3b9", "#6f5fb0")}`;
  },
  train(W, cx) {
    // The moon's two spots are placed from `cx` like the moon itself, so all three circles have to
    // be moved together.
    let s = `${sky(W, [
      [0, "#191a4a"],
      [0.4, "#4b3c8f"],
      [0.66, "#b96aa6"],
      [0.82, "#ffb48f"],
    ])}${stars(W, 40, 21, 360)}
${glow(cx + 70, 330, 360, "#ffe7c9", 0.7)}<circle cx="${cx + 70}" cy="330" r="120" fill="#fff0da"/><circle cx="${cx + 34}" cy="300" r="17" fill="#f3d9c4" opacity=".7"/><circle cx="${cx + 108}" cy="368" r="26" fill="#f3d9c4" opacity=".6"/>
${hills(W, [
  [560, 70, 210, 2, "#7a5aa8", "#a06bab", 0.75],
  [640, 60, 170, 6, "#54408e", "#7a5099", 0.6],
])}`;
    // Height of the bridge's deck. Arches, rails, carriages and the lamp's glow are all measured
    // from it, so the train stays on its track when this number changes.
    const y = 640;
    // One path for the whole bridge: along the deck to the right, down 34, then back to the left
    // arch by arch.
    let arches = `M-20 ${y}H${W + 20}V${y + 34}`;
    // Each turn draws a pier 26 wide and an opening of 106, together 132; the arc's radius of 53
    // is half the opening. Sweep 0 from right to left bends the arc upwards, to 690, which leaves
    // 16 below the deck's lower edge at 674. The loop goes on to -140, so that the last pier lies
    // beyond the left edge.
    for (let x = W + 20; x > -140; x -= 132)
      arches += `H${x}V${H}H${x - 26}V${y + 110}A53 60 0 0 0 ${x - 132} ${y + 110}`;
    s += `<path d="${arches}V${y}Z" fill="#221c52"/><rect y="${y - 6}" width="${W}" height="10" fill="#34296b"/>`;
    // Carriages are lined up from the head of the train to the left, 172 apart and 164 long, which
    // leaves gaps of 8. Only the first, with `i` 0, gets the rounder corners. Nine are enough for
    // the wide picture, where the last one already lies outside; the narrow one shows three.
    for (let i = 0; i < 9; i++) {
      const x = cx + 150 - i * 172;
      s += `<rect x="${x - 160}" y="${y - 66}" width="164" height="56" rx="${i ? 7 : 18}" fill="#e9edf9"/><rect x="${x - 160}" y="${y - 28}" width="164" height="7" fill="#e4586a"/>`;
      // Five windows of 20, 30 apart, take up the carriage from 12 behind its left end to 12
      // before its right end.
      for (let k = 0; k < 5; k++)
        s += `<rect x="${x - 148 + k * 30}" y="${y - 56}" width="20" height="20" rx="4" fill="#ffd889"/>`;
    }
    // The glow comes after the carriages, so it lies over the front one; its vertical radius of 60
    // flattens it along the track. The dark hill closes the picture in front of the piers.
    return `${s}${glow(cx + 170, y - 34, 190, "#ffe9b0", 0.85, 60)}${hills(W, [[860, 26, 190, 14, "#17133d", "#0d0a28"]])}`;
  },
  whale(W, cx) {
    let s = sky(W, [
      [0, "#7fe3e6"],
      [0.22, "#2ba3c9"],
      [0.6, "#0d4f8f"],
      [1, "#051a3f"],
    ]);
    // Each beam starts close to the middle and ends far from it, as `o` counts 0.4 above and 1.9
    // below. For -260 it leaves from `cx - 104` above the picture and lands between `cx - 584` and
    // `cx - 424`; all are 160 wide at the bottom.
    for (const [o, a] of [
      [-260, 0.35],
      [-90, 0.5],
      [70, 0.42],
      [260, 0.3],
    ] as const)
      s += ray(cx + o * 0.4, -60, cx + o * 1.9 - 90, cx + o * 1.9 + 70, 760, "#dffcff", a);
    // The light belly, the fin and the furrows follow the dark body in one group, so the tilt of 9
    // degrees turns them together. The belly repeats the body's lower outline; whoever reshapes
    // one has to reshape the other.
    s += `<g transform="translate(${cx} 400) rotate(-9)"><path d="M-250 14C-210 -84 -60 -122 70 -92C150 -74 206 -30 258 -24C286 -60 322 -76 352 -70C340 -44 322 -24 300 -8C322 10 336 34 340 60C306 58 276 40 258 12C200 30 150 70 60 86C-70 108 -220 96 -250 14Z" fill="#0a2f63"/>
<path d="M-250 14C-200 40 -60 52 60 40C120 34 170 22 214 8C170 44 120 74 60 86C-70 108 -220 96 -250 14Z" fill="#bfe9f2"/><path d="M-60 52C-50 96 -70 140 -112 164C-120 130 -118 90 -104 56Z" fill="#08264f"/>
<path d="M-236 38C-180 58 -110 66 -60 66M-228 52C-180 72 -120 80 -70 80" stroke="#7fc0d6" stroke-width="4" fill="none"/><circle cx="-176" cy="6" r="7" fill="#e9fbff"/></g>`;
    const r = rnd(4);
    // 34 bubbles for a width of 600, 91 for 1600. Each one takes four numbers in turn for place,
    // size and opacity, so one more draw in the loop would shift all that follow.
    for (let i = 0; i < (34 * W) / 600; i++)
      s += `<circle cx="${f(r() * W)}" cy="${f(120 + r() * 700)}" r="${f(2 + r() * 6)}" fill="#d9fbff" opacity="${f(0.12 + r() * 0.35)}"/>`;
    // The diver and the lamp's glow come after the bubbles and are never covered by them; only the
    // sea floor lies in front.
    return `${s}<g transform="translate(${cx - 150} 660)"><path d="M0 0c16 -8 40 -8 56 2l26 -8l-6 14l14 8l-26 0c-18 10 -46 8 -64 -4Z" fill="#04142e"/><circle cx="-8" cy="4" r="10" fill="#04142e"/></g>${glow(cx - 176, 664, 90, "#fff3b8", 0.8)}${hills(W, [[840, 34, 130, 8, "#04142e"]])}`;
  },
  peaks(W, cx) {
    // The snow cap starts at the summit, `cx - 20` and 170, which the mountain, its lit flank and
    // the cap's shaded side below repeat as well. The summit can only be moved in all four
    // outlines at once.
    const snow = `M${cx - 20} 170L${cx + 90} 330L${cx + 60} 350L${cx + 130} 420L${cx + 70} 410L${cx + 30} 470L${cx - 10} 400L${cx - 60} 460L${cx - 80} 390L${cx - 140} 410Z`;
    // Depth goes from the distant range over the mountain to two slopes that lie in front of its
    // foot. The lit flank is painted on the left half of the mountain, the snow over both. The
    // tent comes last, with its glow behind it, then its shaded side and the bright entrance on
    // top.
    return `${sky(W, [
      [0, "#2b4c9b"],
      [0.4, "#8ea4e0"],
      [0.62, "#ffd0bd"],
      [0.75, "#ffe8d2"],
    ])}${stars(W, 20, 2, 200)}
${hills(W, [[560, 100, 190, 12, "#a9b3e2", "#d8cbe6", 0.9]])}
<path d="M${cx - 20} 170L${cx + 420} 720H${cx - 440}Z" fill="#4a5fa8"/><path d="M${cx - 20} 170L${cx - 440} 720H${cx - 60}L${cx - 30} 520L${cx - 70} 400Z" fill="#ff9f8a"/><path d="${snow}" fill="#fff"/><path d="M${cx - 20} 170L${cx - 140} 410L${cx - 80} 390L${cx - 60} 460L${cx - 30} 410Z" fill="#ffe1d3"/>
${hills(W, [
  [660, 60, 170, 31, "#dfe6fb", "#9fb2e3", 0.6],
  [750, 30, 240, 7, "#f7f9ff", "#b9c8ee", 0.2],
])}
${glow(cx + 70, 742, 170, "#ffb04d", 0.9)}<path d="M${cx + 10} 776L${cx + 70} 690L${cx + 130} 776Z" fill="#ff8a2b"/><path d="M${cx + 70} 690L${cx + 130} 776H${cx + 86}Z" fill="#d9601a"/><path d="M${cx + 58} 776L${cx + 70} 722L${cx + 84} 776Z" fill="#fff0c2"/>`;
  },
  radio(W, cx) {
    // Kept in a variable of its own because the near ridge is painted after the hills, in a single
    // colour and not as a gradient.
    const line = ridgeLine(690, 40, 300, 17);
    let s = `${sky(W, [
      [0, "#06202f"],
      [0.5, "#0f5560"],
      [0.78, "#4fae8c"],
      [0.9, "#d4e6a0"],
    ])}${stars(W, 60, 8, 520)}`;
    // Two arcs a ring, left and right of the mast's tip at 262. Their ends lie 0.8 `r` sideways
    // and 0.6 `r` up or down, which is exactly on the circle, as 0.36 and 0.64 add up to 1. The
    // opacity falls with the radius and is rounded to 0.8, 0.6, 0.4 and 0.2.
    for (const r of [70, 130, 190, 250])
      s += `<path d="M${cx - r * 0.8} ${262 - r * 0.6}A${r} ${r} 0 0 0 ${cx - r * 0.8} ${262 + r * 0.6}M${cx + r * 0.8} ${262 - r * 0.6}A${r} ${r} 0 0 1 ${cx + r * 0.8} ${262 + r * 0.6}" fill="none" stroke="#ffd27a" stroke-width="7" stroke-linecap="round" opacity="${f(1 - r / 300)}"/>`;
    // The mast comes after the ridge it stands on, with its braces as one zigzag stroke inside the
    // two legs. The red lamp sits at the height of 262 that the rings use as their centre.
    s += `${hills(W, [[650, 50, 210, 5, "#14565a", "#1d6a60"]])}${ridge(W, line, "#082a33")}
<path d="M${cx - 46} 690L${cx - 4} 262H${cx + 4}L${cx + 46} 690M${cx - 38} 610L${cx + 32} 540L${cx - 25} 470L${cx + 18} 400L${cx - 11} 330" fill="none" stroke="#0a2a33" stroke-width="8"/>${glow(cx, 262, 80, "#ff7a5c", 1)}<circle cx="${cx}" cy="262" r="9" fill="#ffe1d0"/>
<path d="M${cx + 70} 720V640L${cx + 132} 596L${cx + 194} 640V720Z" fill="#061e26"/><rect x="${cx + 94}" y="652" width="30" height="32" rx="3" fill="#ffd27a"/><rect x="${cx + 140}" y="652" width="30" height="32" rx="3" fill="#ffd27a"/>${glow(cx + 132, 668, 150, "#ffd27a", 0.5)}`;
    const r = rnd(6);
    // Sparks of light hover only over the dark ground, between 700 and 880; 26 for a width of 600
    // and 70 for 1600.
    for (let i = 0; i < (26 * W) / 600; i++)
      s += `<circle cx="${f(r() * W)}" cy="${f(700 + r() * 180)}" r="${f(2 + r() * 3)}" fill="#e9ff9a" opacity="${f(0.4 + r() * 0.6)}"/>`;
    return s;
  },
  boats(W, cx) {
    // The far shore is painted before the water, whose flat upper edge at 545 then cuts it off.
    let s = `${sky(W, [
      [0, "#1b1440"],
      [0.42, "#5b2a63"],
      [0.56, "#c65a5f"],
      [0.6, "#ffb377"],
    ])}${hills(W, [[520, 40, 170, 22, "#3c1f55", "#2a1747", 0.3]])}`;
    const [d, u] = lin([
      [0, "#b9585c"],
      [0.25, "#59295f"],
      [1, "#150f36"],
    ]);
    s += `${d}<rect y="545" width="${W}" height="355" fill="${u}"/>`;
    const r = rnd(12);
    // 13 lanterns for a width of 600 and 35 for 1600. `k`, between 0.4 and 1.2, scales glow, body
    // and lower rim alike, so small ones look far away. The glow is written before the body, which
    // keeps the body crisp.
    for (let i = 0; i < (13 * W) / 600; i++) {
      const y = 120 + r() * 330,
        x = r() * W,
        k = 0.4 + r() * 0.8;
      s += `${glow(x, y, 80 * k, "#ffb04d", 0.7)}<rect x="${f(x - 15 * k)}" y="${f(y - 20 * k)}" width="${f(30 * k)}" height="${f(38 * k)}" rx="${f(9 * k)}" fill="#ffcf7d"/><rect x="${f(x - 9 * k)}" y="${f(y + 14 * k)}" width="${f(18 * k)}" height="${f(6 * k)}" fill="#c8552f"/>`;
    }
    // The paper boat is drawn around its own middle and scaled by the group. Its glow and its
    // reflection stand outside that group, so they multiply by `k` themselves: at 1.15 the
    // reflection is 230 wide and lies 85.1 below the boat.
    const boat = (x: number, y: number, k: number) =>
      `${glow(x, y + 10, 150 * k, "#ffd08a", 0.75)}<g transform="translate(${x} ${y}) scale(${k})"><path d="M-120 0L-78 64H78L120 0L34 22L0 -64L-34 22Z" fill="#fff6e6"/><path d="M0 -64L34 22L0 44L-34 22Z" fill="#ffe0b5"/><path d="M120 0L78 64H0V44L34 22Z" fill="#e7b98d"/></g><rect x="${x - 100 * k}" y="${y + 74 * k}" width="${200 * k}" height="${7 * k}" rx="3" fill="#ffd9a0" opacity=".5"/>`;
    // The boats go from the farthest to the nearest, 0.42, 0.55 and 1.15, each standing lower in
    // the picture than the one before, so that a nearer one would cover a farther one.
    return `${s}${glints(cx, 560, 880, "#ffb98a", 5, 420, 34)}${boat(cx + 170, 610, 0.42)}${boat(cx - 190, 650, 0.55)}${boat(cx + 10, 735, 1.15)}`;
  },
  dunes(W, cx) {
    // The sunlit flank of the great dune; the next gradient is for its flank in shadow.
    const [d1, u1] = lin([
      [0, "#f08a4b"],
      [1, "#b8433a"],
    ]);
    const [d2, u2] = lin([
      [0, "#7c2a45"],
      [1, "#471a3b"],
    ]);
    // Both flanks meet at the crest, `cx + 40` and 590, and share the slope down to the right
    // edge, so the two paths have to be changed together. The light one is painted from edge to
    // edge, and the dark one covers part of it. Some control points hang on `W` and others on
    // `cx`, which stretches the slopes to the picture's edges while the crest stays with the
    // subject. The figure and its long shadow stand on that same crest.
    return `${sky(W, [
      [0, "#f7b267"],
      [0.45, "#f79d65"],
      [0.7, "#f4845f"],
    ])}${glow(cx, 400, 520, "#fff0c2", 0.9)}<circle cx="${cx}" cy="400" r="205" fill="#fff2cf"/>
${hills(W, [[600, 40, 260, 3, "#f2975c", "#e9744f"]])}
${d1}<path d="M0 740C${cx * 0.5} 700 ${cx - 60} 640 ${cx + 40} 590C${cx + 140} 640 ${W * 0.85} 700 ${W} 690V900H0Z" fill="${u1}"/>${d2}<path d="M${cx + 40} 590C${cx + 20} 680 ${cx + 160} 760 ${cx + 90} 900H${W}V690C${W * 0.85} 700 ${cx + 140} 640 ${cx + 40} 590Z" fill="${u2}"/>
<g fill="#3a1430"><path d="M${cx + 28} 594l6 -46q6 -10 13 0l7 46Z"/><circle cx="${cx + 40}" cy="536" r="9"/></g><path d="M${cx + 36} 594L${cx - 110} 690L${cx - 96} 690L${cx + 48} 594Z" fill="#7c2a45" opacity=".45"/>
<path d="M0 850C${W * 0.2} 790 ${W * 0.45} 830 ${W * 0.6} 900H0Z" fill="#8c2f43"/>`;
  },
  noodles(W, cx) {
    let s = sky(W, [
      [0, "#3b1420"],
      [0.6, "#8f2f2c"],
      [1, "#d8643a"],
    ]);
    // Nine lanterns, 190 apart, with the fifth exactly at `cx`. The narrow picture has room for
    // three of them, the wide one runs from 300 to beyond its right edge. Each is one dark ellipse
    // with a slimmer bright one inside, which makes it look round.
    for (let i = 0; i < 9; i++) {
      const x = cx - 760 + i * 190;
      s += `${glow(x, 190, 120, "#ffb35a", 0.75)}<rect x="${x - 1}" y="0" width="3" height="140" fill="#2a0d17"/><ellipse cx="${x}" cy="190" rx="52" ry="46" fill="#e8432f"/><ellipse cx="${x}" cy="190" rx="26" ry="46" fill="#ff6b45"/><rect x="${x - 20}" y="140" width="40" height="9" rx="3" fill="#ffcf7d"/><rect x="${x - 20}" y="231" width="40" height="9" rx="3" fill="#ffcf7d"/>`;
    }
    // `o` places a thread of steam and `h` only moves its lower end, so the three do not start at
    // the same height. The `S` in the path mirrors the last control point, which keeps the bend
    // smooth.
    for (const [o, h] of [
      [-80, 0],
      [0, -30],
      [80, 10],
    ] as const)
      s += `<path d="M${cx + o} ${500 + h}C${cx + o - 44} 450 ${cx + o + 44} 410 ${cx + o} 350S${cx + o + 30} 290 ${cx + o + 6} 262" fill="none" stroke="#fff" stroke-width="16" stroke-linecap="round" opacity=".22"/>`;
    // The order fills the bowl: the rim, the broth, the noodles, what lies on them, and at last
    // the front wall with its blue band, which covers everything that hangs below the rim. Every
    // second noodle lies 8 lower, so the strands do not form one straight row.
    return `${s}<rect y="780" width="${W}" height="120" fill="#2a0d17"/><path d="M${cx - 70} 470L${cx + 250} 330M${cx - 50} 492L${cx + 262} 356" stroke="#ffdf9e" stroke-width="11" stroke-linecap="round"/>
<ellipse cx="${cx}" cy="550" rx="220" ry="62" fill="#fff4e0"/><ellipse cx="${cx}" cy="552" rx="196" ry="48" fill="#d9822b"/>
${[-130, -95, -60, -25, 10, 45].map((o, i) => `<path d="M${cx + o} ${546 + (i % 2) * 8}q40 -26 84 0t84 2" fill="none" stroke="#ffe3a1" stroke-width="10" stroke-linecap="round"/>`).join("")}
<ellipse cx="${cx + 92}" cy="538" rx="46" ry="25" fill="#fffaf0"/><circle cx="${cx + 92}" cy="537" r="17" fill="#ff9d2e"/><path d="M${cx - 130} 536l34 -16l30 12l-32 17Z" fill="#4f9a4a"/><circle cx="${cx - 40}" cy="530" r="7" fill="#6fc063"/><circle cx="${cx - 12}" cy="568" r="6" fill="#6fc063"/>
<path d="M${cx - 220} 552C${cx - 210} 690 ${cx - 130} 768 ${cx - 70} 778H${cx + 70}C${cx + 130} 768 ${cx + 210} 690 ${cx + 220} 552C${cx + 180} 618 ${cx - 180} 618 ${cx - 220} 552Z" fill="#f4ead9"/><path d="M${cx - 206} 622C${cx - 120} 672 ${cx + 120} 672 ${cx + 206} 622L${cx + 196} 650C${cx + 110} 700 ${cx - 110} 700 ${cx - 196} 650Z" fill="#2c5aa8"/>`;
  },
  orbit(W, cx) {
    // Goes from corner to corner, which lights the planet from the upper left.
    const [d, u] = lin(
      [
        [0, "#ffd7a3"],
        [0.5, "#e98aa0"],
        [1, "#6a3f9d"],
      ],
      [0, 0, 1, 1],
    );
    // The ring is two half ellipses of the same size. The far half is written before the planet
    // and the near half after it, so the ring seems to go round. The flags 1 and 0 before the end
    // points choose the upper and the lower half; all of it sits in one group, turned by 18
    // degrees. Under the dome of radius 170 each plant is a pair of offset and height, with a
    // crown 0.36 of the height: the tallest, 112, reaches up to about 648 and stays below the
    // dome's top at 630.
    return `${sky(W, [
      [0, "#070b26"],
      [0.6, "#1b1f57"],
      [1, "#3a2b78"],
    ])}${stars(W, 90, 5, 860)}${glow(cx + 60, 300, 430, "#ff9fb3", 0.4)}
<g transform="translate(${cx + 60} 300) rotate(-18)"><path d="M-330 0A330 66 0 0 1 330 0" fill="none" stroke="#ffe0c2" stroke-width="20" opacity=".55"/>${d}<circle r="180" fill="${u}"/><path d="M-176 -40Q0 10 176 -40M-180 20Q0 74 178 22M-158 84Q0 130 158 84" stroke="#fff" stroke-width="13" opacity=".16" fill="none"/><path d="M-330 0A330 66 0 0 0 330 0" fill="none" stroke="#ffe9d2" stroke-width="20"/></g>
${hills(W, [[800, 20, 260, 3, "#2a2560", "#120f33"]])}${glow(cx - 40, 740, 300, "#7dffc8", 0.5)}
<path d="M${cx - 210} 800A170 170 0 0 1 ${cx + 130} 800Z" fill="#9ff5de" opacity=".3"/><path d="M${cx - 210} 800A170 170 0 0 1 ${cx + 130} 800M${cx - 40} 630V800M${cx - 130} 656Q${cx - 110} 730 ${cx - 116} 800M${cx + 50} 656Q${cx + 30} 730 ${cx + 36} 800" fill="none" stroke="#d8fff2" stroke-width="5" opacity=".8"/>
${[
  [-150, 44],
  [-96, 84],
  [-40, 112],
  [14, 76],
  [70, 50],
]
  .map(
    ([o = 0, h = 0]) =>
      `<path d="M${cx + o} 800V${800 - h}" stroke="#0d5a4c" stroke-width="6"/><ellipse cx="${cx + o}" cy="${800 - h}" rx="26" ry="${h * 0.36}" fill="#1fae7e"/>`,
  )
  .join("")}<rect x="${cx - 226}" y="796" width="372" height="20" rx="6" fill="#dfe4ff"/>`;
  },
  bamboo(W, cx) {
    let s = `${sky(W, [
      [0, "#e9f7c4"],
      [0.4, "#9fd08a"],
      [1, "#1d5b46"],
    ])}${glow(cx + 60, 260, 480, "#fffbe0", 1)}`;
    const r = rnd(9);
    // Three layers from far to near: the stalks get darker, thicker and fewer. For a width of 600
    // there are 12, 9 and 6 of them, for 1600 there are 32, 24 and 16.
    for (const [layer, color, w, n] of [
      [0, "#8fc47c", 16, 12],
      [1, "#4d9460", 24, 9],
      [2, "#1c5a43", 36, 6],
    ] as const) {
      for (let i = 0; i < (n * W) / 600; i++) {
        let x = r() * W;
        // Keeps the thick front stalks away from the figure. One closer than 170 is moved 340
        // further out on its own side, so `cx + 50` becomes `cx + 390`. `Math.sign` gives 0 for a
        // stalk exactly at `cx`, and `|| 1` then sends it to the right. In the narrow picture the
        // moved ones leave the frame.
        if (layer === 2 && Math.abs(x - cx) < 170) x += 340 * Math.sign(x - cx || 1);
        s += `<rect x="${f(x)}" width="${w}" height="900" fill="${color}"/>`;
        // The first joint lies at a random height, and the others follow at equal distances, which
        // grow with the stalk: 166 for the thinnest and 186 for the thickest.
        for (let y = 40 + r() * 130; y < 900; y += 150 + w)
          s += `<rect x="${f(x - 2)}" y="${f(y)}" width="${w + 4}" height="5" rx="2" fill="#0d3a2c" opacity=".4"/>`;
        // Three leaves a stalk in the upper part of the picture. `sgn` mirrors the whole curve, so
        // the same outline points to the left or to the right.
        for (let k = 0; k < 3; k++) {
          const y = r() * 420,
            sgn = r() > 0.5 ? 1 : -1;
          s += `<path d="M${f(x + w / 2)} ${f(y)}q${sgn * 60} -12 ${sgn * 104} 34q${sgn * -62} -4 ${sgn * -104} -34" fill="${color}"/>`;
        }
      }
      // The rays are added between the middle and the front layer: they lie over the distant
      // stalks, and the nearest ones stand dark before them.
      if (layer === 1)
        s +=
          ray(cx + 60, -80, cx - 330, cx - 130, 820, "#fffbe0", 0.6) +
          ray(cx + 60, -80, cx - 10, cx + 150, 820, "#fffbe0", 0.55);
    }
    // Figure and hat come last. The hat is drawn twice, first as part of the dark silhouette and
    // then in colour at the same place, so the coloured outline has to follow any change to the
    // first.
    return `${s}${hills(W, [[820, 18, 200, 3, "#0f3f31", "#082820"]])}<g fill="#0a2119" transform="translate(${cx} 0)"><path d="M-62 640Q0 570 62 640Z"/><circle cx="0" cy="648" r="17"/><path d="M-34 666Q0 648 34 666L54 828H-54Z"/><path d="M26 690L118 610L122 615L36 706Z"/></g><path d="M${cx - 62} 640Q${cx} 570 ${cx + 62} 640Z" fill="#d8b25a"/><path d="M${cx - 4} 690h10l4 70h-18Z" fill="#c8453a"/>`;
  },
  cat(W, cx) {
    // The big moon lies right behind the subject, which is nearly black and needs the bright disc
    // to be seen.
    let s = `${sky(W, [
      [0, "#131a4d"],
      [0.6, "#3d4fa8"],
      [1, "#8d7fd6"],
    ])}${stars(W, 50, 14, 500)}${glow(cx, 350, 460, "#ffeec0", 0.6)}<circle cx="${cx}" cy="350" r="215" fill="#ffefc4"/><circle cx="${cx + 80}" cy="270" r="30" fill="#f4dca4"/><circle cx="${cx - 110}" cy="320" r="19" fill="#f4dca4"/><circle cx="${cx + 122}" cy="410" r="16" fill="#f4dca4"/>`;
    const r = rnd(31);
    // The step is taken inside the loop, since it depends on the width just drawn. Starting at -60
    // with at least 110 of width covers the left edge.
    for (let x = -60; x < W; ) {
      const w = 110 + r() * 110,
        y = 640 + r() * 60;
      s += `<path d="M${f(x)} ${f(y)}L${f(x + w / 2)} ${f(y - 60)}L${f(x + w)} ${f(y)}V900H${f(x)}Z" fill="#2a3378"/>`;
      // About seven houses in ten have a lit window. The number is drawn in any case and the
      // window itself needs none, so a different threshold does not move the houses that follow.
      if (r() > 0.3)
        s += `<rect x="${f(x + w / 2 - 11)}" y="${f(y + 14)}" width="22" height="28" rx="3" fill="#ffd27a"/>`;
      // The next house starts after nine tenths of this one, so neighbours overlap and no sky
      // shows between their walls. A house 200 wide moves the next one by 180.
      x += w * 0.9;
    }
    // The roof comes before the cat. The pupils are written after the yellow eyes and sit 2
    // further to the right in both, which gives the look its direction.
    return `${s}<path d="M${cx - 360} 900L${cx - 250} 700H${cx + 250}L${cx + 360} 900Z" fill="#141a45"/><path d="M-10 900V830L${cx - 360} 830V900ZM${cx + 340} 830H${W + 10}V900H${cx + 340}Z" fill="#10153a"/><path d="M${cx - 262} 700H${cx + 262}V720H${cx - 262}Z" fill="#0c1030"/>
<g fill="#0c1030" transform="translate(${cx} 0)"><path d="M-62 702C-84 610 -54 536 -8 520C44 536 78 610 60 702Z"/><path d="M-58 440L-52 370L-14 400H16L54 370L60 440C62 500 36 528 0 528S-60 500 -58 440Z"/><path d="M54 690C150 700 176 640 150 580C140 556 162 540 176 560C214 640 170 730 54 708Z"/></g><g fill="#ffe08a"><ellipse cx="${cx - 23}" cy="446" rx="10" ry="13"/><ellipse cx="${cx + 25}" cy="446" rx="10" ry="13"/></g><g fill="#0c1030"><ellipse cx="${cx - 21}" cy="446" rx="3.5" ry="11"/><ellipse cx="${cx + 27}" cy="446" rx="3.5" ry="11"/></g>`;
  },
  kites(W, cx) {
    // `a` colours the whole kite and its tail, `b` only two quarters that lie opposite each other.
    // The kite is drawn around its crossing point, so `rot` turns it there, and positive angles
    // lean it clockwise.
    const kite = (x: number, y: number, k: number, a: string, b: string, rot: number) =>
      `<g transform="translate(${x} ${y}) scale(${k}) rotate(${rot})"><path d="M0 -80L58 0L0 100L-58 0Z" fill="${a}"/><path d="M0 -80L58 0H0Z M0 0V100L-58 0Z" fill="${b}"/><path d="M0 100q26 40 0 76t0 80t6 80" fill="none" stroke="${a}" stroke-width="6"/></g>`;
    // The largest kite has the same place as the string below, which is a path of its own in the
    // picture's coordinates: it does not follow when the kite is moved or turned. The last hill is
    // written after the figure and can cover its feet.
    return `${sky(W, [
      [0, "#3f9be8"],
      [0.5, "#9fd6f7"],
      [0.8, "#e6f7ee"],
    ])}${glow(cx - 180, 190, 380, "#fffbe2", 0.9)}${cloud(cx + 270, 420, 0.8, "#fff", 0.95)}${cloud(cx - 300, 500, 0.7, "#fff", 0.85)}${cloud(cx - 800, 330, 0.9, "#fff", 0.8)}
${hills(W, [
  [690, 50, 240, 3, "#9fd98a", "#6cc078"],
  [760, 44, 300, 8, "#5fb76b", "#2f8d5c"],
])}
${kite(cx + 40, 260, 1.15, "#ff5a5f", "#ffb347", 16)}${kite(cx - 190, 390, 0.6, "#5b6cff", "#9bd0ff", -14)}${kite(cx + 240, 190, 0.5, "#ffd23f", "#ff8a3d", 24)}
<path d="M${cx + 26} 386Q${cx + 10} 620 ${cx - 70} 742" fill="none" stroke="#fff" stroke-width="2.5" opacity=".9"/><g fill="#1d4a4a"><circle cx="${cx - 82}" cy="738" r="12"/><path d="M${cx - 96} 800q-2 -46 14 -50q18 4 14 50Z"/></g>${hills(W, [[850, 24, 260, 18, "#2a8055", "#17573f"]])}`;
  },
  aurora(W, cx) {
    let s = `${sky(W, [
      [0, "#050d2c"],
      [0.6, "#0d2f55"],
      [1, "#1b5f70"],
    ])}${stars(W, 80, 7, 620)}`;
    // Colour, height, strength and seed of each curtain of light. The strongest hangs lowest and
    // is painted first.
    const bands = [
      ["#58ffc0", 300, 0.8, 3],
      ["#4fd0ff", 230, 0.55, 9],
      ["#b28bff", 170, 0.5, 15],
    ] as const;
    for (const [c, y, a, seed] of bands) {
      const line = ridgeLine(y + 170, 34, 210, seed);
      // Invisible at both ends and strongest at three quarters of the way down, so a curtain has a
      // bright lower part and no hard edge.
      const [d, u] = lin([
        [0, c, 0],
        [0.75, c, a],
        [1, c, 0],
      ]);
      let p = "";
      // Goes along the lower edge from left to right; only the first point, where `x` is 0, opens
      // the path. Steps of 10 end exactly at `W` for both 600 and 1600.
      for (let x = 0; x <= W; x += 10) p += `${x ? "L" : "M"}${x} ${f(line(x))}`;
      // Comes back along the upper edge, 330 higher and swaying by up to 26 either way. `seed`
      // shifts the sine as well, so the three curtains do not sway alike.
      for (let x = W; x >= 0; x -= 10) p += `L${x} ${f(line(x) - 330 - 26 * Math.sin(x / 90 + seed))}`;
      s += `${d}<path d="${p}Z" fill="${u}"/>`;
    }
    // Trees and snow field share this line. The trees are planted first with their feet a little
    // below it, and the snow painted next covers those feet.
    const line = ridgeLine(730, 24, 220, 4);
    return `${s}${hills(W, [[660, 60, 160, 3, "#0d3350", "#124a5c", 0.8]])}${pines(W, line, 3, 190, 46, "#06202f")}${ridge(W, line, "#dff3f5")}${hills(W, [[800, 12, 260, 6, "#bfe0ea", "#7fb2c9"]])}
${glow(cx, 740, 260, "#ffc46b", 0.8)}<path d="M${cx - 110} 790V712H${cx + 110}V790Z" fill="#7a2f2c"/><path d="M${cx - 134} 716L${cx - 96} 660H${cx + 96}L${cx + 134} 716Z" fill="#eaf7fa"/><rect x="${cx - 82}" y="732" width="40" height="34" rx="3" fill="#ffdf94"/><rect x="${cx - 18}" y="728" width="34" height="62" rx="3" fill="#ffdf94"/><rect x="${cx + 42}" y="732" width="40" height="34" rx="3" fill="#ffdf94"/>`;
  },
  coffee(W, cx) {
    // Seen from above, so depth is made of circles around one centre: saucer, its inner ring, cup,
    // dark edge and coffee, with radii of 300, 262, 208, 180 and 166. The milk's pattern is three
    // hearts inside each other, where the middle one has the coffee's own colour and looks like a
    // gap. The large pale shadow is shifted by 34 and 40 and has to be painted before the saucer.
    return `${sky(W, [
      [0, "#e9d3bd"],
      [1, "#c99e7a"],
    ])}<g opacity=".25" stroke="#9a6a48" stroke-width="4">${[120, 330, 560, 790].map((y) => `<path d="M0 ${y}H${W}"/>`).join("")}</g>
<ellipse cx="${cx + 34}" cy="500" rx="310" ry="300" fill="#7a4a30" opacity=".25"/><circle cx="${cx}" cy="460" r="300" fill="#fffaf3"/><circle cx="${cx}" cy="460" r="262" fill="#efe3d6"/><circle cx="${cx}" cy="460" r="208" fill="#fff"/><path d="M${cx + 190} 400q120 -30 130 50t-120 60" fill="none" stroke="#fff" stroke-width="36"/><circle cx="${cx}" cy="460" r="180" fill="#6b3b20"/><circle cx="${cx}" cy="460" r="166" fill="#b5733f"/>
<path d="M${cx} 570C${cx - 150} 480 ${cx - 110} 350 ${cx} 410C${cx + 110} 350 ${cx + 150} 480 ${cx} 570Z" fill="#fff1dd"/><path d="M${cx} 530C${cx - 90} 470 ${cx - 70} 400 ${cx} 440C${cx + 70} 400 ${cx + 90} 470 ${cx} 530Z" fill="#b5733f"/><path d="M${cx} 500C${cx - 44} 468 ${cx - 34} 436 ${cx} 456C${cx + 34} 436 ${cx + 44} 468 ${cx} 500Z" fill="#fff1dd"/>
<path d="M${cx - 520} 640l150 -190" stroke="#d9dde2" stroke-width="20" stroke-linecap="round"/><ellipse cx="${cx - 362}" cy="438" rx="30" ry="44" transform="rotate(38 ${cx - 362} 438)" fill="#eef1f4"/>`;
  },
  crane(W, cx) {
    // The paper bird is made of flat facets, each in one shade of blue, and the changes of shade
    // are the folds. Neighbours repeat the same corners: the point 10, 150 stands in three
    // outlines. A corner moved in only one of them opens a crack to the sky or hides part of
    // another facet.
    return `${sky(W, [
      [0, "#bfe3ff"],
      [1, "#f3e8ff"],
    ])}${glow(cx, 420, 520, "#fff", 1)}<circle cx="${cx + 10}" cy="430" r="270" fill="#fff" opacity=".55"/>
<g transform="translate(${cx} 470)"><path d="M-40 40L-250 -190L-10 -60Z" fill="#5b8cff"/><path d="M-10 -60L-250 -190L60 -30Z" fill="#3e6cf0"/><path d="M-20 -40L150 -260L70 60Z" fill="#8fb5ff"/><path d="M150 -260L70 60L110 20Z" fill="#6b98ff"/><path d="M-60 20L70 -20L110 60L10 150Z" fill="#a9c7ff"/><path d="M10 150L110 60L70 -20Z" fill="#7ea6ff"/><path d="M80 30L290 -70L110 70Z" fill="#5b8cff"/><path d="M-60 20L-230 90L10 150Z" fill="#4c7df6"/><path d="M-230 90L-290 60L-214 70Z" fill="#3159d6"/></g>
<ellipse cx="${cx}" cy="770" rx="230" ry="20" fill="#8a9fd8" opacity=".35"/>`;
  },
  leaf(W, cx) {
    // A pale body and a small bright spot, set off by 0.3 of the radius to the upper left; both
    // grow with `r`. For a radius of 34 the spot lies 10.2 from the centre each way.
    const drop = (x: number, y: number, r: number) =>
      `<ellipse cx="${x}" cy="${y}" rx="${r}" ry="${r * 0.9}" fill="#fff" opacity=".45"/><ellipse cx="${x - r * 0.3}" cy="${y - r * 0.3}" rx="${r * 0.3}" ry="${r * 0.22}" fill="#fff"/>`;
    const r = rnd(3);
    let rain = "";
    // 40 threads of rain for a width of 600 and 107 for 1600, each slanting 9 to the left over its
    // fall of 46. The text is kept for later, as the sky has to come first.
    for (let i = 0; i < (40 * W) / 600; i++) {
      const x = r() * W,
        y = r() * 860;
      rain += `<path d="M${f(x)} ${f(y)}l-9 46" stroke="#e2fbff" stroke-width="3" opacity="${f(0.15 + r() * 0.35)}" stroke-linecap="round"/>`;
    }
    // Rain comes before the leaf and so falls behind it, while the drops are written last and lie
    // on it. The darker half is painted over the full leaf, with the same tip, stem end and lower
    // curve, and the long bright vein runs on beyond the leaf as its stalk.
    return `${sky(W, [
      [0, "#12656b"],
      [1, "#0b3a4c"],
    ])}${glow(cx, 360, 520, "#9ff0cf", 0.55)}${rain}
<path d="M${cx - 330} 640C${cx - 260} 330 ${cx} 220 ${cx + 330} 250C${cx + 320} 560 ${cx + 60} 740 ${cx - 330} 640Z" fill="#38b777"/><path d="M${cx - 330} 640C${cx - 60} 560 ${cx + 160} 420 ${cx + 330} 250C${cx + 320} 560 ${cx + 60} 740 ${cx - 330} 640Z" fill="#1f8f61"/><path d="M${cx - 400} 690C${cx - 100} 580 ${cx + 140} 430 ${cx + 330} 250" fill="none" stroke="#c9f5cf" stroke-width="9" stroke-linecap="round"/>
<path d="M${cx - 170} 585L${cx - 120} 430M${cx - 30} 510L${cx + 20} 340M${cx + 110} 420L${cx + 160} 290M${cx - 130} 566L${cx + 40} 640M${cx + 20} 480L${cx + 190} 520M${cx + 140} 396L${cx + 280} 400" stroke="#c9f5cf" stroke-width="5" opacity=".6"/>${drop(cx - 60, 430, 34)}${drop(cx + 100, 560, 42)}${drop(cx + 210, 350, 24)}${drop(cx - 180, 540, 20)}`;
  },
  skyline(W, cx) {
    // The band of light across the sky is two very flat glows, 620 by 90 and 480 by 34, turned by
    // 38 degrees around the middle they share. Without the turn they would lie level like a haze.
    let s = `${sky(W, [
      [0, "#0a0f35"],
      [0.55, "#2d2f7d"],
      [0.85, "#c06aa8"],
      [1, "#ffb08a"],
    ])}${stars(W, 130, 77, 600)}<g transform="rotate(38 ${cx} 300)">${glow(cx, 300, 620, "#cfc4ff", 0.55, 90)}${glow(cx, 300, 480, "#ffffff", 0.35, 34)}</g>`;
    const r = rnd(10);
    // Far row first: paler, taller and with few lit windows. The near row is lower, between 90 and
    // 270, so the far roofs rise above it, and four of ten of its windows are lit.
    for (const [color, min, max, lit] of [
      ["#3a3a8c", 180, 360, 0.1],
      ["#15174a", 90, 270, 0.4],
    ] as const) {
      // Each building starts 4 after the one before, and all go down to the bottom edge, since `y`
      // is 900 less the height.
      for (let x = -20; x < W; ) {
        const w = 50 + r() * 70,
          h = min + r() * (max - min);
        s += `<rect x="${f(x)}" y="${f(900 - h)}" width="${f(w)}" height="${f(h)}" fill="${color}"/>`;
        // Windows form a grid of 26 by 20 that begins 16 below the roof and 10 from the left wall,
        // and keeps away from the right one. A building 100 wide has four columns, at 10, 30, 50
        // and 70.
        for (let wy = 900 - h + 16; wy < 890; wy += 26)
          for (let wx = x + 10; wx < x + w - 14; wx += 20)
            if (r() < lit) s += `<rect x="${f(wx)}" y="${f(wy)}" width="9" height="12" fill="#ffd78a" opacity=".9"/>`;
        x += w + 4;
      }
    }
    return s;
  },
  harbor(W, cx) {
    let s = `${sky(W, [
      [0, "#31404f"],
      [0.5, "#7d8f99"],
      [0.75, "#c9cdc6"],
    ])}${glow(cx + 100, 300, 340, "#f5ead2", 0.8)}`;
    const r = rnd(25);
    // Two rows of house fronts in the mist, the far one paler and higher. They stand wall to wall,
    // with heights from 0 to 170 above the row's line; the water and the mist painted later hide
    // their lower parts.
    for (const [y, c] of [
      [470, "#93a2a9"],
      [540, "#6c7d88"],
    ] as const)
      for (let x = -20; x < W; ) {
        const w = 50 + r() * 90,
          h = r() * 170;
        s += `<rect x="${f(x)}" y="${f(y - h)}" width="${f(w)}" height="${f(900)}" fill="${c}"/>`;
        x += w;
      }
    // Towers and cables of the bridge. The right tower is 900 away from `cx`, which puts it
    // outside the picture in both widths: only the cable that sinks and rises towards it is seen.
    s += `<path d="M${cx - 170} 620V230M${cx - 140} 620V230M${cx + 900} 620V230" stroke="#3b4954" stroke-width="14"/><path d="M${cx - 155} 240Q${cx + 330} 640 ${cx + 900} 240M${cx - 155} 240Q${cx - 400} 500 ${cx - 1200} 560" fill="none" stroke="#3b4954" stroke-width="6"/>`;
    for (let x = cx - 100; x < cx + 880; x += 46) {
      // `t` is the place between the two towers, 0 at `cx - 155` and 1 at `cx + 900`. The next
      // line makes a parabola of it: 240 at both ends and 440 in the middle, which is also how low
      // the cable's curve hangs. Each hanger so begins about at the cable and ends behind the
      // roadway at 596.
      const t = (x - cx + 155) / 1055;
      s += `<path d="M${x} ${f(240 + 4 * t * (1 - t) * 200 * 2 * 0.5)}V600" stroke="#3b4954" stroke-width="2.5"/>`;
    }
    const [d, u] = lin([
      [0, "#8b979b"],
      [1, "#1e2b36"],
    ]);
    // The pale strip at 560 is mist: written after the roadway and the water, it lies over the
    // shore line, and the ship comes after it and stays clear. The red glow is painted before the
    // hull, so it shines from behind.
    return `${s}<rect y="596" width="${W}" height="17" fill="#33404b"/>${d}<rect y="640" width="${W}" height="260" fill="${u}"/><rect y="560" width="${W}" height="130" fill="#c9cdc6" opacity=".35"/>
${glow(cx - 40, 640, 210, "#ff4f3d", 0.85)}<path d="M${cx - 190} 712H${cx + 150}L${cx + 110} 776H${cx - 150}Z" fill="#121b24"/><path d="M${cx - 90} 712V660H${cx + 20}V712ZM${cx - 60} 660V634H${cx - 10}V660Z" fill="#1c2833"/><rect x="${cx - 74}" y="676" width="22" height="17" fill="#ffd08a"/><rect x="${cx - 40}" y="676" width="22" height="17" fill="#ffd08a"/><circle cx="${cx - 34}" cy="622" r="8" fill="#ffd9d0"/>${glints(cx - 30, 784, 890, "#ff8a6a", 4, 130, 12)}`;
  },
  library(W, cx) {
    const r = rnd(41);
    let s = `${sky(W, [
      [0, "#f6d9a8"],
      [0.5, "#e8a86b"],
      [1, "#7a3f2c"],
    ])}`;
    // Five shelves, 165 apart. Their boards lie 128 below each row's `y`, at 188, 353 and so on
    // down to 848.
    for (let row = 0; row < 5; row++) {
      const y = 60 + row * 165;
      s += `<rect y="${y + 128}" width="${W}" height="14" fill="#5b2c1f"/>`;
      for (let x = 0; x < W; ) {
        // Books are between 80 and 124 high and stand on the board, as their top is the board less
        // their height. Even the highest leaves 27 free below the board above. Each is drawn 2
        // narrower than its step, which makes the dark gap between two books.
        const w = 16 + r() * 26,
          h = 80 + r() * 44;
        // The generator stays below 1, so the index goes from 0 to 5 and fits the six colours.
        s += `<rect x="${f(x)}" y="${f(y + 128 - h)}" width="${f(w - 2)}" height="${f(h)}" rx="2" fill="${["#b8503f", "#d98a4a", "#3f6a6e", "#8a3b4a", "#e2b56a", "#4a4a70"][Math.floor(r() * 6)]}"/>`;
        x += w;
      }
    }
    // A dark veil is laid over all the shelves first, so that the window stands out. Its frame and
    // opening are two arches around the same axis, with radii of 170 and 146, which leaves a frame
    // of 24. The hills outside use the opening's own sides, `cx - 146` and `cx + 146`, as their
    // limits.
    return `${s}<rect width="${W}" height="900" fill="#3a1a14" opacity=".25"/><path d="M${cx - 170} 900V370A170 170 0 0 1 ${cx + 170} 370V900Z" fill="#5b2c1f"/><path d="M${cx - 146} 900V372A146 146 0 0 1 ${cx + 146} 372V900Z" fill="#bfe6f5"/>${glow(cx, 420, 300, "#fffbe6", 0.95)}<path d="M${cx - 146} 690Q${cx - 60} 600 ${cx} 640T${cx + 146} 620V900H${cx - 146}Z" fill="#6fbf86"/><path d="M${cx - 146} 770Q${cx} 700 ${cx + 146} 760V900H${cx - 146}Z" fill="#3f9a6c"/>
<g fill="#2a1420"><circle cx="${cx - 10}" cy="700" r="20"/><path d="M${cx - 46} 842Q${cx - 44} 726 ${cx - 10} 724T${cx + 28} 842Z"/></g><path d="M${cx + 8} 770l34 -12l30 14l-32 14Z" fill="#fff6e0"/>`;
  },
  koi(W, cx) {
    // Drawn from above with its head upwards, so `turn` is the direction in which it swims,
    // counted clockwise from the top. Tail and fins reuse the body's colour with less opacity;
    // only the patches take `spot`.
    const fish = (x: number, y: number, k: number, turn: number, body: string, spot: string) =>
      `<g transform="translate(${x} ${y}) rotate(${turn}) scale(${k})"><path d="M0 -120C44 -96 52 -20 34 50C26 82 12 104 0 118C-12 104 -26 82 -34 50C-52 -20 -44 -96 0 -120Z" fill="${body}"/><path d="M0 108C34 132 46 176 36 206C18 190 6 178 0 160C-6 178 -18 190 -36 206C-46 176 -34 132 0 108Z" fill="${body}" opacity=".75"/><path d="M36 -30C70 -20 84 10 80 34C60 26 44 16 34 4ZM-36 -30C-70 -20 -84 10 -80 34C-60 26 -44 16 -34 4Z" fill="${body}" opacity=".7"/><path d="M0 -112C30 -92 34 -56 20 -34C4 -18 -22 -26 -26 -50C-28 -78 -20 -98 0 -112ZM-22 20C4 4 30 18 26 44C20 66 -8 72 -22 54Z" fill="${spot}"/><circle cx="-14" cy="-92" r="4" fill="#1b1b2a"/><circle cx="14" cy="-92" r="4" fill="#1b1b2a"/></g>`;
    // The arc goes the long way round and leaves a notch on the right, which `turn` then points
    // anywhere. The veins are measured in parts of `r` and fit any size.
    const pad = (x: number, y: number, r: number, turn: number, color: string) =>
      `<g transform="translate(${f(x)} ${f(y)}) rotate(${turn})"><path d="M0 0L${f(r)} ${f(-r * 0.22)}A${f(r)} ${f(r)} 0 1 0 ${f(r)} ${f(r * 0.22)}Z" fill="${color}"/><path d="M0 0L${f(-r * 0.9)} 0M0 0L${f(-r * 0.5)} ${f(-r * 0.75)}M0 0L${f(-r * 0.5)} ${f(r * 0.75)}" stroke="#fff" stroke-width="2" opacity=".22"/></g>`;
    const r = rnd(12);
    let s = `${sky(W, [
      [0, "#0f6f78"],
      [0.5, "#0a4f63"],
      [1, "#062f45"],
    ])}${glow(cx - 60, 300, 560, "#63d7c8", 0.4)}`;
    // Rings on the water, wider than high and almost transparent. They are added before the fish,
    // so they seem to lie on the depth and not on them.
    for (let i = 0; i < (9 * W) / 600; i++)
      s += `<ellipse cx="${f(r() * W)}" cy="${f(r() * 900)}" rx="${f(60 + r() * 120)}" ry="${f(20 + r() * 40)}" fill="none" stroke="#bff5ea" stroke-width="2" opacity=".13"/>`;
    // The first fish is drawn twice: as a dark copy, shifted by 26 and 40 at an opacity of 0.3,
    // and then in its colours. Place, size and turn must be the same in both calls, or the shadow
    // belongs to no fish.
    s += `<g opacity=".3" transform="translate(26 40)">${fish(cx - 70, 380, 1.25, 24, "#02202e", "#02202e")}</g>${fish(cx - 70, 380, 1.25, 24, "#fff6ea", "#ff5a3c")}${fish(cx + 130, 620, 0.95, -48, "#ff8a3d", "#fff1dd")}${fish(cx + 150, 210, 0.6, 150, "#fdfdf8", "#22303f")}`;
    for (let i = 0; i < (9 * W) / 600; i++) {
      const x = r() * W,
        y = r() > 0.5 ? r() * 150 : 760 + r() * 140;
      s += pad(x, y, 46 + r() * 50, r() * 360, ["#2f9e6b", "#3fb37a", "#237d5a"][i % 3]!);
    }
    // One petal, repeated every 45 degrees around the flower's middle; the yellow circle painted
    // over them hides where they meet.
    const petals = [0, 45, 90, 135, 180, 225, 270, 315]
      .map((a) => `<ellipse cy="-30" rx="15" ry="34" transform="rotate(${a})" fill="#ffc2d9"/>`)
      .join("");
    return `${s}<g transform="translate(${cx - 190} 770)">${petals}<circle r="15" fill="#ffe08a"/></g>`;
  },
  camp(W, cx) {
    // The row of trees and the ridge in front of it follow this one line, which keeps the trees
    // rooted.
    const line = ridgeLine(690, 26, 240, 5);
    // The bright band is a wide faint glow with a narrower one inside, turned by 58 degrees
    // counterclockwise around `cx` and 260. The warm glow of the camp is painted after the trees
    // and before the tent, so it lights the wood and leaves the tent's edges sharp. The entrance
    // is two triangles: the dark one, and a bright one over its left part.
    return `${sky(W, [
      [0, "#0a0d33"],
      [0.5, "#2a2a7a"],
      [0.8, "#7d5bb0"],
      [1, "#e08fa8"],
    ])}${stars(W, 150, 9, 640)}<g transform="rotate(-58 ${cx} 260)">${glow(cx, 260, 640, "#b9b4ff", 0.6, 84)}${glow(cx + 40, 262, 420, "#ffe3f4", 0.45, 26)}</g>
${hills(W, [[600, 70, 190, 8, "#3b3280", "#5a4596", 0.8]])}${pines(W, line, 4, 170, 40, "#181742")}${ridge(W, line, "#14143a")}${glow(cx, 730, 330, "#ffb45e", 0.75)}
<path d="M${cx - 150} 790L${cx} 590L${cx + 150} 790Z" fill="#ffb95c"/><path d="M${cx} 590L${cx + 150} 790H${cx + 40}Z" fill="#e07a3f"/><path d="M${cx - 34} 790L${cx} 640L${cx + 40} 790Z" fill="#5b2a3c"/><path d="M${cx - 34} 790L${cx - 4} 660L${cx + 6} 790Z" fill="#ffe7b0"/><path d="M${cx} 590V570M${cx - 150} 790L${cx - 190} 804M${cx + 150} 790L${cx + 190} 804" stroke="#ffe0b0" stroke-width="4"/>
${hills(W, [[812, 14, 260, 14, "#0f1030", "#070818"]])}<g fill="#ffcf6b"><circle cx="${cx + 196}" cy="742" r="3"/><circle cx="${cx + 228}" cy="700" r="2.5"/><circle cx="${cx - 214}" cy="716" r="3"/></g>`;
  },
  fox(W, cx) {
    const r = rnd(19);
    // The flakes are made up here but put in at the very end, so that they fall in front of the
    // fox as well.
    let snow = "";
    // 80 flakes for a width of 600 and 214 for 1600.
    for (let i = 0; i < (80 * W) / 600; i++)
      snow += `<circle cx="${f(r() * W)}" cy="${f(r() * 860)}" r="${f(2 + r() * 5)}" fill="#fff" opacity="${f(0.3 + r() * 0.6)}"/>`;
    // Used for the far trees and for the snow painted over their feet.
    const back = ridgeLine(600, 30, 260, 3);
    // Two rows of trees give the depth: the far ones are up to 412 high and 74 apart on average,
    // the near ones up to 525 and 210 apart. Each row is followed by snow at about the same height
    // that covers the feet. Inside the fox's group the tail comes first and the head last, so the
    // head overlaps the body; a final drift lies before its paws.
    return `${sky(W, [
      [0, "#8fb8dc"],
      [0.55, "#cfe0ee"],
      [1, "#f6efe9"],
    ])}${glow(cx + 120, 250, 380, "#fff4da", 0.95)}<circle cx="${cx + 120}" cy="250" r="58" fill="#fffaf0"/>${hills(W, [[520, 70, 200, 7, "#a9c3d9", "#c6d7e6", 0.7]])}${pines(W, back, 6, 330, 74, "#5f86a6")}${ridge(W, back, "#e6eef5")}${pines(W, ridgeLine(720, 20, 240, 9), 8, 420, 210, "#2f536f")}${hills(W, [[720, 22, 300, 9, "#ffffff", "#dbe7f1"]])}
<g transform="translate(${cx - 10} 700)"><path d="M70 30C150 20 206 -30 196 -96C192 -120 172 -122 160 -104C140 -60 104 -36 60 -30Z" fill="#f08a3c"/><path d="M196 -96C192 -120 172 -122 160 -104C154 -90 148 -80 140 -72C164 -62 184 -70 194 -84Z" fill="#fff6ec"/><path d="M-70 90C-84 10 -40 -60 10 -64C70 -60 92 20 84 90Z" fill="#f0822f"/><path d="M-34 90C-38 40 -20 0 6 -10C30 0 40 40 36 90Z" fill="#fff3e4"/><path d="M-96 -92L-84 -176L-34 -134H34L84 -176L96 -92C92 -44 40 -14 0 -2C-40 -14 -92 -44 -96 -92Z" fill="#f78f3f"/><path d="M-96 -92C-60 -86 -30 -66 0 -2C30 -66 60 -86 96 -92C92 -44 40 -14 0 -2C-40 -14 -92 -44 -96 -92Z" fill="#fff6ec"/><path d="M-78 -158L-74 -124L-52 -138ZM78 -158L74 -124L52 -138Z" fill="#5b2d24"/><circle cx="-36" cy="-84" r="8" fill="#2c1a1a"/><circle cx="36" cy="-84" r="8" fill="#2c1a1a"/><ellipse cx="0" cy="-14" rx="12" ry="9" fill="#2c1a1a"/></g>
${hills(W, [[806, 14, 240, 20, "#ffffff", "#cfdfec"]])}${snow}`;
  },
  vinyl(W, cx) {
    // Radii from 120 to 256 in steps of 17: the innermost groove stays clear of the label at 92,
    // and the outermost is the record's own edge.
    const grooves = Array.from(
      { length: 9 },
      (_, i) => `<circle r="${120 + i * 17}" fill="none" stroke="#fff" stroke-width="2" opacity=".08"/>`,
    ).join("");
    // Eight pale stripes, 260 apart, begin 900 to the left of `cx`, so they reach across both
    // widths. The record is drawn around its own middle: disc, grooves, two wedges of light,
    // label. The arm is placed from `cx` instead and comes after the record, since its needle
    // rests on it; its pivot is the centre of the two circles before it.
    return `${sky(W, [
      [0, "#f3a35c"],
      [1, "#c4523d"],
    ])}<g opacity=".16" fill="#7a1f2b">${[0, 1, 2, 3, 4, 5, 6, 7].map((i) => `<rect x="${cx - 900 + i * 260}" width="110" height="900"/>`).join("")}</g>
<rect x="${cx - 290}" y="150" width="580" height="600" rx="34" fill="#6b3325"/><rect x="${cx - 290}" y="150" width="580" height="570" rx="34" fill="#8c4630"/><g transform="translate(${cx - 20} 440)"><circle r="266" fill="#2a1518" opacity=".45" cy="12"/><circle r="256" fill="#17141c"/>${grooves}<path d="M0 0L-120 -226A256 256 0 0 1 -20 -255ZM0 0L120 226A256 256 0 0 1 20 255Z" fill="#fff" opacity=".1"/><circle r="92" fill="#ffd166"/><path d="M-92 0A92 92 0 0 0 92 0Z" fill="#ef6f4c"/><circle r="11" fill="#2a1518"/></g>
<circle cx="${cx + 232}" cy="212" r="40" fill="#e9d8c5"/><circle cx="${cx + 232}" cy="212" r="20" fill="#b08d74"/><path d="M${cx + 232} 212L${cx + 246} 480L${cx + 150} 590" fill="none" stroke="#f4ead9" stroke-width="14" stroke-linecap="round" stroke-linejoin="round"/><path d="M${cx + 168} 566L${cx + 120} 608L${cx + 142} 630L${cx + 186} 588Z" fill="#2a1518"/>
<circle cx="${cx - 240}" cy="690" r="18" fill="#ffd166"/><g fill="#fff1dd" opacity=".9"><path d="M${cx - 210} 90v-52l46 -12v52a17 13 0 1 1 -9 -11v-28l-28 8v42a17 13 0 1 1 -9 -11Z"/></g>`;
  },
  mill(W, cx) {
    const r = rnd(8);
    let rows = "";
    const colors = ["#ff5d6c", "#ffd23f", "#ff8fb4", "#ff8a3d", "#b06bff"];
    // The field comes nearer row by row. Its rows start at 640 plus 3.6 times the square of `i`,
    // so the distances grow, and each strip is 20 plus 5 times `i` high. That is just enough to
    // reach the next one: row 7 is 55 high and row 8 begins 54 further down. Changing one of the
    // factors can open gaps through which the background shows.
    for (let i = 0; i < 9; i++) {
      const y = 640 + i * i * 3.6,
        h = 8 + i * 5;
      rows += `<rect y="${f(y)}" width="${W}" height="${h + 12}" fill="${i % 2 ? "#3f9a58" : "#348a4d"}"/>`;
      // Flowers get larger and stand further apart towards the viewer: every 10 in the first row
      // and every 42 in the last. A row has one colour, and the five colours start again after the
      // fifth row.
      for (let x = -10; x < W; x += 10 + i * 4)
        rows += `<ellipse cx="${f(x + r() * 8)}" cy="${f(y + r() * 5)}" rx="${f(4 + i * 1.5)}" ry="${f(5 + i * 2)}" fill="${colors[i % 5]}"/>`;
    }
    // Points straight up before it is turned, with the axle at 0, so the four copies at 90 degrees
    // meet there.
    const sail = (a: number) =>
      `<g transform="rotate(${a})"><rect x="-5" y="-214" width="10" height="214" fill="#6b4633"/><path d="M5 -210H50V-54H5Z" fill="#fff8ea"/><path d="M5 -170H50M5 -130H50M5 -92H50" stroke="#d9b98d" stroke-width="4"/></g>`;
    // The tower ends at 680, below the field's upper edge at 640. As the rows are written after
    // it, it stands in the flowers. The sails come last and turn as one group by 24 degrees around
    // the tower's cap at 330.
    return `${sky(W, [
      [0, "#58b6f0"],
      [0.5, "#bfe6fb"],
      [0.72, "#fdf3d8"],
    ])}${glow(cx - 190, 210, 360, "#fff6cf", 0.95)}${cloud(cx + 230, 190, 0.7, "#fff", 0.95)}${cloud(cx - 260, 350, 0.6, "#fff", 0.8)}${cloud(cx - 860, 260, 0.9, "#fff", 0.8)}${hills(W, [[620, 16, 300, 3, "#8fd08a", "#5bb06a"]])}
<path d="M${cx - 46} 330L${cx - 84} 680H${cx + 84}L${cx + 46} 330Z" fill="#f7efe2"/><path d="M${cx} 330H${cx + 46}L${cx + 84} 680H${cx}Z" fill="#dccbb4" opacity=".6"/><path d="M${cx - 58} 340Q${cx} 230 ${cx + 58} 340Z" fill="#b4493b"/><rect x="${cx - 18}" y="600" width="36" height="80" rx="18" fill="#6b3b2a"/><rect x="${cx - 15}" y="440" width="30" height="40" rx="4" fill="#6fa7c7"/>
${rows}<g transform="translate(${cx} 330) rotate(24)">${[0, 90, 180, 270].map(sail).join("")}<circle r="15" fill="#4a2f24"/></g>`;
  },
  volcano(W, cx) {
    const [d, u] = lin([
      [0, "#5a2140"],
      [1, "#140a24"],
    ]);
    const r = rnd(6);
    let sparks = "";
    // The number does not depend on the width, as the sparks belong to the crater and not to the
    // sky.
    for (let i = 0; i < 70; i++) {
      // With `y` growing downwards, minus a quarter turn is straight up; the sparks fan out by up
      // to 0.75 radians, about 43 degrees, to either side. They fly between 60 and 390 far.
      const a = -Math.PI / 2 + (r() - 0.5) * 1.5,
        l = 60 + r() * 330;
      // The further a spark has flown, the fainter it is: at 60 the opacity is rounded to 0.9, at
      // 390 to 0.2.
      sparks += `<circle cx="${f(cx + Math.cos(a) * l)}" cy="${f(390 + Math.sin(a) * l)}" r="${f(1.5 + r() * 4)}" fill="${r() > 0.4 ? "#ffd06b" : "#ff7a3d"}" opacity="${f(1 - l / 460)}"/>`;
    }
    // The cloud bank has no opacity of its own to set, so it is written into its text afterwards.
    // The bank contains a single path, which is the one that the pattern finds. Smoke, glow and
    // sparks come before the cone, and the cone's rim at 392 is the start for both streams of
    // lava, the bright one lying within the darker one.
    return `${sky(W, [
      [0, "#120a2c"],
      [0.5, "#4a1f4f"],
      [0.78, "#b8433f"],
    ])}${stars(W, 60, 3, 420)}${cloudBank(W, 250, 210, 4, "#3a1a44", "#5c2348").replace(/<path/, '<path opacity=".75"')}${glow(cx, 380, 460, "#ff7a35", 0.95)}${sparks}
${d}<path d="M${cx - 520} 780C${cx - 260} 700 ${cx - 130} 520 ${cx - 66} 392H${cx + 66}C${cx + 130} 520 ${cx + 260} 700 ${cx + 520} 780Z" fill="${u}"/><path d="M${cx - 66} 392Q${cx} 424 ${cx + 66} 392Q${cx} 372 ${cx - 66} 392Z" fill="#ffe08a"/>
<path d="M${cx - 26} 402C${cx - 40} 500 ${cx + 20} 540 ${cx - 30} 640C${cx - 60} 700 ${cx - 20} 740 ${cx - 60} 790H${cx + 30}C${cx + 20} 720 ${cx + 60} 680 ${cx + 30} 610C${cx + 14} 540 ${cx + 40} 480 ${cx + 24} 402Z" fill="#ff6a2b"/><path d="M${cx - 8} 404C${cx - 16} 500 ${cx + 26} 560 ${cx - 6} 650C${cx - 24} 710 ${cx + 2} 740 ${cx - 22} 790H${cx + 6}C${cx + 2} 720 ${cx + 30} 680 ${cx + 12} 620C${cx + 2} 560 ${cx + 16} 480 ${cx + 8} 404Z" fill="#ffd35e"/>
<rect y="776" width="${W}" height="124" fill="#180b28"/>${glints(cx, 784, 892, "#ff9a4a", 7, 300, 30)}`;
  },
  dragon(W, cx) {
    // The body is one curve drawn three times: 50 wide and dark as the outline, 30 wide in red,
    // and 7 wide with short dashes for the ridge of scales. All three copies have to stay the
    // same, or the layers drift apart. The curve ends at `cx + 130` and 250, and the head is a
    // group placed 20 further to the right at the same height, written later so that it covers the
    // end. One cloud bank lies behind the dragon and another in front.
    return `${sky(W, [
      [0, "#ffcf8a"],
      [0.45, "#ff9d76"],
      [1, "#c75c8a"],
    ])}${glow(cx + 60, 300, 520, "#fff3c9", 1)}<circle cx="${cx + 60}" cy="300" r="150" fill="#fff6dc"/>${cloudBank(W, 620, 200, 3, "#ffb79b", "#e07a97")}
<g fill="none" stroke-linecap="round"><path d="M${cx - 260} 700C${cx - 330} 560 ${cx - 150} 520 ${cx - 60} 590S${cx + 190} 660 ${cx + 210} 520S${cx - 20} 420 ${cx - 60} 330S${cx + 60} 210 ${cx + 130} 250" stroke="#7a1f4b" stroke-width="50"/><path d="M${cx - 260} 700C${cx - 330} 560 ${cx - 150} 520 ${cx - 60} 590S${cx + 190} 660 ${cx + 210} 520S${cx - 20} 420 ${cx - 60} 330S${cx + 60} 210 ${cx + 130} 250" stroke="#c23a55" stroke-width="30"/><path d="M${cx - 260} 700C${cx - 330} 560 ${cx - 150} 520 ${cx - 60} 590S${cx + 190} 660 ${cx + 210} 520S${cx - 20} 420 ${cx - 60} 330S${cx + 60} 210 ${cx + 130} 250" stroke="#ffd27a" stroke-width="7" stroke-dasharray="2 26"/></g>
<g transform="translate(${cx + 150} 250)"><path d="M-46 -30C-20 -62 40 -56 74 -22L118 -12C128 6 116 24 92 24L40 34C0 44 -40 26 -46 -30Z" fill="#c23a55"/><path d="M-30 -40C-50 -80 -90 -84 -110 -72C-80 -68 -62 -54 -52 -30ZM-2 -50C-10 -96 -46 -112 -70 -110C-44 -96 -34 -74 -30 -46Z" fill="#ffd27a"/><circle cx="42" cy="-14" r="9" fill="#fff6dc"/><circle cx="45" cy="-13" r="4" fill="#3a0f2a"/><path d="M108 16C130 44 126 78 104 96M96 22C104 50 92 78 74 90" fill="none" stroke="#ffd27a" stroke-width="6" stroke-linecap="round"/></g>
${cloudBank(W, 720, 240, 11, "#ffd0b0", "#d9718f")}${hills(W, [[850, 60, 170, 5, "#8c2f63", "#5a1c4a", 0.8]])}`;
  },
  umbrella(W, cx) {
    const r = rnd(15);
    let s = `${sky(W, [
      [0, "#141a33"],
      [0.6, "#2c3a66"],
      [1, "#1a2342"],
    ])}`;
    // First the houses on the left, then those on the right, both going away from the subject.
    // `Math.ceil(W / 260)` gives three a side in the narrow picture and seven in the wide one.
    for (let side = 0; side < 2; side++)
      for (let i = 0; i < Math.ceil(W / 260); i++) {
        // Steps of 190 with walls of 186 leave gaps of 4. On the left the house's own width is
        // taken off too, as `x` is its left edge. The street between the two sides is open from
        // `cx - 134` to `cx + 130`.
        const away = 130 + i * 190,
          x = side ? cx + away : cx - away - 190,
          top = 60 + r() * 180;
        s += `<rect x="${f(x)}" y="${f(top)}" width="186" height="700" fill="${i % 2 ? "#1b2446" : "#222d57"}"/>`;
        for (let y = top + 30; y < 600; y += 62)
          for (let k = 0; k < 3; k++)
            if (r() > 0.35)
              s += `<rect x="${f(x + 22 + k * 52)}" y="${f(y)}" width="34" height="38" rx="3" fill="${r() > 0.75 ? "#7de0ff" : "#ffcf7d"}" opacity="${f(0.35 + r() * 0.6)}"/>`;
      }
    // Signs and wet street. Each of the signs has its reflection below in the same tone and at
    // nearly the same `x`, red on the right and green on the left, with a warm one in the middle
    // for the windows. The street has to come before the glints.
    s += `${glow(cx + 190, 330, 190, "#ff5a8a", 0.9)}<rect x="${cx + 160}" y="240" width="54" height="190" rx="8" fill="#ff4d7d"/>${[262, 318, 374].map((y) => `<circle cx="${cx + 187}" cy="${y + 14}" r="15" fill="#ffe3ec"/>`).join("")}${glow(cx - 210, 420, 170, "#4fe0d0", 0.8)}<rect x="${cx - 250}" y="388" width="92" height="54" rx="10" fill="#35d6c4"/><rect y="690" width="${W}" height="210" fill="#10162c"/>${glints(cx + 180, 700, 890, "#ff6d97", 3, 170, 22)}${glints(cx - 200, 700, 890, "#58e6d6", 8, 150, 20)}${glints(cx, 700, 890, "#ffcf7d", 5, 260, 20)}`;
    // 90 threads for a width of 600 and 240 for 1600. They are added before the figure, so no rain
    // crosses the umbrella.
    for (let i = 0; i < (90 * W) / 600; i++) {
      const x = r() * W,
        y = r() * 880;
      s += `<path d="M${f(x)} ${f(y)}l-8 44" stroke="#bcd4ff" stroke-width="2" opacity="${f(0.12 + r() * 0.35)}"/>`;
    }
    // The figure stands around `x` 0 of its group. The umbrella comes after the body and the
    // handle, with a darker panel laid over its middle.
    return `${s}<g transform="translate(${cx} 0)"><path d="M-44 560Q0 530 44 560L62 770H-62Z" fill="#0b0f20"/><path d="M-30 770L-34 838H-10L-4 770ZM30 770L34 838H10L4 770Z" fill="#0b0f20"/><circle cy="520" r="30" fill="#0b0f20"/><path d="M20 600L34 470" stroke="#0b0f20" stroke-width="8"/><path d="M-150 492Q34 292 200 470Q166 456 132 482Q96 452 46 470Q6 448 -40 476Q-92 458 -150 492Z" fill="#ff4a4a"/><path d="M34 372Q34 420 46 470Q6 448 -40 476Q-20 400 34 372Z" fill="#c92f3d"/><path d="M34 372V350" stroke="#ffd9d9" stroke-width="6"/></g>`;
  },
  penguins(W, cx) {
    // The feet are at 0, so `x` and `y` say where the bird stands on the ice, and `k` makes it
    // smaller without lifting it. At 1 it is about 178 high, at 0.42 some 75.
    const one = (x: number, y: number, k: number) =>
      `<g transform="translate(${f(x)} ${f(y)}) scale(${k})"><ellipse cx="4" cy="2" rx="66" ry="10" fill="#4c7fa6" opacity=".35"/><path d="M-56 0C-74 -90 -44 -176 0 -178C44 -176 74 -90 56 0Z" fill="#1c2a44"/><path d="M-36 -4C-50 -70 -30 -122 0 -126C30 -122 50 -70 36 -4Z" fill="#fff"/><path d="M-56 -110C-86 -80 -88 -50 -78 -30C-66 -44 -56 -60 -52 -76ZM56 -110C86 -80 88 -50 78 -30C66 -44 56 -60 52 -76Z" fill="#14203a"/><path d="M-30 -136Q0 -112 30 -136Q26 -112 0 -110T-30 -136Z" fill="#ffc857"/><circle cx="-14" cy="-150" r="5" fill="#fff"/><circle cx="14" cy="-150" r="5" fill="#fff"/><path d="M-9 -142H9L0 -128ZM-36 0q8 -14 30 0ZM36 0q-8 -14 -30 0Z" fill="#ff9d3d"/></g>`;
    // The distant birds come first, between 690 and 712, at about half size. The three near ones
    // follow in the order of their feet, 800, 812 and 838, so the small one in the middle stands
    // in front of both large ones. The pairs with -700 and -780 only show in the wide picture.
    // Water lies between the hills and the ice, whose uneven edge is painted over it.
    return `${sky(W, [
      [0, "#6fb7e8"],
      [0.5, "#c4e7f7"],
      [0.66, "#fbeedd"],
    ])}${glow(cx - 170, 330, 380, "#fff7dc", 0.95)}${hills(W, [[560, 90, 170, 6, "#a8d3ea", "#e3f3fa", 0.9]])}<rect y="610" width="${W}" height="120" fill="#3f8fbd"/>${glints(cx - 160, 616, 720, "#fff1cf", 4, 320, 24)}${hills(W, [[700, 12, 300, 4, "#ffffff", "#c3dff0"]])}
${[
  [-330, 690, 0.42],
  [-250, 694, 0.44],
  [-168, 700, 0.47],
  [240, 706, 0.5],
  [330, 700, 0.46],
  [-700, 700, 0.45],
  [-780, 704, 0.5],
  [440, 712, 0.52],
]
  .map(([x, y, k]) => one(cx + x!, y!, k!))
  .join("")}${one(cx - 90, 800, 1)}${one(cx + 90, 812, 1.12)}${one(cx + 4, 838, 0.62)}`;
  },
  gears(W, cx) {
    // All measures are parts of `r`, so a gear keeps its shape at any size. `turn` moves teeth and
    // spokes together.
    const gear = (x: number, y: number, r: number, teeth: number, color: string, inner: string, turn = 0) => {
      // A tooth sticks out 0.14 of the radius beyond the disc and reaches 0.16 into it; as both
      // have one colour, no seam shows. With 14 teeth they stand about 25.7 degrees apart.
      const t = Array.from(
        { length: teeth },
        (_, i) =>
          `<rect x="${f(-r * 0.1)}" y="${f(-r * 1.14)}" width="${f(r * 0.2)}" height="${f(r * 0.3)}" rx="4" transform="rotate(${f((360 / teeth) * i + turn)})"/>`,
      ).join("");
      // The disc is hollowed by a circle of 0.72 in the inner colour. Three bars across the whole
      // gear make six spokes; they reach to 0.8 and so join the rim. The hub and its hole cover
      // the crossing.
      return `<g transform="translate(${x} ${y})"><g fill="${color}">${t}<circle r="${r}"/></g><circle r="${f(r * 0.72)}" fill="${inner}"/><g fill="${color}">${[0, 60, 120].map((a) => `<rect x="${f(-r * 0.07)}" y="${f(-r * 0.8)}" width="${f(r * 0.14)}" height="${f(r * 1.6)}" transform="rotate(${a + turn})"/>`).join("")}<circle r="${f(r * 0.24)}"/></g><circle r="${f(r * 0.1)}" fill="${inner}"/></g>`;
    };
    // Twelve marks, 30 degrees apart, of which each third, beginning at the top, is longer. They
    // are drawn at the top and turned around the clock's middle.
    const ticks = Array.from(
      { length: 12 },
      (_, i) =>
        `<rect x="-5" y="-176" width="10" height="${i % 3 ? 20 : 36}" rx="4" transform="rotate(${i * 30})" fill="#5b2f24"/>`,
    ).join("");
    // Gears first, then the clock face of 226 over the parts of them that reach behind it. The
    // hands are drawn upright with their pivot at 0 and turned there, so the time shown is only a
    // matter of the two angles, -52 for the short one and 38 for the long one. The figure comes
    // last, before the dark floor.
    return `${sky(W, [
      [0, "#241a3d"],
      [0.6, "#5d3357"],
      [1, "#b56a4c"],
    ])}${glow(cx, 360, 560, "#ffcf8a", 0.6)}${gear(cx - 250, 140, 150, 14, "#8d5a45", "#3a2440")}${gear(cx + 270, 640, 200, 18, "#9c6449", "#43283f", 6)}${gear(cx - 230, 740, 130, 12, "#c98a52", "#55304a", 9)}${gear(cx + 260, 160, 96, 10, "#d9a15c", "#3a2440")}${gear(cx - 700, 420, 230, 20, "#7b4c43", "#352140")}${gear(cx - 1010, 700, 150, 14, "#a86e4d", "#43283f")}${gear(cx - 1040, 200, 120, 12, "#8d5a45", "#352140")}
<circle cx="${cx}" cy="400" r="226" fill="#c98a52"/><circle cx="${cx}" cy="400" r="206" fill="#fff3dc"/><g transform="translate(${cx} 400)">${ticks}<path d="M-8 20L-5 -110H5L8 20Z" transform="rotate(-52)" fill="#3a1d2a"/><path d="M-6 26L-4 -158H4L6 26Z" transform="rotate(38)" fill="#3a1d2a"/><circle r="16" fill="#b4493b"/></g>
${hills(W, [[860, 10, 300, 4, "#1d1430"]])}<g fill="#1d1430" transform="translate(${cx - 30} 0)"><path d="M-20 860Q-24 760 6 750Q36 756 32 860Z"/><circle cx="6" cy="728" r="20"/><path d="M24 770L74 724L80 732L34 792Z"/></g>`;
  },
  bread(W, cx) {
    // Crust, lighter top and four cuts 74 apart. `turn` and `k` work around the loaf's middle, so
    // the cuts stay on it.
    const loaf = (x: number, y: number, k: number, turn: number) =>
      `<g transform="translate(${x} ${y}) rotate(${turn}) scale(${k})"><path d="M-210 40C-240 -60 -130 -130 0 -130S240 -60 210 40C190 96 -190 96 -210 40Z" fill="#c9803e"/><path d="M-196 16C-214 -60 -116 -114 0 -114S214 -60 196 16C176 50 -176 50 -196 16Z" fill="#e6a55a"/>${[-110, -36, 38, 112].map((o) => `<path d="M${o - 26} -84Q${o + 30} -30 ${o + 6} 34" fill="none" stroke="#fbe3b5" stroke-width="22" stroke-linecap="round"/>`).join("")}</g>`;
    // Three threads of steam with the same bend, placed by `o` alone.
    const steam = [-110, 10, 120]
      .map(
        (o) =>
          `<path d="M${cx + o} 380C${cx + o - 40} 330 ${cx + o + 40} 290 ${cx + o} 230S${cx + o + 24} 170 ${cx + o + 4} 140" fill="none" stroke="#fff" stroke-width="15" stroke-linecap="round" opacity=".35"/>`,
      )
      .join("");
    // The steam is written before the loaves and seems to rise from behind them, and the small
    // loaf after the large one, which puts it in front. The two ears of grain are one drawing
    // mirrored by `m`: it turns the sign of every distance from `cx` and of the tilt. Each grain
    // lies 15 further out and 22 lower than the last, about the slope of the stalk, so they sit
    // along it.
    return `${sky(W, [
      [0, "#fbe4bf"],
      [0.6, "#f3c586"],
      [1, "#dc9a5c"],
    ])}${glow(cx, 360, 520, "#fffaf0", 0.9)}<rect y="640" width="${W}" height="260" fill="#9a5f3b"/><rect y="640" width="${W}" height="16" fill="#b87748"/><g stroke="#7d4a2d" stroke-width="4" opacity=".5"><path d="M0 730H${W}M0 820H${W}"/></g>
${steam}<ellipse cx="${cx}" cy="700" rx="330" ry="56" fill="#6b3d24" opacity=".5"/><ellipse cx="${cx}" cy="680" rx="320" ry="52" fill="#f6ead6"/>${loaf(cx + 20, 590, 1.15, -4)}${loaf(cx - 60, 690, 0.72, 8)}<g stroke="#d8a13f" stroke-width="7" stroke-linecap="round" fill="#e8b850">${[-1, 1].map((m) => `<path d="M${cx + 230 * m} 780L${cx + 150 * m} 660" fill="none"/>${[0, 1, 2, 3, 4].map((i) => `<ellipse cx="${cx + (148 + i * 15) * m}" cy="${648 + i * 22}" rx="9" ry="17" transform="rotate(${-34 * m} ${cx + (148 + i * 15) * m} ${648 + i * 22})" stroke="none"/>`).join("")}`).join("")}</g>`;
  },
  ride(W, cx) {
    // The road's pale border repeats its upper edge and comes back 18 lower, so the two paths have
    // to be bent together. Their control points at 0.3 and 0.6 of `W` stretch the curve to any
    // width. The wheels stand at -100 and 112 with a radius of 74, and the frame's ends are fixed
    // to the same two centres. The rider comes after the bicycle, and the near leg after the body.
    return `${sky(W, [
      [0, "#ff9a76"],
      [0.4, "#ffc98f"],
      [0.56, "#fff0c9"],
    ])}${glow(cx + 70, 420, 430, "#fffbe3", 1)}<circle cx="${cx + 70}" cy="420" r="84" fill="#fffdf0"/><rect y="480" width="${W}" height="220" fill="#2f8fa8"/>${glints(cx + 70, 488, 690, "#fff3cf", 6, 240, 40)}${hills(
      W,
      [[500, 46, 150, 9, "#d9825f", "#b8614f", 0.5]],
    )
      .replace(/L\d+(\.\d+)? 900Z/, `L${cx - 60} 500L0 900Z`)
      .replace("<path", '<path opacity="0"')}
<path d="M0 690C${W * 0.3} 640 ${W * 0.6} 700 ${W} 650V900H0Z" fill="#3c4a63"/><path d="M0 690C${W * 0.3} 640 ${W * 0.6} 700 ${W} 650V668C${W * 0.6} 718 ${W * 0.3} 658 0 708Z" fill="#f4ead9"/><path d="M0 830C${W * 0.3} 790 ${W * 0.6} 840 ${W} 800" fill="none" stroke="#ffd98a" stroke-width="9" stroke-dasharray="60 44"/>
<g transform="translate(${cx - 10} 760)" stroke-linecap="round" stroke-linejoin="round"><g fill="none" stroke="#15182b" stroke-width="10"><circle cx="-100" cy="0" r="74"/><circle cx="112" cy="0" r="74"/></g><path d="M-100 0L-44 -104H72L4 0ZM-44 -104L4 0M112 0L66 -130H94" fill="none" stroke="#e8434f" stroke-width="11"/><path d="M-66 -116H-20" stroke="#15182b" stroke-width="13"/><path d="M-44 -126C-40 -190 -10 -232 34 -240L70 -214L88 -138" fill="none" stroke="#1d2742" stroke-width="34"/><path d="M-42 -130L22 -86L6 0" fill="none" stroke="#15182b" stroke-width="24"/><circle cx="62" cy="-268" r="29" fill="#15182b"/><path d="M30 -276Q62 -320 94 -272Z" fill="#ffd23f"/></g>`;
  },
  stage(W, cx) {
    // Dark at both sides and light in the middle, from left to right, which makes the strip look
    // like a round fold. It is 1 wider than asked, so the next one overlaps it and no line shows
    // between them.
    const fold = (x: number, w: number, a: string, b: string) => {
      const [d, u] = lin(
        [
          [0, a],
          [0.5, b],
          [1, a],
        ],
        [0, 0, 1, 0],
      );
      return `${d}<rect x="${f(x)}" width="${f(w + 1)}" height="800" fill="${u}"/>`;
    };
    let s = `${sky(W, [
      [0, "#2a0714"],
      [1, "#14030b"],
    ])}`;
    // Nine folds cover a width of 600 and 22 cover 1600; the last one may reach beyond the edge.
    for (let x = 0; x < W; x += 74) s += fold(x, 74, "#5c0f24", "#a81e3c");
    // The upper border is one path that goes to the right edge and comes back in bows of 120.
    // Rounding their number up, to 5 for 600 and 14 for 1600, carries it to the left edge or past
    // it. The cone of light comes before that border, so it seems to fall from behind it, and the
    // bright ellipse on the boards is where it lands.
    return `${s}<path d="M${cx - 40} -20H${cx + 40}L${cx + 250} 800H${cx - 250}Z" fill="#ffe9b8" opacity=".2"/>${glow(cx, 470, 380, "#ffe7b0", 0.55)}<path d="M0 0H${W}V70${Array.from({ length: Math.ceil(W / 120) }, () => "q-60 84 -120 0").join("")}Z" fill="#7a1430"/><path d="M0 790H${W}V900H0Z" fill="#3c1a14"/><ellipse cx="${cx}" cy="822" rx="280" ry="44" fill="#ffdf9e" opacity=".75"/>
<g transform="translate(${cx} 0)"><path d="M0 470V816M-60 822H60" stroke="#d8dbe6" stroke-width="11" stroke-linecap="round"/><rect x="-44" y="290" width="88" height="150" rx="44" fill="#e9ecf5"/><path d="M-44 340H44M-44 366H44M-44 392H44M-22 296V434M0 290V440M22 296V434" stroke="#8d93ab" stroke-width="5"/><rect x="-50" y="404" width="100" height="26" rx="8" fill="#ffcf6b"/><path d="M-30 440H30L16 476H-16Z" fill="#9aa0b8"/></g>`;
  },
  bar(W, cx) {
    // The bottom is fixed at 520, the shelf's height, and the bottle grows upwards: `h` for the
    // body and 68 more for shoulder and neck. It is 44 wide. The label hangs 20 below the
    // shoulder, whatever the height.
    const bottle = (x: number, h: number, c: string) =>
      `<path d="M${x} 520V${520 - h}q0 -24 12 -30v-38h20v38q12 6 12 30v${h}Z" fill="${c}" opacity=".85"/><rect x="${x + 7}" y="${520 - h + 20}" width="30" height="34" fill="#fff" opacity=".35"/>`;
    let s = `${sky(W, [
      [0, "#1a0d33"],
      [0.6, "#42184f"],
      [1, "#180a24"],
    ])}${glow(cx, 220, 480, "#ff5fae", 0.6)}`;
    const r = rnd(5);
    // A bottle every 62 leaves 18 between them. Each takes a number for its height, 90 to 150, and
    // then one for its colour.
    for (let x = 10; x < W - 30; x += 62)
      s += bottle(x, 90 + r() * 60, ["#4fd0c4", "#ffb454", "#7b8dff", "#ff7a8a", "#9fe07a"][Math.floor(r() * 5)]!);
    // The shelf is painted after the bottles and covers the line where they end. The two neon
    // signs are strokes without a fill. The glass comes last: pale and half transparent, with the
    // drink as separate shapes inside it, so the counter and the glow behind it stay visible
    // through it.
    return `${s}<rect y="520" width="${W}" height="14" fill="#7a4a3a"/><path d="M${cx - 150} 170C${cx - 70} 90 ${cx + 70} 90 ${cx + 150} 170" fill="none" stroke="#ff8fd0" stroke-width="11" stroke-linecap="round"/><path d="M${cx - 96} 196a74 74 0 1 0 150 -20a60 60 0 1 1 -150 20Z" fill="none" stroke="#ffe08a" stroke-width="9"/><rect y="700" width="${W}" height="200" fill="#3a1a24"/><rect y="700" width="${W}" height="16" fill="#8a4a3a"/>${glow(cx, 640, 270, "#ffb45e", 0.75)}
<g transform="translate(${cx} 0)"><path d="M-130 520H130L14 652V760H70Q78 780 60 784H-60Q-78 780 -70 760H-14V652Z" fill="#e6f4ff" opacity=".4"/><path d="M-104 548H104L0 640Z" fill="#ff7d5c"/><path d="M-104 548H104L84 566H-84Z" fill="#ffd08a"/><circle cx="70" cy="520" r="32" fill="#ffd23f"/><circle cx="70" cy="520" r="24" fill="#fff0a8"/><path d="M-20 620L60 440" stroke="#fff" stroke-width="6"/></g>`;
  },
  chess(W, cx) {
    let board = "";
    // Six rows of squares down to the viewer. Their edges lie at 610 plus 9 times the square of
    // the row, which is 610, 619, 646, 691, 754, 835 and 934, so each row is deeper than the one
    // before and the last leaves the picture.
    for (let row = 0; row < 6; row++) {
      const y0 = 610 + row * row * 9,
        y1 = 610 + (row + 1) * (row + 1) * 9;
      // The place of the line `i` at the height `y`: a square is 70 wide at 610 and about 206 at
      // 934. As the width grows evenly with `y`, the lines between the columns are straight and
      // run together behind the horizon.
      const at = (i: number, y: number) => f(cx + i * (70 + (y - 610) * 0.42));
      for (let i = -14; i < 14; i++)
        board += `<path d="M${at(i, y0)} ${y0}H${at(i + 1, y0)}L${at(i + 1, y1)} ${y1}H${at(i, y1)}Z" fill="${(i + row) % 2 ? "#2a3350" : "#e8dcc6"}"/>`;
    }
    // The piece is painted as a whole in a light tone, then its right side again in a darker one
    // along the same outline. Its shadow on the board is written before it.
    return `${sky(W, [
      [0, "#0f3d46"],
      [0.6, "#1f6b6b"],
      [1, "#0b2b33"],
    ])}${glow(cx, 380, 520, "#d8f5d0", 0.5)}${board}<ellipse cx="${cx + 20}" cy="796" rx="180" ry="30" fill="#0a1420" opacity=".45"/>
<g transform="translate(${cx} 0)"><path d="M-120 790H120V758Q120 740 96 738C86 650 150 560 132 440C120 360 60 300 -10 280L-6 244L-44 274C-60 300 -74 310 -104 360L-150 440Q-150 474 -120 480Q-84 480 -56 456C-30 452 -16 448 -6 436C-10 520 -90 560 -96 738Q-120 740 -120 758Z" fill="#faf4e6"/><path d="M-10 280C60 300 120 360 132 440C150 560 86 650 96 738Q120 740 120 758V790H40C60 640 92 560 70 430C60 370 36 320 -10 280Z" fill="#cdbfa6"/><circle cx="-52" cy="366" r="9" fill="#2a3350"/><path d="M-134 452q12 6 20 -4" stroke="#2a3350" stroke-width="6" fill="none"/><path d="M-96 738H96" stroke="#b5a588" stroke-width="8"/></g>`;
  },
  mushrooms(W, cx) {
    // The foot is at `x`, `y`, and the cap rises 260 above it at full size. `c` is the light
    // around it, `c2` the cap. The glow lies outside the group and so multiplies by `k` itself.
    const one = (x: number, y: number, k: number, c: string, c2: string) =>
      `${glow(x, y - 130 * k, 210 * k, c, 0.7)}<g transform="translate(${x} ${y}) scale(${k})"><path d="M-26 0C-20 -60 -22 -90 -16 -130H16C22 -90 20 -60 26 0Z" fill="#f2f7ff"/><path d="M-130 -120C-120 -220 -60 -260 0 -260S120 -220 130 -120C80 -96 -80 -96 -130 -120Z" fill="${c2}"/><path d="M-130 -120C-80 -96 80 -96 130 -120C90 -80 -90 -80 -130 -120Z" fill="#fff" opacity=".65"/><g fill="#fff" opacity=".8"><circle cx="-50" cy="-180" r="16"/><circle cx="10" cy="-216" r="13"/><circle cx="64" cy="-160" r="18"/><circle cx="0" cy="-146" r="9"/></g></g>`;
    const r = rnd(23);
    let s = `${sky(W, [
      [0, "#08162e"],
      [0.6, "#0f3a4c"],
      [1, "#0a2a33"],
    ])}`;
    // Dark trunks behind everything, 13 for a width of 600 and 35 for 1600, in two shades by
    // turns. They are narrower in the middle and widen at both ends.
    for (let i = 0; i < (13 * W) / 600; i++) {
      const x = r() * W,
        w = 20 + r() * 44;
      s += `<path d="M${f(x)} 900Q${f(x + 8)} 400 ${f(x - 20)} 0H${f(x + w + 20)}Q${f(x + w - 8)} 400 ${f(x + w + 14)} 900Z" fill="${i % 2 ? "#0b2438" : "#0d2e44"}"/>`;
    }
    // Smaller and more distant ones first, the large one at `cx` last, so its light falls over the
    // others. Those at `cx - 560` and `cx - 800` fill the left side of the wide picture.
    s +=
      one(cx - 190, 760, 0.62, "#5ee6ff", "#2aa7d6") +
      one(cx + 200, 780, 0.8, "#b28bff", "#7a55e0") +
      one(cx - 560, 770, 0.7, "#5ee6ff", "#2aa7d6") +
      one(cx - 800, 800, 0.9, "#ff9ad0", "#d9559c") +
      one(cx, 830, 1.35, "#ff9ad0", "#e0519a");
    // The ground comes after the mushrooms and rises around their feet.
    s += hills(W, [[830, 14, 180, 4, "#0a2b30", "#041417"]]);
    // Floating lights in front of the ground and the caps, half of them greenish and half pink.
    // Five numbers are drawn for each one, in the order in which they stand in the text.
    for (let i = 0; i < (40 * W) / 600; i++)
      s += `<circle cx="${f(r() * W)}" cy="${f(200 + r() * 640)}" r="${f(1.5 + r() * 4)}" fill="${r() > 0.5 ? "#b9fff0" : "#ffd6f0"}" opacity="${f(0.3 + r() * 0.7)}"/>`;
    return `${s}<g transform="translate(${cx + 96} 838)" fill="#061218"><path d="M-16 0Q-18 -54 0 -58Q18 -54 16 0Z"/><circle cy="-72" r="14"/><path d="M-20 -78L0 -118L20 -78Z" fill="#ffcf6b"/></g>`;
  },
  wheel(W, cx) {
    const y = 400;
    // Twelve spokes, 30 degrees apart, all turned by a further 0.13 radians so that none stands
    // exactly level or upright. Their length of 232 is the radius of the rim.
    const spokes = Array.from({ length: 12 }, (_, i) => {
      const a = (i * Math.PI) / 6 + 0.13,
        x2 = Math.cos(a) * 232,
        y2 = Math.sin(a) * 232;
      // A cabin is only moved to the spoke's end and never turned, so it hangs upright wherever it
      // is. Four colours go round three times.
      return `<path d="M0 0L${f(x2)} ${f(y2)}" stroke="#ffe3c4" stroke-width="4" opacity=".8"/><g transform="translate(${f(x2)} ${f(y2)})"><path d="M-24 12a24 24 0 0 1 48 0v10h-48Z" fill="${["#ff6b6b", "#ffd166", "#4fd0c4", "#8f7bff"][i % 4]}"/><rect x="-24" y="22" width="48" height="16" rx="6" fill="#fff4e0"/></g>`;
    }).join("");
    // The legs meet at the hub, whose height `y` they share with the wheel, and are painted before
    // it, so the wheel turns in front of them. Spokes come after the two rings, and the hub covers
    // the point where they cross. The two figures at the railing stand before all of it.
    return `${sky(W, [
      [0, "#2b2a72"],
      [0.4, "#8b4fa0"],
      [0.68, "#ff8f87"],
      [0.84, "#ffd39b"],
    ])}${stars(W, 30, 5, 260)}${glow(cx, 640, 460, "#ffe3a8", 0.7)}${hills(W, [[650, 26, 120, 7, "#6a3a86", "#8a4a8c", 0.9]])}<rect y="690" width="${W}" height="210" fill="#3b2a6b"/>
<path d="M${cx - 12} ${y}L${cx - 130} 730H${cx - 104}L${cx} ${y + 30}L${cx + 104} 730H${cx + 130}L${cx + 12} ${y}Z" fill="#2a1c55"/><g transform="translate(${cx} ${y})"><circle r="232" fill="none" stroke="#fff0d9" stroke-width="10"/><circle r="196" fill="none" stroke="#ffb37a" stroke-width="4"/>${spokes}<circle r="24" fill="#ffd166"/></g><g transform="translate(0 1400) scale(1 -1)" opacity=".16">${glow(cx, 720, 220, "#ffd9a0", 1)}</g>${glints(cx, 736, 890, "#ffc79b", 9, 420, 42)}
<g fill="#1a1138" transform="translate(${cx - 30} 0)"><path d="M-26 740Q-26 668 -8 664Q10 668 10 740ZM26 740Q26 680 42 676Q58 680 58 740Z"/><circle cx="-8" cy="646" r="16"/><circle cx="42" cy="660" r="14"/></g><rect y="736" width="${W}" height="10" fill="#1a1138"/>`;
  },
  post(W, cx) {
    // The envelope lies around its own middle, so the tilt `t` does not move it.
    const letter = (x: number, y: number, k: number, t: number) =>
      `<g transform="translate(${x} ${y}) rotate(${t}) scale(${k})"><rect x="-46" y="-30" width="92" height="60" rx="5" fill="#fffdf6"/><path d="M-44 -28L0 10L44 -28" fill="none" stroke="#d9a9b4" stroke-width="5"/><circle cy="2" r="8" fill="#f0627d"/></g>`;
    // Of the moon only the top is seen: a circle of radius 420 around 960 begins at 540, right
    // where the messenger stands. The craters are placed so that they stay within it. The
    // messenger is built from the back to the front: ears, body, head, cap, then the strap and the
    // bag over the body.
    return `${sky(W, [
      [0, "#10124a"],
      [0.5, "#3a3a9c"],
      [1, "#8f7be0"],
    ])}${stars(W, 90, 11, 860)}${glow(cx - 30, 620, 620, "#fff0c9", 0.55)}<circle cx="${cx - 30}" cy="960" r="420" fill="#fff1cf"/><circle cx="${cx - 200}" cy="700" r="34" fill="#f2dda8"/><circle cx="${cx + 150}" cy="690" r="24" fill="#f2dda8"/><circle cx="${cx + 60}" cy="800" r="44" fill="#f2dda8"/>
<g transform="translate(${cx} 560)"><path d="M-46 -130C-74 -210 -60 -290 -36 -292C-12 -290 -10 -210 -16 -140ZM46 -130C74 -210 60 -290 36 -292C12 -290 10 -210 16 -140Z" fill="#fff"/><path d="M-40 -150C-54 -210 -48 -262 -36 -266C-26 -260 -22 -206 -26 -150ZM40 -150C54 -210 48 -262 36 -266C26 -260 22 -206 26 -150Z" fill="#ffc2d4"/><path d="M-66 20C-80 -40 -50 -70 0 -70S80 -40 66 20Z" fill="#3f63d6"/><ellipse cy="-96" rx="82" ry="68" fill="#fff"/><circle cx="-30" cy="-100" r="9" fill="#2a2147"/><circle cx="30" cy="-100" r="9" fill="#2a2147"/><ellipse cx="-50" cy="-78" rx="13" ry="8" fill="#ffb3c8"/><ellipse cx="50" cy="-78" rx="13" ry="8" fill="#ffb3c8"/><path d="M-8 -82Q0 -70 8 -82" fill="none" stroke="#2a2147" stroke-width="5" stroke-linecap="round"/><path d="M-64 -142Q0 -190 64 -142L70 -126Q0 -156 -70 -126Z" fill="#3f63d6"/><circle cy="-158" r="10" fill="#ffd166"/><path d="M-60 -30L60 30" stroke="#8a4f2d" stroke-width="9"/><rect x="24" y="8" width="86" height="62" rx="10" fill="#b86a3a"/><path d="M24 22Q67 56 110 22" fill="none" stroke="#8a4f2d" stroke-width="6"/></g>
${letter(cx - 190, 360, 0.9, -18)}${letter(cx + 200, 250, 0.75, 16)}${letter(cx - 120, 190, 0.55, 12)}${letter(cx + 170, 470, 0.6, -10)}${letter(cx - 620, 300, 0.7, 14)}`;
  },
  robot(W, cx) {
    // Robot and flower are two groups, and they belong together: the can's spout ends at `cx +
    // 190`, and its drops fall at about `cx + 194` to `cx + 234`, right above the flower at `cx +
    // 216`. Moving only one of the groups lets the water miss. The flower's six petals are one
    // ellipse, turned in steps of 60 degrees around the blossom's middle, which lies 136 above the
    // ground.
    return `${sky(W, [
      [0, "#f7c9a0"],
      [0.5, "#f09a6b"],
      [1, "#c95b43"],
    ])}${glow(cx - 170, 210, 330, "#fff3dc", 0.9)}<circle cx="${cx - 170}" cy="210" r="44" fill="#fffaf0"/><circle cx="${cx + 190}" cy="150" r="20" fill="#ffe4c9"/>${hills(
      W,
      [
        [560, 70, 190, 4, "#d97b56", "#c4603f", 0.7],
        [660, 30, 260, 8, "#c4553c", "#a8432f"],
      ],
    )}<ellipse cx="${cx}" cy="790" rx="230" ry="26" fill="#7a2b22" opacity=".5"/>
<g transform="translate(${cx - 116} 0)"><rect x="-96" y="700" width="192" height="74" rx="37" fill="#3a4258"/><g fill="#8d97b3"><circle cx="-58" cy="737" r="22"/><circle cx="0" cy="737" r="22"/><circle cx="58" cy="737" r="22"/></g><rect x="-78" y="540" width="156" height="170" rx="30" fill="#f6f3ea"/><rect x="-78" y="640" width="156" height="70" rx="26" fill="#dcd6c6"/><rect x="-44" y="580" width="88" height="46" rx="10" fill="#4fd0c4"/><path d="M-20 540V500H20V540Z" fill="#8d97b3"/><rect x="-100" y="372" width="200" height="134" rx="46" fill="#fffdf6"/><rect x="-78" y="396" width="156" height="84" rx="32" fill="#232b42"/><circle cx="-34" cy="436" r="17" fill="#7dfce8"/><circle cx="34" cy="436" r="17" fill="#7dfce8"/><path d="M0 372V336" stroke="#8d97b3" stroke-width="9"/><circle cy="326" r="13" fill="#ff6b5e"/><path d="M76 590L150 620L196 600" fill="none" stroke="#8d97b3" stroke-width="18" stroke-linecap="round" stroke-linejoin="round"/><path d="M180 560H250L262 640H168Z" fill="#5b8cff"/><path d="M260 590L306 566" stroke="#5b8cff" stroke-width="12" stroke-linecap="round"/><g stroke="#bfe9ff" stroke-width="5" stroke-linecap="round"><path d="M310 580l4 30M324 574l8 34M338 572l12 34"/></g></g>
<g transform="translate(${cx + 216} 790)"><path d="M0 0C-6 -60 4 -90 0 -130" stroke="#2f8f4e" stroke-width="9" fill="none"/><path d="M0 -40C-40 -50 -56 -80 -54 -96C-24 -94 -6 -70 0 -40ZM0 -60C30 -66 48 -90 46 -108C20 -104 4 -86 0 -60Z" fill="#4fb96b"/>${[0, 60, 120, 180, 240, 300].map((a) => `<ellipse cy="-24" rx="13" ry="22" transform="translate(0 -136) rotate(${a})" fill="#fff1f5"/>`).join("")}<circle cy="-136" r="14" fill="#ffd166"/></g>`;
  },
  terraces(W, cx) {
    let s = `${sky(W, [
      [0, "#ffd9a3"],
      [0.35, "#ffe9c9"],
      [0.5, "#dff1e4"],
    ])}${glow(cx + 120, 250, 420, "#fffbe6", 1)}<circle cx="${cx + 120}" cy="250" r="62" fill="#fffdf2"/>${hills(W, [
      [390, 80, 180, 5, "#a9cdb8", "#c9e2d0", 0.6],
      [470, 50, 220, 2, "#7fb894", "#a4d0ad", 0.4],
    ])}`;
    // Nine steps from far to near, 48 apart. Their waves get higher and longer towards the viewer,
    // and each has a seed of its own, so no two edges run alike.
    for (let i = 0; i < 9; i++) {
      const line = ridgeLine(500 + i * 48, 22 + i * 2, 150 + i * 16, 31 + i, 0);
      // Steps with an even number are flooded and mirror the light of the sky, the others are
      // green.
      const water = i % 2 === 0;
      // The gradient spans the whole shape down to the bottom edge, but the next step covers all
      // except a narrow strip. Mostly the first part of the stops is seen, which is why the
      // water's bright tone ends at 0.25 already.
      const [d, u] = lin(
        water
          ? [
              [0, "#fff3d6"],
              [0.25, "#b9e0dc"],
              [1, "#7fbfc0"],
            ]
          : [
              [0, "#8fce6b"],
              [1, "#4f9f56"],
            ],
      );
      // The same ridge twice: first as the dark bank, then 9 lower as the field, which leaves a
      // rim of 9 along the edge. `line` gives the same height each time, so the rim is equally
      // wide everywhere.
      s += d + ridge(W, line, "#3f7f45") + ridge(W, (x) => line(x) + 9, u);
    }
    // Farmer and buffalo come after the last step and so stand before all of them. The hat lies
    // over the head, and the animal's horns and legs are strokes over its body.
    return `${s}<g transform="translate(${cx - 90} 0)" fill="#2f3a2a"><path d="M-20 742Q-18 690 2 688Q20 692 20 742Z"/><path d="M-34 684Q2 640 38 684Z" fill="#d8b25a"/><path d="M16 704L66 720" stroke="#2f3a2a" stroke-width="7"/></g><g transform="translate(${cx + 20} 736)" fill="#4a3a30"><path d="M-50 0C-54 -44 -20 -52 20 -50C50 -50 62 -30 56 0Z"/><path d="M50 -40C74 -56 92 -44 92 -24L74 -12ZM76 -50q14 -20 26 -12M64 -52q-4 -22 -16 -20" stroke="#4a3a30" stroke-width="6"/><path d="M-44 -6V24M-26 -6V24M32 -6V24M48 -6V24" stroke="#4a3a30" stroke-width="11"/></g>`;
  },
  meteors(W, cx) {
    // `x`, `y` is the head; the tail goes `l` to the right and 0.62 of that upwards, so one of 240
    // ends 148.8 higher. All streaks thus fall in the same direction.
    const streak = (x: number, y: number, l: number) => {
      // From the upper right to the lower left: invisible at the end of the tail, white at the
      // head.
      const [d, u] = lin(
        [
          [0, "#fff", 0],
          [1, "#fff", 1],
        ],
        [1, 0, 0, 1],
      );
      // The outline itself is a sliver only 3 high at its end. The stroke of 6 in the same
      // gradient gives it its visible thickness.
      return `${d}<path d="M${x} ${y}L${x + l} ${y - l * 0.62}L${x + l} ${y - l * 0.62 - 3}Z" fill="${u}" stroke="${u}" stroke-width="6" stroke-linejoin="round"/><circle cx="${x}" cy="${y}" r="6" fill="#fff"/>`;
    };
    // The hills are written after the streaks and would cover one that came too low. The dome is
    // painted whole and then shaded on its right half; the dark slit comes after both, and the
    // telescope after the slit, so that it looks out of it.
    return `${sky(W, [
      [0, "#04102e"],
      [0.55, "#133a6b"],
      [0.85, "#4f86a8"],
      [1, "#f0c9a0"],
    ])}${stars(W, 150, 28, 700)}${streak(cx - 120, 260, 240)}${streak(cx + 60, 400, 180)}${streak(cx - 200, 470, 120)}${streak(cx + 30, 150, 130)}${streak(cx - 560, 330, 260)}${hills(
      W,
      [
        [730, 40, 180, 6, "#183a5c", "#22506f", 0.6],
        [800, 20, 260, 12, "#0a1c33", "#050e1c"],
      ],
    )}
<g transform="translate(${cx} 0)"><path d="M-130 812V690A130 130 0 0 1 130 690V812Z" fill="#dfe9f5"/><path d="M0 560A130 130 0 0 1 130 690V812H0Z" fill="#a9bdd6"/><path d="M-26 564L-70 700H10L40 566Z" fill="#14233d"/><path d="M-40 690L-96 560L-66 548L-6 676Z" fill="#f4f8ff"/><path d="M-102 564L-60 546L-66 532L-108 550Z" fill="#5b8cff"/><rect x="-140" y="700" width="280" height="18" rx="6" fill="#8ba2c0"/><rect x="60" y="754" width="30" height="58" rx="4" fill="#ffd98a"/></g>`;
  },
  bees(W, cx) {
    // Faces left when not turned. Wings come first and lie behind the body; stripes and head
    // follow. An angle of 160 makes it fly to the right, upside down.
    const bee = (x: number, y: number, k: number, t: number) =>
      `<g transform="translate(${x} ${y}) rotate(${t}) scale(${k})"><ellipse cx="-18" cy="-44" rx="24" ry="44" transform="rotate(-26 -18 -44)" fill="#fff" opacity=".75"/><ellipse cx="20" cy="-44" rx="24" ry="44" transform="rotate(24 20 -44)" fill="#fff" opacity=".75"/><ellipse rx="62" ry="38" fill="#ffc93c"/><path d="M-22 -36Q-14 0 -22 36M6 -38Q14 0 6 38M34 -32Q42 0 34 32" stroke="#3a2418" stroke-width="13" fill="none"/><circle cx="-52" cy="-4" r="24" fill="#3a2418"/><circle cx="-60" cy="-8" r="6" fill="#fff"/></g>`;
    // 18 petals, 20 degrees apart, in two yellows by turns; as the number is even, the alternation
    // has no break where the circle closes.
    const petals = Array.from(
      { length: 18 },
      (_, i) =>
        `<ellipse cy="-196" rx="38" ry="96" transform="rotate(${i * 20})" fill="${i % 2 ? "#ffb52e" : "#ffd24a"}"/>`,
    ).join("");
    const r = rnd(3);
    let seeds = "";
    for (let i = 0; i < 130; i++) {
      // Each seed is turned by the golden angle from the one before and lies at a distance that
      // grows with the square root of its number, which spreads them evenly without visible rows
      // starting at the middle. The last one, 129, is about 125 away and with its radius still
      // inside the disc of 140.
      const a = i * 2.39996,
        d = 11 * Math.sqrt(i);
      // Every third seed is lighter; only the size comes from the generator.
      seeds += `<circle cx="${f(Math.cos(a) * d)}" cy="${f(Math.sin(a) * d)}" r="${f(4 + r() * 2)}" fill="${i % 3 ? "#7a4526" : "#a8653a"}"/>`;
    }
    // The blossom is one group: petals, then the disc over their inner ends, then the seeds. It is
    // written after the stem, which ends hidden behind it. The dashed line between the bees is
    // placed from `cx` by hand and does not follow them.
    return `${sky(W, [
      [0, "#8fd3f5"],
      [0.6, "#d8f1e4"],
      [1, "#9fd48a"],
    ])}${glow(cx - 160, 160, 380, "#fffbe0", 0.95)}${hills(W, [[760, 30, 240, 7, "#7cc46c", "#4f9f52"]])}<path d="M${cx + 20} 900C${cx + 60} 800 ${cx + 30} 700 ${cx + 20} 560" stroke="#3f8f4a" stroke-width="26" fill="none"/><path d="M${cx + 36} 790C${cx + 120} 740 ${cx + 200} 760 ${cx + 240} 800C${cx + 170} 850 ${cx + 90} 840 ${cx + 40} 820Z" fill="#56ad57"/><g transform="translate(${cx + 20} 500)">${petals}<circle r="140" fill="#5b3220"/>${seeds}</g>${bee(cx - 170, 250, 0.95, -14)}${bee(cx + 200, 190, 0.6, 160)}${bee(cx - 560, 380, 0.8, 10)}<path d="M${cx - 100} 268C${cx - 20} 300 ${cx + 10} 200 ${cx + 90} 230" fill="none" stroke="#fff" stroke-width="5" stroke-dasharray="3 17" stroke-linecap="round"/>`;
  },
  sketch(W, cx) {
    // The scribble ends at `cx - 4` and 540, and that is where the pencil's group is placed with
    // its tip at 0. The turn of 38 degrees goes around the tip, so it stays on the line at any
    // angle. Whoever changes the end of the line has to move the pencil too. Twelve ruled lines,
    // 74 apart, reach from 70 to 884.
    return `${sky(W, [
      [0, "#fdf7ea"],
      [1, "#efe2c8"],
    ])}<g stroke="#d9c9a8" stroke-width="3" opacity=".6">${Array.from({ length: 12 }, (_, i) => `<path d="M0 ${70 + i * 74}H${W}"/>`).join("")}</g><path d="M${cx - 200} 620C${cx - 260} 420 ${cx - 150} 300 ${cx - 40} 330C${cx + 50} 200 ${cx + 190} 250 ${cx + 150} 370C${cx + 250} 420 ${cx + 200} 560 ${cx + 90} 530C${cx + 60} 620 ${cx - 60} 620 ${cx - 70} 520C${cx - 80} 440 ${cx + 20} 420 ${cx + 50} 480C${cx + 66} 520 ${cx + 30} 560 ${cx - 4} 540" fill="none" stroke="#27324f" stroke-width="13" stroke-linecap="round"/><circle cx="${cx + 102}" cy="330" r="9" fill="#27324f"/>
<g transform="translate(${cx - 4} 540) rotate(38)"><path d="M0 0L-22 -66H22Z" fill="#f3d2a4"/><path d="M0 0L-8 -24H8Z" fill="#27324f"/><rect x="-22" y="-330" width="44" height="266" fill="#ffb52e"/><rect x="-22" y="-330" width="15" height="266" fill="#ffd06b"/><rect x="7" y="-330" width="15" height="266" fill="#e08f1f"/><rect x="-22" y="-356" width="44" height="28" fill="#b9c2cf"/><rect x="-22" y="-392" width="44" height="38" rx="10" fill="#ff7d8f"/></g><path d="M${cx - 210} 800H${cx + 170}" stroke="#27324f" stroke-width="8" stroke-linecap="round" opacity=".25"/>`;
  },
  goose(W, cx) {
    const colours = ["#f6b26b", "#7fc8c2", "#f28f8f", "#f7d774", "#9fb4e8"];
    let town = "";
    // Starts less than one house, at most 150, left of the edge, and in such a way that a wall
    // always falls on `cx`: at 1060 the remainder is 10, the first house begins at -140 and the
    // ninth at 1060.
    for (let i = 0, x = (cx % 150) - 150; x < W; i++, x += 150) {
      // Heights vary without a generator: the remainders give 470, 523, 486 and so on, always the
      // same and always below 560.
      const top = 470 + ((i * 53) % 90);
      town += `<path d="M${x} 760V${top}L${x + 75} ${top - 70}L${x + 150} ${top}V760Z" fill="${colours[i % 5]}"/><path d="M${x - 6} ${top + 6}L${x + 75} ${top - 76}L${x + 156} ${top + 6}L${x + 146} ${top + 14}L${x + 75} ${top - 54}L${x + 4} ${top + 14}Z" fill="#b5533f"/>`;
      // Four windows a house, measured from its own roof line `top`, so they move up and down with
      // it.
      for (const [a, b] of [
        [28, 40],
        [88, 40],
        [28, 120],
        [88, 120],
      ] as const)
        town += `<rect x="${x + a}" y="${top + b}" width="34" height="46" rx="4" fill="#fff7e0" opacity=".85"/>`;
    }
    // The string of pennants hangs in bows over the whole width; `first` chooses the colour to
    // begin with.
    const flags = (y: number, dip: number, first: number) =>
      Array.from({ length: Math.ceil(W / 62) + 1 }, (_, i) => {
        // The squared sine is 0 at both edges and at each third of the width, and largest in
        // between. That makes three bows at any width, sinking from `y` to `y + dip`.
        const at = (x: number) => y + dip * Math.sin((x / W) * Math.PI * 3) ** 2;
        const x = i * 62;
        // Rope and pennant ask the same function for their heights, so the cloth hangs on the
        // rope. The tip lies 52 below it. One piece is 62 wide, and one more than needed is drawn
        // at the right edge.
        return `<path d="M${x} ${f(at(x))}L${x + 62} ${f(at(x + 62))}" stroke="#fff" stroke-width="4"/><path d="M${x + 8} ${f(at(x + 8))}L${x + 50} ${f(at(x + 50))}L${x + 30} ${f(at(x + 30) + 52)}Z" fill="${["#ff6b6b", "#ffd166", "#4fb0e8"][(i + first) % 3]}"/>`;
      }).join("");
    // The town stands on a ground line at 760, and the square painted from 740 on covers the foot
    // of its walls. The goose comes after its pedestal: legs and feet first, then body and wing,
    // then the neck as one thick stroke in the body's colour, which hides the joint. Beak, eye and
    // hat follow, and the sash with its medal lies over all of it.
    return `${sky(W, [
      [0, "#5bb4ee"],
      [0.5, "#bfe6f7"],
      [0.75, "#fff3d9"],
    ])}${glow(cx - 190, 180, 360, "#fffbe0", 0.9)}${cloud(cx + 230, 250, 0.6, "#fff", 0.9)}${cloud(cx - 700, 210, 0.8, "#fff", 0.9)}${town}${flags(96, 60, 0)}
<rect y="740" width="${W}" height="160" fill="#d9c3a0"/><rect y="740" width="${W}" height="12" fill="#c2a67c"/>
<g transform="translate(${cx} 0)"><ellipse cx="6" cy="852" rx="210" ry="18" fill="#8a6a48" opacity=".35"/><path d="M-170 848V782H180V848Z" fill="#a8553f"/><path d="M-190 786V762H200V786Z" fill="#c96a4d"/>
<path d="M-26 762V716M50 762V716" stroke="#f08a2c" stroke-width="15"/><path d="M-66 764Q-40 740 -14 764ZM10 764Q36 740 62 764Z" fill="#f08a2c"/>
<path d="M-128 610C-122 520 -40 512 40 520C110 526 160 500 208 452C222 540 196 640 126 690C50 738 -130 726 -128 610Z" fill="#fffdf8"/><path d="M-10 560C60 548 130 560 176 530C166 620 100 672 30 664C-20 656 -46 600 -10 560Z" fill="#e6e9f0"/>
<path d="M-76 620C-132 520 -52 440 -82 330" fill="none" stroke="#fffdf8" stroke-width="70" stroke-linecap="round"/><ellipse cx="-92" cy="316" rx="58" ry="48" fill="#fffdf8"/>
<path d="M-136 298L-214 322Q-216 338 -200 340L-134 344Q-122 320 -136 298Z" fill="#f59a32"/><path d="M-206 330L-134 326" stroke="#c96f16" stroke-width="5"/><circle cx="-104" cy="304" r="9" fill="#26304a"/><circle cx="-107" cy="301" r="3" fill="#fff"/>
<path d="M-150 274L-38 262L-42 240L-148 252Z" fill="#26304a"/><path d="M-128 252L-138 158L-60 150L-58 244Z" fill="#26304a"/><path d="M-130 232L-58 224L-59 244L-128 252Z" fill="#e8505b"/>
<path d="M-118 556C-60 590 20 640 54 712L98 702C70 620 -10 556 -92 520Z" fill="#d9343f"/><circle cx="-70" cy="570" r="27" fill="#ffc83d"/><circle cx="-70" cy="570" r="17" fill="#f0a81e"/></g>`;
  },
  bus(W, cx) {
    // Drawn around the middle of the face, from the ears and horns forward to muzzle and eyes.
    const spots = (x: number, y: number) =>
      `<g transform="translate(${x} ${y})"><path d="M-66 -30C-96 -50 -112 -30 -108 -14C-92 -6 -74 -10 -62 -18ZM66 -30C96 -50 112 -30 108 -14C92 -6 74 -10 62 -18Z" fill="#f0e3d6"/><path d="M-46 -62C-64 -84 -56 -100 -44 -106C-44 -88 -36 -78 -26 -72ZM46 -62C64 -84 56 -100 44 -106C44 -88 36 -78 26 -72Z" fill="#e6d3b0"/><path d="M-58 -44C-54 -84 54 -84 58 -44C62 10 50 70 0 76C-50 70 -62 10 -58 -44Z" fill="#fffaf2"/><path d="M10 -74C50 -78 64 -40 58 -6C36 6 12 -18 10 -74Z" fill="#4a3a3a"/><ellipse cy="44" rx="48" ry="36" fill="#f7b8b0"/><ellipse cx="-18" cy="42" rx="7" ry="9" fill="#b5696a"/><ellipse cx="18" cy="42" rx="7" ry="9" fill="#b5696a"/><path d="M-20 62Q0 74 20 62" fill="none" stroke="#b5696a" stroke-width="5" stroke-linecap="round"/><circle cx="-28" cy="-20" r="9" fill="#2b2230"/><circle cx="30" cy="-20" r="9" fill="#fff"/><circle cx="30" cy="-20" r="7" fill="#2b2230"/></g>`;
    // All windows share height and upper edge; only the place and the width differ.
    const window = (x: number, w: number) => `<rect x="${x}" y="506" width="${w}" height="84" rx="14" fill="#cdeef5"/>`;
    // The shoulders end at 590, exactly at the windows' lower edge, so the passengers seem to be
    // cut off by the frame.
    const head = (x: number, colour: string) =>
      `<path d="M${x - 26} 590Q${x - 24} 560 ${x} 558Q${x + 24} 560 ${x + 26} 590Z" fill="${colour}"/><circle cx="${x}" cy="540" r="19" fill="#f2c7a2"/><path d="M${x - 20} 538Q${x} 506 ${x + 20} 538Q${x} 526 ${x - 20} 538Z" fill="#5b3a30"/>`;
    // Inside the bus's group the order is body, luggage, panes, then passengers. The large
    // passenger belongs to the widest pane, which goes from -40 to 110 with its middle at 35, and
    // so its face is set at 36. The wheels come last and cover the lower edge of the body, each
    // around the height of 770 at which the body ends.
    return `${sky(W, [
      [0, "#f7a072"],
      [0.4, "#ffd08a"],
      [0.65, "#fff0c4"],
    ])}${glow(cx + 130, 250, 420, "#fffbe2", 0.95)}<circle cx="${cx + 130}" cy="250" r="62" fill="#fffdf0"/>${cloud(cx - 220, 300, 0.5, "#fff", 0.7)}${cloud(cx - 760, 220, 0.7, "#fff", 0.7)}
${hills(W, [
  [520, 50, 260, 5, "#c9cf7c", "#a8bf66"],
  [600, 40, 200, 11, "#9dbb5a", "#6f9c4a"],
  [700, 16, 320, 3, "#7fa84d", "#4f8440"],
])}<path d="M0 770H${W}V850H0Z" fill="#8c7a68"/><path d="M0 770H${W}V778H0ZM0 842H${W}V850H0Z" fill="#d9c9a8"/><path d="M0 810H${W}" stroke="#f3e6c4" stroke-width="6" stroke-dasharray="44 34"/>
<g transform="translate(${cx} 0)"><ellipse cx="0" cy="800" rx="270" ry="15" fill="#4a3a2c" opacity=".4"/><path d="M-250 770V520Q-250 452 -176 452H196Q244 452 250 530L258 640V770Z" fill="#2f9c95"/><path d="M-250 650H258V770H-250Z" fill="#fff3d9"/><path d="M-250 644H258V658H-250Z" fill="#e8604c"/>
<path d="M-196 452V424H150V452Z" fill="#237a75"/><rect x="-176" y="388" width="88" height="40" rx="7" fill="#b8643c"/><rect x="-74" y="376" width="64" height="52" rx="7" fill="#e0a04a"/><path d="M-132 388V376H-116V388" fill="none" stroke="#7a3f24" stroke-width="6"/><path d="M-42 376V428" stroke="#a86f24" stroke-width="7"/>
${window(-232, 84)}${window(-136, 84)}${window(-40, 150)}<path d="M126 506H206Q228 506 232 540L236 590H126Z" fill="#cdeef5"/>${head(-190, "#5b6cd0")}${head(-94, "#d9606a")}${head(184, "#34405e")}
<path d="M-30 590C-20 550 90 550 100 590Z" fill="#fffaf2"/>${spots(36, 560)}<circle cx="36" cy="660" r="17" fill="#ffc83d"/><path d="M4 630Q36 656 68 630" fill="none" stroke="#c9403a" stroke-width="10"/>
<rect x="226" y="690" width="32" height="24" rx="8" fill="#ffe08a"/><rect x="-250" y="744" width="514" height="20" rx="8" fill="#8a97a3"/>${[-150, 150].map((x) => `<circle cx="${x}" cy="770" r="46" fill="#2c2a33"/><circle cx="${x}" cy="770" r="21" fill="#d9dde2"/>`).join("")}</g>`;
  },
  phone(W, cx) {
    // Stands on `y` and is scaled from there. `who` is put in after the lit pane and before the
    // bars, so the caller is seen behind the glass. The glow is outside the group and uses `k`
    // itself.
    const booth = (x: number, y: number, k: number, who: string) =>
      `${glow(x, y - 150 * k, 330 * k, "#ffd98a", 0.75)}<g transform="translate(${x} ${y}) scale(${k})"><ellipse cy="2" rx="110" ry="14" fill="#0d1030" opacity=".5"/><path d="M-84 0V-300Q0 -346 84 -300V0Z" fill="#d93a45"/><path d="M-84 -300Q0 -346 84 -300V-268H-84Z" fill="#b52a38"/><rect x="-62" y="-296" width="124" height="20" rx="4" fill="#fff3d0"/><rect x="-64" y="-256" width="128" height="238" rx="4" fill="#ffe6a6"/>${who}<path d="M-22 -256V-18M22 -256V-18M-64 -208H64M-64 -160H64M-64 -112H64M-64 -64H64" stroke="#d93a45" stroke-width="6"/><rect x="-92" y="-12" width="184" height="14" rx="4" fill="#8f1f2d"/></g>`;
    // `turn` is 1 or -1 and mirrors the figure, so the two callers can face different ways. It is
    // drawn in the booth's coordinates, with its lower edge at -18 like the pane's.
    const person = (turn: number, coat: string) =>
      `<g transform="scale(${turn} 1)"><path d="M-40 -18C-44 -110 -30 -140 4 -142C36 -140 44 -110 42 -18Z" fill="${coat}"/><circle cx="4" cy="-172" r="28" fill="#3a2438"/><path d="M34 -186L40 -150" stroke="#1f2340" stroke-width="12" stroke-linecap="round"/><path d="M10 -120L38 -148" stroke="${coat}" stroke-width="18" stroke-linecap="round"/></g>`;
    const r = rnd(12);
    let snow = "";
    for (let i = 0; i < (70 * W) / 600; i++)
      snow += `<circle cx="${f(r() * W)}" cy="${f(r() * 860)}" r="${f(1.5 + r() * 4)}" fill="#fff" opacity="${f(0.25 + r() * 0.6)}"/>`;
    // The places of the near and the far booth. The line between them starts and ends at these
    // same places, so booths and line move together. Its heights fit the roofs: the near roof
    // rises about 323 times 1.1 above 824, to 469, and the far one 323 times 0.36 above 636, to
    // 520.
    const [ax, bx] = [cx + 70, cx - 170];
    // The line with its heart is painted before both booths. The far booth comes before the nearer
    // snow bank and the near booth after it, which puts the bank between them, and the flakes fall
    // in front of everything.
    return `${sky(W, [
      [0, "#1c1f5e"],
      [0.45, "#5a4aa6"],
      [0.7, "#d98ab0"],
      [0.85, "#ffc9a8"],
    ])}${stars(W, 50, 16, 380)}${hills(W, [
      [560, 60, 210, 9, "#5a4a96", "#7a62a8", 0.5],
      [640, 44, 260, 4, "#d9d3f2", "#a59cd6"],
    ])}<path d="M${ax} 470C${ax} 390 ${cx + 60} 360 ${cx - 30} 330C${cx - 170} 240 ${cx - 120} 140 ${cx - 30} 212C${cx + 60} 140 ${cx + 110} 240 ${cx - 30} 330C${cx - 120} 370 ${bx} 420 ${bx} 520" fill="none" stroke="#ffe6f0" stroke-width="6" stroke-linejoin="round" opacity=".9"/>
${booth(bx, 636, 0.36, person(-1, "#4a5fb0"))}${hills(W, [[800, 20, 280, 13, "#f4f1ff", "#bdb4e6"]])}${booth(ax, 824, 1.1, person(1, "#3f7f8c"))}${snow}`;
  },
  manor(W, cx) {
    // Both wings are in one outline, mirrored around 0; `k` alone tells how far away it is.
    const bat = (x: number, y: number, k: number) =>
      `<path transform="translate(${x} ${y}) scale(${k})" d="M0 8C-8 -6 -16 -10 -24 -4C-40 -22 -62 -22 -80 -6C-62 -8 -54 2 -50 14C-40 4 -30 6 -24 18C-16 12 -8 14 0 26C8 14 16 12 24 18C30 6 40 4 50 14C54 2 62 -8 80 -6C62 -22 40 -22 24 -4C16 -10 8 -6 0 8Z" fill="#0d0a24"/>`;
    const note = (x: number, y: number, k: number, t: number) =>
      `<g transform="translate(${x} ${y}) rotate(${t}) scale(${k})" fill="#ffe08a"><ellipse rx="15" ry="11" transform="rotate(-20)"/><path d="M9 -4V-66Q34 -60 36 -34Q26 -46 15 -46V0Z"/></g>`;
    // `lit` is off unless asked for, so a call without it makes a dark window.
    const window = (x: number, y: number, lit = false) =>
      `<path d="M${x - 17} ${y + 56}V${y + 14}Q${x} ${y - 14} ${x + 17} ${y + 14}V${y + 56}Z" fill="${lit ? "#ffd868" : "#2c2458"}"/><path d="M${x} ${y}V${y + 56}M${x - 17} ${y + 28}H${x + 17}" stroke="#14102e" stroke-width="5"/>`;
    // The house is a group, turned by 2 degrees to the left around its foot. Just one window is
    // lit, high in the tower, and its glow stands outside that group, placed by hand in the
    // picture's coordinates: it has to be moved when house or window move. The notes start near
    // that window and get larger as they rise, from 0.8 to 1.25. The bare tree is three strokes of
    // decreasing width, so the branches get thinner outwards.
    return `${sky(W, [
      [0, "#0e0b2e"],
      [0.5, "#2f2466"],
      [0.8, "#6b4a92"],
      [1, "#a06a9c"],
    ])}${stars(W, 60, 23, 480)}${glow(cx - 90, 290, 430, "#d9f2c4", 0.6)}<circle cx="${cx - 90}" cy="290" r="150" fill="#eefadb"/><circle cx="${cx - 140}" cy="250" r="24" fill="#d3e8bd"/><circle cx="${cx - 50}" cy="350" r="34" fill="#d3e8bd"/><circle cx="${cx - 20}" cy="220" r="14" fill="#d3e8bd"/>
${hills(W, [[700, 40, 230, 6, "#3a2c70", "#2a1f58", 0.4]])}<path d="M${cx - 420} 900C${cx - 260} 880 ${cx - 190} 740 ${cx - 60} 726H${cx + 150}C${cx + 250} 740 ${cx + 300} 860 ${cx + 520} 900Z" fill="#14102e"/>
<path d="M${cx - 10} 900C${cx + 40} 850 ${cx - 30} 810 ${cx + 22} 730H${cx + 52}C${cx + 20} 810 ${cx + 110} 850 ${cx + 90} 900Z" fill="#4a3a80"/>
<g transform="translate(${cx + 40} 730) rotate(-2)"><path d="M-110 4L-118 -170H120L110 4Z" fill="#1b1540"/><path d="M-140 -164L-104 -250H104L142 -164Z" fill="#0f0b28"/><path d="M-96 -168L-104 -350H-20L-24 -168Z" fill="#1f1848"/><path d="M-122 -344L-64 -462L0 -344Z" fill="#0f0b28"/><path d="M-64 -462V-500L-34 -488L-64 -476" fill="#0f0b28" stroke="#0f0b28" stroke-width="5"/><path d="M66 -246V-304H96V-246Z" fill="#14102e"/>${window(-62, -320, true)}${window(-70, -130)}${window(-8, -232)}${window(74, -130)}<path d="M-14 4V-70Q10 -98 34 -70V4Z" fill="#0a0720"/><circle cx="24" cy="-34" r="4" fill="#ffd868"/></g>${glow(cx - 20, 434, 130, "#ffd868", 0.85)}
${note(cx + 50, 400, 0.8, 10)}${note(cx + 120, 330, 1, -12)}${note(cx + 190, 240, 1.25, 14)}
<g fill="none" stroke="#0d0a24" stroke-linecap="round" transform="translate(${cx - 230} 0)"><path d="M0 880C10 800 -14 740 4 650" stroke-width="26"/><path d="M2 730C-30 690 -60 690 -76 630M0 690C30 640 60 640 66 580M4 650C-6 600 -30 580 -30 520M4 650C16 610 20 590 14 540" stroke-width="11"/><path d="M-56 680L-92 676M50 632L90 640M-24 566L-56 548" stroke-width="7"/></g>
${bat(cx + 170, 150, 0.7)}${bat(cx - 150, 150, 0.55)}${bat(cx - 30, 100, 0.4)}${bat(cx - 640, 260, 0.8)}`;
  },
  cassette(W, cx) {
    // Five stripes, each 46 lower than the last and 47 wide, so they overlap by 1 and no
    // background shows between them. They start at -60 and end at `W + 80`, which keeps their ends
    // out of sight, while the bend in the middle follows `cx`.
    const stripes = ["#ff8a5c", "#ffb84d", "#ffe08a", "#4fc4b8", "#3a7fb8"]
      .map(
        (colour, i) =>
          `<path d="M-60 ${720 + i * 46}C${cx - 260} ${560 + i * 46} ${cx - 120} ${880 + i * 46} ${cx + 120} ${700 + i * 46}S${W - 80} ${560 + i * 46} ${W + 80} ${660 + i * 46}" fill="none" stroke="${colour}" stroke-width="47"/>`,
      )
      .join("");
    // The height of 10 is the middle of the dark window in the cassette, which goes from -42 to
    // 62. Six teeth point inwards, 60 degrees apart.
    const reel = (x: number) =>
      `<g transform="translate(${x} 10)"><circle r="46" fill="#2a2238"/><circle r="30" fill="#fffaf0"/>${Array.from({ length: 6 }, (_, i) => `<rect x="-5" y="-30" width="10" height="13" fill="#2a2238" transform="rotate(${i * 60})"/>`).join("")}<circle r="13" fill="#2a2238"/></g>`;
    // The loose tape comes before the cassette, so it seems to hang out from behind it. The
    // cassette is one group, turned by 9 degrees, in which shadow, case, label and window lie on
    // top of each other. The two reels are the same drawing at -84 and 84, equally far from the
    // middle.
    return `${sky(W, [
      [0, "#5a3f8f"],
      [0.6, "#e0699a"],
      [1, "#ffb07a"],
    ])}${glow(cx, 360, 560, "#ffe3c9", 0.55)}${stripes}
<path d="M${cx + 130} 520C${cx + 210} 640 ${cx + 60} 700 ${cx + 130} 770S${cx + 260} 800 ${cx + 210} 900" fill="none" stroke="#3a2a3a" stroke-width="13"/>
<g transform="translate(${cx} 380) rotate(-9)"><rect x="-236" y="-142" width="480" height="306" rx="26" fill="#2a1a40" opacity=".35"/><rect x="-242" y="-156" width="484" height="306" rx="26" fill="#34405e"/><rect x="-242" y="-156" width="484" height="306" rx="26" fill="none" stroke="#5c6c94" stroke-width="6"/><rect x="-204" y="-126" width="408" height="206" rx="16" fill="#fff6e0"/><path d="M-204 36H204V64Q204 80 188 80H-188Q-204 80 -204 64Z" fill="#ff6b6b"/><path d="M-204 14H204V36H-204Z" fill="#ffc83d"/>
<path d="M-120 -92H150M-120 -66H90" stroke="#c9b48f" stroke-width="5" stroke-linecap="round"/><path d="M-186 -106H-152Q-138 -106 -138 -94Q-138 -84 -148 -82Q-134 -80 -134 -66Q-134 -52 -152 -52H-186Z" fill="#34405e"/><path d="M-172 -95V-86H-158Q-152 -90 -158 -95ZM-172 -75V-63H-156Q-148 -69 -156 -75Z" fill="#fff6e0"/><path d="M170 -66C140 -86 150 -108 170 -94C190 -108 200 -86 170 -66Z" fill="#e8505b"/>
<rect x="-136" y="-42" width="272" height="104" rx="52" fill="#4a3a58"/><rect x="-44" y="-22" width="88" height="64" rx="8" fill="#8fd0e0"/><path d="M-44 42V4Q-10 -14 -6 42Z" fill="#3a2a3a"/>${reel(-84)}${reel(84)}<path d="M-150 150L-128 100H128L150 150Z" fill="#232c44"/>${[-90, -40, 40, 90].map((x) => `<circle cx="${x}" cy="128" r="8" fill="#8d97b3"/>`).join("")}${[-222, 222].map((x) => `<circle cx="${x}" cy="-136" r="7" fill="#8d97b3"/><circle cx="${x}" cy="130" r="7" fill="#8d97b3"/>`).join("")}</g>`;
  },
  tuba(W, cx) {
    // Two heads with one beam between them; `t` turns and `k` scales the whole note around the
    // left head.
    const note = (x: number, y: number, k: number, t: number) =>
      `<g transform="translate(${x} ${y}) rotate(${t}) scale(${k})" fill="#fff6d9"><ellipse rx="17" ry="13" transform="rotate(-20)"/><ellipse cx="52" cy="-10" rx="17" ry="13" transform="rotate(-20 52 -10)"/><path d="M11 -4V-78L68 -90V-14H60V-66L19 -58V0Z"/></g>`;
    // Each neighbour is drawn around the middle of a window and ends at 52, where the sill begins.
    // A new one has to keep to that height, or it floats above the sill or sticks out below it.
    const neighbours = [
      `<path d="M-30 52Q-28 10 0 8Q28 10 30 52Z" fill="#7a4f9c"/><circle cy="-14" r="21" fill="#f2c7a2"/><path d="M-22 -16Q0 -52 22 -16Q0 -28 -22 -16Z" fill="#e6e6f0"/><path d="M-32 40L-40 0L-22 -12M32 40L40 0L22 -12" fill="none" stroke="#f2c7a2" stroke-width="10" stroke-linecap="round" stroke-linejoin="round"/>`,
      `<path d="M-32 52C-40 20 -24 4 0 4S40 20 32 52Z" fill="#2f2a3a"/><path d="M-26 -10L-24 -42L-8 -28H8L24 -42L26 -10C26 12 -26 12 -26 -10Z" fill="#2f2a3a"/><circle cx="-10" cy="-10" r="5" fill="#ffe08a"/><circle cx="10" cy="-10" r="5" fill="#ffe08a"/>`,
      `<path d="M-30 52Q-28 10 0 8Q28 10 30 52Z" fill="#d9606a"/><circle cy="-14" r="21" fill="#c98f6a"/><path d="M-22 -10Q-24 -40 0 -40T22 -10Q14 -26 0 -26T-22 -10Z" fill="#2b2230"/><path d="M-26 30L-46 -20M26 30L46 -20" stroke="#c98f6a" stroke-width="10" stroke-linecap="round"/><path d="M-8 -4Q0 4 8 -4" fill="none" stroke="#6b3a2a" stroke-width="4"/>`,
      `<path d="M-14 52L-18 18H18L14 52Z" fill="#c96a4d"/><path d="M0 18C-30 4 -30 -24 -14 -34C-10 -16 -2 -10 0 18C2 -20 16 -34 26 -34C32 -10 20 10 0 18Z" fill="#4fa86b"/>`,
    ];
    // Frame, pane, neighbour and sill in this order, so the sill lies in front of whoever looks
    // out.
    const window = (x: number, y: number, who: string, lit = "#ffdf94") =>
      `<g transform="translate(${x} ${y})"><rect x="-58" y="-70" width="116" height="130" rx="6" fill="#fff6e6"/><rect x="-48" y="-60" width="96" height="112" rx="3" fill="${lit}"/>${who}<rect x="-68" y="52" width="136" height="14" rx="4" fill="#fff6e6"/></g>`;
    const lefts = [cx - 190, cx, cx + 190];
    const rows = [600, 780]
      .flatMap((y, row) =>
        lefts.map((x, i) => window(x, y, neighbours[(row * 2 + i + 1) % 4]!, (row + i) % 2 ? "#9fd6e0" : "#ffdf94")),
      )
      .join("");
    // `gold` is the definition and `fill` the reference to it; the tubes use the latter for their
    // strokes, the bell for its area.
    const [gold, fill] = lin(
      [
        [0, "#fff0a8"],
        [0.5, "#f2b632"],
        [1, "#b87414"],
      ],
      [0, 0, 1, 1],
    );
    // Houses in the distance, 124 wide and 130 apart. Their heights come from a remainder and not
    // from a generator: 430, 501, 442 and so on.
    const far = Array.from(
      { length: Math.ceil(W / 130) },
      (_, i) =>
        `<rect x="${i * 130 - 20}" y="${430 + ((i * 71) % 130)}" width="124" height="500" fill="${i % 2 ? "#6a5aa8" : "#5a4c98"}"/>`,
    ).join("");
    // The front of the house is 584 wide around `cx` and has a place for three windows a row. In
    // the upper row only the outer two come from `window`; the one in the middle is drawn by hand,
    // larger and empty, for the player. The player follows after the glow, with the tubes over the
    // body and the dark mouth of the bell over its end.
    return `${sky(W, [
      [0, "#3a3a8c"],
      [0.4, "#a06ab8"],
      [0.75, "#ffab8f"],
    ])}${stars(W, 34, 27, 260)}${far}
<rect x="${cx - 292}" y="330" width="584" height="600" fill="#e0765a"/><path d="M${cx - 310} 334V306H${cx + 310}V334Z" fill="#b5503f"/>${Array.from({ length: 26 }, (_, i) => `<rect x="${cx - 280 + ((i * 137) % 540)}" y="${350 + ((i * 89) % 540)}" width="34" height="10" rx="3" fill="#c9614a"/>`).join("")}
${window(lefts[0]!, 420, neighbours[3]!, "#9fd6e0")}${window(lefts[2]!, 420, neighbours[0]!)}${rows}
<g transform="translate(${cx} 420)"><rect x="-66" y="-80" width="132" height="146" rx="6" fill="#fff6e6"/><rect x="-56" y="-70" width="112" height="128" rx="3" fill="#ffe9b0"/></g>${glow(cx, 330, 240, "#fff0b8", 0.7)}
${gold}<g transform="translate(${cx} 400)"><path d="M-34 60C-36 10 30 10 34 60Z" fill="#34405e"/><circle cx="-26" cy="-8" r="24" fill="#f2c7a2"/><path d="M-50 -12Q-30 -50 -4 -20Q-26 -26 -50 -12Z" fill="#5b3a30"/><path d="M22 40C-30 46 -30 -10 6 -10C44 -10 44 40 12 40" fill="none" stroke="${fill}" stroke-width="15"/><path d="M20 36C70 20 50 -60 58 -110" fill="none" stroke="${fill}" stroke-width="20"/><path d="M40 -96C44 -140 10 -190 -40 -206L156 -232C110 -196 78 -150 76 -98Z" fill="${fill}"/><ellipse cx="58" cy="-219" rx="100" ry="25" transform="rotate(-8 58 -219)" fill="#8a5210"/><ellipse cx="58" cy="-221" rx="100" ry="25" transform="rotate(-8 58 -221)" fill="none" stroke="#ffe38a" stroke-width="7"/><path d="M-6 -4L10 0" stroke="#b87414" stroke-width="9" stroke-linecap="round"/></g>
${note(cx - 30, 130, 0.9, -14)}${note(cx + 130, 90, 1.1, 10)}${note(cx - 180, 200, 0.7, 8)}${note(cx + 220, 210, 0.75, 20)}`;
  },
} satisfies Record<string, Scene>;

/**
 * Taken from the table itself, so a new scene needs no other entry to be accepted by `drawScene`,
 * and a name that is not in the table does not compile.
 */
export type SceneName = keyof typeof scenes;

/** A whole picture, `W` wide and 900 high, with its subject at `cx`. */
export function drawScene(name: SceneName, W: number, cx: number): string {
  // View box and size are the same, so one unit is one pixel until somebody scales the picture.
  // Whatever a scene draws beyond the edges is cut off here, which is what lets the scenes start
  // and end their shapes outside.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${W} ${H}" width="${W}" height="${H}">${scenes[name](W, cx)}</svg>`;
}
