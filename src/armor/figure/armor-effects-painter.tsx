/*
 * Paints the moving light over the plates in layers whose order matters: halos, plate lines, scan
 * bands, the core and last the ring of the intro. The pose's weights blend the looks of the
 * stances, so a transition needs no code of its own, and the flash levels of the model's hits
 * brighten single plates on top of that. Plate parts are placed by platePlacement, so halo, line
 * and scan follow a plate that flies off. The core is built from paths around its own middle and
 * is then moved to the chest.
 */
import { black, type Color, mixColors, white, withOpacity } from "../../base/color.ts";
import { cubicBezier, easeOut } from "../../toolkit/curves.ts";
import { Painter } from "../../toolkit/painter.tsx";
import type { FpItem, FpMode } from "../armor-vocabulary.ts";
import { armorFigureGeometry, plateOrder } from "./armor-figure-geometry.ts";
import type { ArmorFigureModel, PlateHit } from "./armor-figure-model.ts";
import { glowColors, haloColors, mixByWeights, translucent, whiteWithOpacity } from "./figure-colors.ts";
import type { ArmorFigureLayout } from "./figure-layout.ts";
import {
  at,
  circle,
  drawSoft,
  enterFigure,
  fill,
  fillGradient,
  grown,
  lazy,
  linearGradient,
  Patch,
  type Pen,
  pathOf,
  radialGradient,
  stroke,
} from "./figure-pen.tsx";
import { type FigurePictures, type Picture, picturesFor } from "./figure-pictures.tsx";
import { type FigurePose, poseBlend } from "./figure-pose.ts";
import {
  clamp,
  corePulse,
  coreRevealLevel,
  figureClock,
  introRingProgress,
  noiseFlicker,
  plateFlashLevel,
  platePlacement,
} from "./figure-timing.ts";
import { boundsOf } from "./outline.ts";
import { shieldPaintsFor } from "./shield-paints.tsx";

/** The light of the armor: the plates' lines, what the reads of sites do to them, and the core. */
export function ArmorEffectsPainter({ model, layout }: { model: ArmorFigureModel; layout: ArmorFigureLayout }) {
  return <Painter inputs={[model, layout]} repaint={model.effectsRepaint} paint={(pen) => paint(pen, model, layout)} />;
}

function paint(pen: Pen, model: ArmorFigureModel, layout: ArmorFigureLayout): void {
  // enterFigure has to run before any painting, because the code below uses the figure's own
  // coordinates; what it returns also selects the pictures.
  const pictures = picturesFor(model, enterFigure(pen, layout));
  const pose = model.currentPose;
  for (const item of plateOrder) paintHalo(pen, pictures, model, pose, item);
  for (const item of plateOrder) paintLine(pen, model, pose, item);
  if (model.motionLevel === 2) {
    for (const hit of model.hits) if (hit.mode === "unify") paintScan(pen, model, pose, hit);
  }
  paintCore(pen, model, pose, pictures.pixelsPerUnit);
  const ring = introRingProgress(model);
  if (ring === null) return;
  // The ring's radius grows from 7.2 to 84 units and its line from 0.84 to 9.8, while the opacity
  // falls from 0.95 to 0.
  const size = 0.6 + 6.4 * easeOut(ring);
  stroke(pen, circle(200, 197, 12 * size), 1.4 * size, 0xff8fb0ff, 0.95 * (1 - easeOut(ring)));
}

/** How much of the armor protects: none where it is off or shows the real device. */
const wornOf = ({ off, real }: FigurePose): number => 1 - (off + real);

const FLASH_WIDTH = 9;

function paintHalo(pen: Pen, pictures: FigurePictures, model: ArmorFigureModel, pose: FigurePose, item: FpItem): void {
  const { offset, presence } = platePlacement(model, pose, item, true);
  const flash = plateFlashLevel(model, item, 750, 0.18);
  const rest = poseBlend(pose, 0.4, 0.75, 0, 0);
  // A flash lifts the halo from its resting strength towards that of worn armor. In the std pose a
  // flash of 0.5 gives 0.4 + (1 - 0.4) * 0.5 = 0.7, before presence. Where the armor is off or
  // real both ends are 0, so a flash adds no halo.
  const strength = (rest + (wornOf(pose) - rest) * flash) * presence;
  if (strength <= 0.004) return;
  const closed = pose.strict;
  at(pen, offset, () => {
    for (const mode of ["noise", "unify"] as const) {
      // The three widths divide this share among them: with a flash of 0.2 and strict at 0.5 they
      // get 0.4, 0.4 and 0.2 of it. The weight of the mode "pass" gets no halo.
      const share = strength * pose.plates[item][mode];
      // A halo between two widths is a mixture of both.
      pictures.draw(pen, haloPicture(item, mode, 4.6), share * (1 - flash) * (1 - closed));
      pictures.draw(pen, haloPicture(item, mode, 5.6), share * (1 - flash) * closed);
      pictures.draw(pen, haloPicture(item, mode, FLASH_WIDTH), share * flash);
    }
  });
}

function haloPicture(item: FpItem, mode: FpMode, width: number): Picture {
  const { glow } = armorFigureGeometry().plates[item];
  // Half the line's width lies outside its path. The picture's own bounds add 6.3 more, three
  // times the softness of 2.1, to leave room for the blurred edge.
  const bounds = grown(boundsOf(glow), width / 2);
  // The name has to contain all that changes the drawing, or two different halos would share one
  // name.
  return {
    name: `halo ${item} ${mode} ${width}`,
    bounds: grown(bounds, 6.3),
    draw: (pen) => drawSoft(pen, bounds, 2.1, (pen) => stroke(pen, pathOf(glow), width, haloColors[mode])),
  };
}

function paintLine(pen: Pen, model: ArmorFigureModel, pose: FigurePose, item: FpItem): void {
  const path = pathOf(armorFigureGeometry().plates[item].glow);
  const plate = pose.plates[item];
  // Where a plate is missing, a read lights up the gap.
  const breach = plateFlashLevel(model, item, 1000, 0.15);
  if (breach > 0) {
    // Drawn without the plate's offset and before the early return below, so the gap lights up at
    // the seat even when the plate itself is out of sight. A fully attached plate gives an opacity
    // of 0.
    stroke(pen, path, 0.7 + 0.8 * breach, mixColors(0xff1a202b, 0xffc0262d, breach), 1 - plate.attached);
  }
  const { offset, presence } = platePlacement(model, pose, item, true);
  const shown = presence * (1 - pose.real);
  if (shown <= 0.004) return;
  const worn = wornOf(pose);
  const flash = plateFlashLevel(model, item, 750, 0.18);
  const dark = mixColors(mixByWeights(plate, glowColors), 0xff272c35, clamp(1 - worn));
  const width = poseBlend(pose, 1, 1.25, 1, 1);
  at(pen, offset, () => {
    stroke(pen, path, 2.5, 0xff010204, shown);
    // Only the noise part flickers: at a flicker level of 0.6 a worn plate that is all noise drops
    // to 0.6 of its opacity, one that is half noise only to 0.8.
    const opacity = shown * (1 - plate.noise * worn * (1 - noiseFlicker(model)));
    // At full flash the line is white and 2.2 wide, which still leaves a dark rim of the 2.5 wide
    // line beneath it.
    stroke(pen, path, width + (2.2 - width) * flash, mixColors(dark, white, flash), opacity);
    const dots = plate.noise * worn * shown;
    if (dots > 0.01) marchDots(pen, path, model, (230 / 255) * dots);
  });
}

/** Dots that march along the light of a plate: dashes without a length, of which only the round ends are seen. */
function marchDots(pen: Pen, path: Path2D, model: ArmorFigureModel, opacity: number): void {
  // Dashes of length zero show only with round line caps; with butt caps nothing would appear.
  pen.setLineDash([0, 5.5]);
  // The dots advance 11 units in 1300 ms, which is two periods of the pattern. The remainder by
  // 5.5 jumps back by whole periods, so the wrap can't be seen.
  pen.lineDashOffset = -((figureClock(model) / 1300) * 11) % 5.5;
  stroke(pen, path, 1.44, whiteWithOpacity(opacity));
  // Without this reset, later strokes with the same pen would be dotted too.
  pen.setLineDash([]);
}

const scanBand = lazy(() =>
  linearGradient(0, 0, 16, 0, [
    [0, 0x00a5f3fc],
    [0.5, 0xcce6fdff],
    [1, 0x00a5f3fc],
  ]),
);
const scanCurve = cubicBezier(0.4, 0, 0.2, 1);

/** A band of light that sweeps over a plate which has answered with the identity's value. */
function paintScan(pen: Pen, model: ArmorFigureModel, pose: FigurePose, hit: PlateHit): void {
  const progress = (model.clock - hit.effectiveStart) / 620;
  const { offset, presence } = platePlacement(model, pose, hit.item, false);
  // Progress is negative while the hit still travels from its chip, and reaches 1 after 620 ms,
  // well before the model forgets the hit.
  if (progress < 0 || progress >= 1 || presence <= 0.004) return;
  const { outline, bounds } = armorFigureGeometry().plates[hit.item];
  const { left, top, right, bottom } = bounds;
  at(pen, offset, () => {
    // The clip is set before the translation, as the outline is in the plate's coordinates and
    // must not move with the band.
    pen.clip(pathOf(outline));
    // The band starts and ends just out of sight: on a plate 50 units wide its left edge moves
    // from 16 before the plate to 16 past its right side.
    pen.translate(left - 16 + (right - left + 32) * scanCurve(progress), top);
    const band = new Path2D();
    band.rect(0, 0, 16, bottom - top);
    fillGradient(pen, band, scanBand(), presence);
  });
}

function paintCore(pen: Pen, model: ArmorFigureModel, pose: FigurePose, pixelsPerUnit: number): void {
  const reveal = coreRevealLevel(model);
  if (reveal <= 0) return;
  at(pen, [200, 197], () => {
    pen.scale(1.38, 1.38);
    if (reveal >= 0.996) {
      drawCore(pen, model, pose);
      return;
    }
    // Faded in as one picture, or the parts of the core would show through each other.
    const whole = new Patch({ left: -60, top: -60, right: 60, bottom: 60 }, 1.38 * pixelsPerUnit);
    // The patch has 1.38 times the pixels per unit because the pen is already scaled by 1.38. It
    // reaches 60 units from the middle, room for the glow's radius of 36, which strict widens to
    // 54 before the pulse.
    drawCore(whole.pen, model, pose);
    whole.drawTo(pen, reveal);
  });
}

const hexagon = new Path2D("M0,-17 L14.7,-8.5 L14.7,8.5 L0,17 L-14.7,8.5 L-14.7,-8.5 Z");
const hexagonLight = new Path2D("M-14.7,8.5 L0,17 L14.7,8.5");
const segments = (() => {
  const path = new Path2D();
  // Both angles belong to points about 14 units from the middle, so each segment spans about 38
  // degrees. With one every 60 degrees, gaps of about 22 degrees remain, one of them at the very
  // top.
  const start = Math.atan2(-13.2, -4.6);
  const sweep = Math.atan2(-13.2, 4.6) - start;
  for (let k = 0; k < 6; k++) {
    const from = start + ((60 * k + 30) * Math.PI) / 180;
    // Without this move the arc would be joined to the previous one by a straight line.
    path.moveTo(14 * Math.cos(from), 14 * Math.sin(from));
    path.arc(0, 0, 14, from, from + sweep);
  }
  return path;
})();
const ticks = (() => {
  const path = new Path2D();
  for (let k = 0; k < 6; k++) {
    // Starts straight up and goes clockwise, which puts each tick in front of a gap between two
    // segments.
    const [x, y] = [Math.sin((k * Math.PI) / 3), -Math.cos((k * Math.PI) / 3)];
    path.moveTo(22.5 * x, 22.5 * y);
    path.lineTo(19 * x, 19 * y);
  }
  return path;
})();
const sphere = circle(0, 0, 6.6);
const orbit = (from: number, to: number): Path2D => {
  const path = new Path2D();
  path.ellipse(0, 0, 12, 4.2, (-22 * Math.PI) / 180, from, to);
  return path;
};
const orbitBehind = orbit(Math.PI, 2 * Math.PI);
const orbitInFront = orbit(0, Math.PI);
const wholeOrbit = orbit(0, 2 * Math.PI);

const alarmGlow = lazy(() =>
  radialGradient(0, 0, 26, [
    [0, translucent(0xfdba74, 230)],
    [0.35, translucent(0xea580c, 89)],
    [1, 0x00ea580c],
  ]),
);
const alarmSphere = lazy(() =>
  radialGradient(-1.28, -1.79, 8.96, [
    [0, 0xffffd7b0],
    [0.4, 0xfff97316],
    [1, 0xff7c2d12],
  ]),
);

/** The reactor on the chest, around its own middle. */
function drawCore(pen: Pen, model: ArmorFigureModel, pose: FigurePose): void {
  const { strict, off, real } = pose;
  const worn = wornOf(pose);
  const paints = shieldPaintsFor(model.accent);
  fill(pen, hexagon, 0xff010205);
  stroke(pen, hexagon, 1.2, black);
  stroke(pen, hexagonLight, 0.6, translucent(0x5a6478, 128));
  const segmentColors: Record<"std" | "strict" | "off" | "real", Color> = {
    std: withOpacity(paints.coreTint, 0.9),
    strict: withOpacity(paints.coreStrictTint, 0.9),
    off: withOpacity(0xff2a303b, 0.9),
    real: translucent(0xc2410c, 179),
  };
  // Round caps would lengthen each segment by 0.8 at both ends and narrow the gaps, so they are
  // switched off for this stroke and restored after it.
  pen.lineCap = "butt";
  stroke(pen, segments, 1.6, mixByWeights(pose, segmentColors));
  pen.lineCap = "round";
  if (worn > 0) {
    const { opacity, scale } = corePulse(model, strict > 0.5 ? 3200 : 4200);
    const size = (1 + 0.5 * strict) * scale;
    pen.save();
    // Scaling the pen instead of the circle makes the gradient grow along with its edge.
    pen.scale(size, size);
    fillGradient(pen, circle(0, 0, 36), paints.coreGlow, opacity * worn);
    pen.restore();
  }
  fillGradient(pen, circle(0, 0, 26), alarmGlow(), 0.7 * real);
  // The orbit passes behind the sphere at the top and before it at the bottom.
  stroke(pen, orbitBehind, 0.5, paints.orbitTint, 0.35 * worn);
  fillGradient(pen, sphere, paints.coreSphere, worn);
  stroke(pen, orbitInFront, 0.7, 0xff7fe9ff, 0.8 * worn);
  if (strict > 0) {
    stroke(pen, circle(0, 0, 20.5), 0.5, paints.ringTint, 0.55 * strict);
    pen.lineCap = "butt";
    stroke(pen, ticks, 1.1, 0xffc9d8ff, strict);
    pen.lineCap = "round";
  }
  if (off > 0) {
    // Painted over the shining sphere, which fades with worn at the same time, so the two
    // cross-fade during a transition.
    fill(pen, sphere, 0xff141820, off);
    stroke(pen, sphere, 0.7, 0xff262c37, off);
    stroke(pen, wholeOrbit, 1, 0xff232831, off);
  }
  if (real > 0) {
    fillGradient(pen, circle(0, 0, 6.4), alarmSphere(), real);
    const { opacity, scale } = corePulse(model, 2600);
    stroke(pen, circle(0, 0, 20 * scale), 0.9 * scale, 0xfffb923c, real * opacity);
  }
}
