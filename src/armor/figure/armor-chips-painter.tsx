/*
 * Draws the leader lines and chip boxes, then, on top, the reads that are on their way or have
 * just arrived. A hit's effectiveStart splits its life in two: before it a spark runs along the
 * leader to the plate, and from then on sparks or rings spread from the leader's first point.
 * Nothing is kept between frames, since all positions follow from the model's clock and its hits.
 */
import { mixColors, white } from "../../base/color.ts";
import { randomSource } from "../../kit/art/random-source.ts";
import { cubicBezier } from "../../toolkit/curves.ts";
import { Painter } from "../../toolkit/painter.tsx";
import type { ArmorFigureModel, PlateHit } from "./armor-figure-model.ts";
import { HIT_TRAVEL_MS } from "./armor-figure-model.ts";
import { translucent } from "./figure-colors.ts";
import { type ArmorFigureLayout, CHIP_HEIGHT, type ChipLayout } from "./figure-layout.ts";
import { circle, drawSoft, fill, type Pen, stroke } from "./figure-pen.tsx";
import { clamp, plateFlashLevel } from "./figure-timing.ts";
import { type Contour, distance, lengthOf, pointAt } from "./outline.ts";

/** The lines from the plates to the chips beside the figure, and the reads that travel along them. */
export function ArmorChipsPainter({ model, layout }: { model: ArmorFigureModel; layout: ArmorFigureLayout }) {
  return <Painter inputs={[model, layout]} repaint={model.chipsRepaint} paint={(pen) => paint(pen, model, layout)} />;
}

function paint(pen: Pen, model: ArmorFigureModel, { chips, chipWidth }: ArmorFigureLayout): void {
  pen.lineJoin = "round";
  for (const [item, { leader, left, centreY }] of chips) {
    const line = new Path2D();
    for (const [x, y] of leader) line.lineTo(x, y);
    const light = plateFlashLevel(model, item, 1000, 0.15);
    stroke(pen, line, 1, mixColors(translucent(0xb4c2e0, 66), translucent(0xb4c2e0, 230), light));
    stroke(pen, circle(...leader[0]!, 1.8), 0.9, translucent(0xc8d3ee, 89));
    const box = new Path2D();
    box.roundRect(left, centreY - CHIP_HEIGHT / 2, chipWidth, CHIP_HEIGHT, 7);
    fill(pen, box, white, (26 / 255) * plateFlashLevel(model, item, 900, 0.2));
  }
  if (model.motionLevel < 2) return;
  for (const hit of model.hits) {
    // A hit whose item has no chip in this layout draws nothing here.
    const chip = chips.get(hit.item);
    if (chip && model.clock < hit.effectiveStart) paintTravel(pen, model.clock - hit.hitTime, chip);
    else if (chip) paintLanding(pen, model.clock - hit.effectiveStart, hit, chip);
  }
}

const departure = cubicBezier(0.45, 0, 0.85, 0.6);
const burst = cubicBezier(0.2, 0.7, 0.3, 1);

/** A spark on its way from the chip to the plate. */
function paintTravel(pen: Pen, age: number, { leader }: ChipLayout): void {
  // The leader starts at the plate, so it is reversed to let the distance count from the chip.
  const way: Contour = { points: leader.toReversed(), closed: false };
  const passed = departure(age / HIT_TRAVEL_MS) * lengthOf(way);
  const [x, y] = pointAt(way, passed);
  // The spark fades in along the first segment of its way: 5 units into one of 20 units it has an
  // opacity of 0.25.
  const opacity = clamp(passed / distance(way.points[0]!, way.points[1]!));
  const box = { left: x - 3.4, top: y - 3.4, right: x + 3.4, bottom: y + 3.4 };
  drawSoft(pen, box, 3, (pen) => fill(pen, circle(x, y, 3.4), white, (179 / 255) * opacity));
  fill(pen, circle(x, y, 2.4), white, opacity);
}

/** Where a read meets the plate: sparks when it got noise, rings when it got the real value. */
function paintLanding(pen: Pen, age: number, { mode, serial }: PlateHit, { leader }: ChipLayout): void {
  const [x, y] = leader[0]!;
  if (mode === "noise") {
    // Seeding with the hit's serial repeats the same numbers in each frame. Each spark takes four
    // of them in a fixed order, so it keeps its angle, reach, radius and duration while it flies.
    const random = randomSource(serial);
    for (let spark = 0; spark < 14; spark++) {
      const [angle, reach, radius] = [2 * Math.PI * random(), 8 + 20 * random(), 0.6 + 1.1 * random()];
      // A spark lasts between 480 and 800 ms and fades out as it nears its full reach of 8 to 28
      // units.
      const progress = burst(age / (480 + 320 * random()));
      const way = reach * progress;
      fill(pen, circle(x + Math.cos(angle) * way, y + Math.sin(angle) * way, radius), 0xffcfc6ff, 1 - progress);
    }
  }
  if (mode === "pass") {
    // The second ring starts 180 ms late and ends 1180 ms after the landing, before the model
    // drops the hit at 1300 ms. Each grows from a radius of 1.5 to 21.
    for (const delay of [0, 180]) {
      if (age < delay) continue;
      const progress = burst((age - delay) / 1000);
      const size = 0.3 + 3.9 * progress;
      stroke(pen, circle(x, y, 5 * size), 1.3 * size, 0xffb4232b, (217 / 255) * (1 - progress));
    }
  }
}
