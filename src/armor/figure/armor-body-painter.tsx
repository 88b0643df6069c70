import { black, type Color, white } from "../../base/color.ts";
import { Painter } from "../../toolkit/painter.tsx";
import { type ArmorStance, type FpItem, type FpMode, fpModes } from "../armor-vocabulary.ts";
import {
  type ArmorFixedPart,
  armorFigureGeometry,
  type PartShape,
  type PlatePiece,
  type PlateShape,
  plateOrder,
} from "./armor-figure-geometry.ts";
import type { ArmorFigureModel } from "./armor-figure-model.ts";
import { haloColors, translucent } from "./figure-colors.ts";
import type { ArmorFigureLayout } from "./figure-layout.ts";
import {
  at,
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
  unitRectMatrix,
} from "./figure-pen.tsx";
import { type FigurePictures, type Picture, picturesFor } from "./figure-pictures.tsx";
import { armorTier, type FigurePose, poseBlend } from "./figure-pose.ts";
import { platePlacement } from "./figure-timing.ts";
import type { Bounds, Point } from "./outline.ts";
import { type ShieldPaints, shieldPaintsFor } from "./shield-paints.tsx";

/**
 * The lowest layer: the body, the sockets in it, the plates, and the air and the ground around them.
 *
 * Each part is drawn once as it is worn and once as it hovers over the real device. On the way from one to the other
 * both pictures are seen.
 */
export function ArmorBodyPainter({ model, layout }: { model: ArmorFigureModel; layout: ArmorFigureLayout }) {
  return <Painter inputs={[model, layout]} repaint={model.baseRepaint} paint={(pen) => paint(pen, model, layout)} />;
}

/** From the back to the front. */
const stack: readonly (FpItem | ArmorFixedPart)[] = [
  ...(["media", "ua", "hints", "webgl", "screen", "housing", "abs"] as const),
  ...(["fonts", "hw", "tz", "lang", "rtc", "canvas", "audio"] as const),
];

function paint(pen: Pen, model: ArmorFigureModel, layout: ArmorFigureLayout): void {
  const pictures = picturesFor(model, enterFigure(pen, layout));
  const pose = model.currentPose;
  const parts = stack.map((part) => ({ part, ...placementOf(part, model, pose) })).filter((p) => p.presence > 0.004);
  for (const { part, offset, presence } of parts) {
    const shadow = 0.8 * presence * (1 - 0.74 * pose.real);
    at(pen, [offset[0] + 1.4, offset[1] + 2.6], () => pictures.draw(pen, shadowPicture(part), shadow));
  }
  // A plate's new look takes time to draw: while the figure moves, each frame draws at most two.
  let left = model.isChangingPose ? 2 : Number.POSITIVE_INFINITY;
  const isReady = (picture: Picture) => pictures.has(picture) || left-- > 0;
  for (const { part, offset, presence } of parts) {
    at(pen, offset, () => paintPart(pen, pictures, part, pose, presence, isReady));
  }
  if (!layout.isBust) fadeLegs(pen);
  // What lies behind the plates comes last, or it would fade with them.
  pen.globalCompositeOperation = "destination-over";
  const stance = stances.find((name) => pose[name] === 1);
  if (stance) pictures.draw(pen, backgroundPicture(pictures, pose, stance, layout.isBust));
  else paintBackground(pen, pictures, pose, layout.isBust);
  pen.globalCompositeOperation = "source-over";
}

function placementOf(part: FpItem | ArmorFixedPart, model: ArmorFigureModel, pose: FigurePose) {
  if (part === "housing" || part === "abs") return { offset: [0, 0] as Point, presence: 1 };
  return platePlacement(model, pose, part, false);
}

function paintPart(
  pen: Pen,
  pictures: FigurePictures,
  part: FpItem | ArmorFixedPart,
  pose: FigurePose,
  presence: number,
  isReady: (picture: Picture) => boolean,
): void {
  const { real } = pose;
  const ghost = ghostPicture(part);
  const isGhost = real > 0 && isReady(ghost);
  if (real < 1) {
    const wanted = wornPicture(part, armorTier(pose), modeOf(part, pose));
    const worn = isReady(wanted) ? wanted : (allWornPictures(part).find((old) => pictures.has(old)) ?? wanted);
    // Plate and ghost together are as opaque as the plate is while its ghost isn't drawn yet: no flicker.
    const opacity = isGhost ? (1 - real) / (1 - GHOST_OPACITY * real) : 1 - (1 - GHOST_OPACITY) * real;
    pictures.draw(pen, worn, presence * opacity);
  }
  if (isGhost) pictures.draw(pen, ghost, presence * real);
}

/** Fades the legs out towards the ground. */
function fadeLegs(pen: Pen): void {
  const { left, top, right, bottom } = VIEW_BOX;
  pen.save();
  pen.beginPath();
  pen.rect(left, 398, right - left, bottom - 398);
  pen.clip();
  pen.globalCompositeOperation = "destination-in";
  pen.fillStyle = legFade();
  // Beyond the clip, or its half-covered edge would show as a line.
  pen.fillRect(left, top, right - left, bottom - top);
  pen.restore();
}

/** Holds the plates wherever they fly. */
const VIEW_BOX: Bounds = { left: -60, top: -60, right: 460, bottom: 520 };
const legFade = lazy(() =>
  linearGradient(0, 398, 0, 448, [
    [0, black],
    [1, 0x00000000],
  ]),
);

const stances = ["std", "strict", "off", "real"] as const satisfies ArmorStance[];

/** Everything behind the plates, as it is at rest. */
function backgroundPicture(pictures: FigurePictures, pose: FigurePose, stance: ArmorStance, isBust: boolean): Picture {
  return {
    name: `background ${stance} ${isBust}`,
    bounds: { left: -15, top: -10, right: 415, bottom: 456 },
    draw(pen) {
      pen.globalCompositeOperation = "destination-over";
      paintBackground(pen, pictures, pose, isBust);
    },
  };
}

/** From the front to the back. */
function paintBackground(pen: Pen, pictures: FigurePictures, pose: FigurePose, isBust: boolean): void {
  const paints = shieldPaintsFor(pictures.accent);
  const glow = poseBlend(pose, 0.28, 0.55, 0.06, 0.28);
  pictures.drawBetween(pen, bodyPicture(0, isBust), bodyPicture(1, isBust), pose.real);
  pictures.draw(pen, bodyGlow("ghost", 0xff9db0e0, isBust), glow * pose.real);
  pictures.draw(pen, bodyGlow("worn", paints.bodyGlowTint, isBust), glow * (1 - pose.real));
  pictures.draw(pen, groundPicture(paints));
  pictures.draw(pen, airPicture(paints), poseBlend(pose, 0.8, 1, 0.18, 0.35));
}

function groundPicture({ floor, floorLine }: ShieldPaints): Picture {
  const bounds = { left: -15, top: 424, right: 415, bottom: 456 };
  return {
    name: "ground",
    bounds,
    draw(pen) {
      fillEllipse(pen, bounds, floor);
      pen.strokeStyle = floorLine;
      pen.lineWidth = 0.8;
      pen.stroke(new Path2D("M30,440 L370,440"));
    },
  };
}

function airPicture({ aura }: ShieldPaints): Picture {
  const bounds = { left: -15, top: -10, right: 415, bottom: 440 };
  return { name: "air", bounds, draw: (pen) => fillEllipse(pen, bounds, aura) };
}

/** Fills a box with a gradient that is made for a circle of radius 1. */
function fillEllipse(pen: Pen, bounds: Bounds, gradient: CanvasGradient): void {
  pen.save();
  pen.transform(...unitRectMatrix(bounds));
  pen.translate(0.5, 0.5);
  pen.scale(0.5, 0.5);
  pen.fillStyle = gradient;
  pen.fillRect(-1, -1, 2, 2);
  pen.restore();
}

function bodyGlow(name: string, color: Color, isBust: boolean): Picture {
  const { body, bodyBounds } = armorFigureGeometry();
  return {
    name: `body glow ${name} ${isBust}`,
    bounds: grown(bodyBounds, 18),
    draw(pen) {
      drawSoft(pen, bodyBounds, 5, (pen) => stroke(pen, pathOf(body), 4, color));
      if (!isBust) fadeLegs(pen);
    },
  };
}

/** The body with its sockets. `real` is 1 for the real device, which shows through the armor. */
function bodyPicture(real: 0 | 1, isBust: boolean): Picture {
  const { body, bodyBounds, ribs, plates } = armorFigureGeometry();
  return {
    name: `body ${real} ${isBust}`,
    // The sockets of helmet and shoulders lie around the body.
    bounds: { left: 33, top: 1, right: 367, bottom: 455 },
    draw(pen) {
      pen.lineJoin = "miter";
      const path = pathOf(body);
      if (real) fill(pen, path, 0xff586a93);
      else {
        pen.save();
        pen.clip(path);
        pen.transform(...unitRectMatrix(bodyBounds));
        pen.fillStyle = bodyGradient();
        pen.fillRect(0, 0, 1, 1);
        pen.restore();
      }
      pen.imageSmoothingQuality = "medium";
      pen.globalAlpha = real ? 0.22 : 1;
      pen.fillStyle = latticeShader();
      pen.fill(path);
      pen.globalAlpha = 1;
      stroke(pen, path, real ? 1.2 : 0.8, real ? translucent(0xb7c6ea, 140) : translucent(0x8fa6ff, 41));
      if (!real) stroke(pen, pathOf(ribs), 1.1, 0xff030508);
      pen.lineJoin = "round";
      for (const item of plateOrder) drawSocket(pen, plates[item], real);
      if (!isBust) fadeLegs(pen);
    },
  };
}

const bodyGradient = lazy(() =>
  radialGradient(0.38, 0.22, 0.9, [
    [0, 0xff1f2738],
    [0.55, 0xff0e121b],
    [1, 0xff07090d],
  ]),
);

/** The honeycomb on the body. */
const latticeShader = lazy(() => {
  const tile = new OffscreenCanvas(35, 60);
  const pen = tile.getContext("2d")!;
  pen.scale(35 / 3.464, 10);
  const cell = "M0,1 L1.732,0 L3.464,1 M1.732,4 L0,3 M1.732,4 L3.464,3 M0,1 L0,3 M3.464,1 L3.464,3 M1.732,4 L1.732,6";
  stroke(pen, new Path2D(cell), 0.5, 0xff2c374d);
  const pattern = pen.createPattern(tile, "repeat")!;
  pattern.setTransform(new DOMMatrix().scale(0.11381714285714284, 0.115));
  return pattern;
});

function drawSocket(pen: Pen, { outline, glow, perimeterMarks }: PlateShape, real: 0 | 1): void {
  const path = pathOf(outline);
  fill(pen, path, translucent(0x010204, real ? 20 : 153));
  stroke(pen, path, 0.8, real ? translucent(0x6f80a8, 51) : 0xff2a3242);
  pen.save();
  pen.clip(path);
  if (!real) at(pen, [0.9, 1.2], () => stroke(pen, path, 3.2, translucent(black, 217)));
  at(pen, [-0.8, -1], () => stroke(pen, path, 1.2, 0xff5b6780, (89 / 255) * (real ? 0.15 : 1)));
  pen.restore();
  if (real) return;
  stroke(pen, pathOf(glow), 2.4, 0xff020305);
  stroke(pen, pathOf(glow), 0.7, 0xff1a202b);
  const clip = new Path2D();
  clip.roundRect(-3, -1.2, 6, 2.4, 0.6);
  for (const mark of perimeterMarks) {
    at(pen, mark.at, () => {
      pen.rotate(mark.angle);
      fill(pen, clip, 0xff141924);
      stroke(pen, clip, 0.6, 0xff2e3748);
    });
  }
}

function shadowPicture(part: FpItem | ArmorFixedPart): Picture {
  const { outline, bounds } = shapeOf(part);
  return {
    name: `shadow ${part}`,
    bounds: grown(bounds, 7),
    draw: (pen) => drawSoft(pen, bounds, 2.2, (pen) => fill(pen, pathOf(outline), black)),
  };
}

type Tier = ReturnType<typeof armorTier>;

const metals: Readonly<Record<Tier, { readonly colors: readonly [Color, Color, Color]; readonly highlight: Color }>> = {
  0: { colors: [0xff7a8394, 0xff3d434e, 0xff181b22], highlight: 0xffe4ecfa },
  1: { colors: [0xff808a9c, 0xff3d434e, 0xff181b22], highlight: 0xfff2f6ff },
  2: { colors: [0xff4c525d, 0xff2c3038, 0xff15171c], highlight: 0xff6a717e },
};

/** A plate in its metal, with a breath of the colour that says how its item is handled. */
function wornPicture(part: FpItem | ArmorFixedPart, tier: Tier, mode: FpMode): Picture {
  const { pieces, outline, bounds, shade } = shapeOf(part);
  return {
    name: `${part} ${tier} ${mode}`,
    bounds: grown(bounds, 2),
    draw(pen) {
      for (const piece of pieces) drawPiece(pen, piece, tier, 0);
      fill(pen, pathOf(shade), 0xff03050a, 92 / 255);
      if (part !== "housing" && part !== "abs") engrave(pen, armorFigureGeometry().plates[part]);
      if (mode !== "pass") fill(pen, pathOf(outline), haloColors[mode], 0.03);
      stroke(pen, pathOf(outline), 0.6, translucent(0x04060a, 191));
    },
  };
}

function allWornPictures(part: FpItem | ArmorFixedPart): Picture[] {
  return ([0, 1, 2] as const).flatMap((tier) => fpModes.map((mode) => wornPicture(part, tier, mode)));
}

/** The mode in whose colour a plate shines: "pass" for one that doesn't. */
function modeOf(part: FpItem | ArmorFixedPart, pose: FigurePose): FpMode {
  if (part === "housing" || part === "abs" || armorTier(pose) === 2) return "pass";
  const { noise, unify } = pose.plates[part];
  return noise > 0.5 ? "noise" : unify > 0.5 ? "unify" : "pass";
}

/** The opacity of plates that hover over the real device. */
const GHOST_OPACITY = 0.26;

/** A plate that hovers over the real device: one sees through it. */
function ghostPicture(part: FpItem | ArmorFixedPart): Picture {
  const { pieces, outline, bounds } = shapeOf(part);
  return {
    name: `${part} ghost`,
    bounds: grown(bounds, 2),
    draw(pen) {
      for (const piece of pieces) drawPiece(pen, piece, 0, 1);
      stroke(pen, pathOf(outline), 1, translucent(0xb4c2e0, 97));
    },
  };
}

function shapeOf(part: FpItem | ArmorFixedPart): PartShape {
  const { plates, fixedParts } = armorFigureGeometry();
  return part === "housing" || part === "abs" ? fixedParts[part] : plates[part];
}

function engrave(pen: Pen, { rim, details }: PlateShape): void {
  if (rim) fill(pen, pathOf(rim), 0xff020306);
  if (!details) return;
  stroke(pen, pathOf(details), 0.9, 0xff07090d);
  at(pen, [0.6, 0.8], () => stroke(pen, pathOf(details), 0.7, translucent(white, 18)));
}

function drawPiece(pen: Pen, piece: PlatePiece, tier: Tier, real: 0 | 1): void {
  const { highlight } = metals[tier];
  const path = pathOf(piece.outline);
  const { bounds, lit, halfLit, shadowed } = piece;
  fillGradient(pen, path, pieceGradientFor(piece, tier), real ? GHOST_OPACITY : 1);
  const strength = real ? 0.35 : 1;
  const shade = (89 / 255) * strength;
  const edges = new Patch(bounds, pen.getTransform().a);
  drawSoft(edges.pen, bounds, 1.6, (pen) => stroke(pen, path, 4.4, black, 0.7 * shade));
  drawSoft(edges.pen, bounds, 2.2, (pen) => stroke(pen, pathOf(shadowed), 6, black, shade));
  at(edges.pen, [0.8, 0.9], () =>
    drawSoft(edges.pen, bounds, 0.9, (pen) => {
      stroke(pen, pathOf(lit), 2.4, highlight, 0.9 * strength);
      stroke(pen, pathOf(halfLit), 2.2, highlight, 0.5 * strength);
    }),
  );
  stroke(edges.pen, pathOf(lit), 0.9, highlight, 0.425 * strength);
  // Not with a clip: that cuts pictures along whole pixels, and the edges would be jagged.
  edges.pen.globalCompositeOperation = "destination-in";
  fill(edges.pen, path, black);
  edges.drawTo(pen);
}

function pieceGradientFor({ bounds }: PlatePiece, tier: Tier): CanvasGradient {
  const { left, top, right, bottom } = bounds;
  const x = (share: number) => left + share * (right - left);
  const [light, middle, dark] = metals[tier].colors;
  return linearGradient(x(0.2), top, x(0.45), bottom, [
    [0, light],
    [0.42, middle],
    [1, dark],
  ]);
}
