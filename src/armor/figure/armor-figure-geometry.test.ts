/*
 * Checks the finished shapes against known coordinates: first the mirroring, then the merging of
 * sheets and the sorting of edges by light.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { armorFigureGeometry } from "./armor-figure-geometry.ts";
import { sidesOf } from "./outline.ts";

const { plates } = armorFigureGeometry();

test("the right half of the armor is the mirror image of the left one", () => {
  // Mirroring turns x into 400 - x and leaves y alone, so 201.3 here was 198.7 on the plate's
  // twin.
  assert.deepEqual(plates.hints.pieces[0]!.outline[0]!.points.slice(0, 3), [
    [201.3, 7.1],
    [225.2, 9.3],
    [240.3, 17.2],
  ]);
  assert.deepEqual([plates.ua.flyOff, plates.hints.flyOff, plates.hints.mirrored], [[-37.4, -22], [37.4, -22], true]);
  assert.deepEqual(plates.audio.anchor, [308.3, 160]);
});

test("sheets that overlap have one outline, and light from the upper left falls on their edges", () => {
  assert.equal(plates.canvas.outline.length, 1);
  assert.equal(plates.ua.outline.length, 1);
  // The shins are made of two sheets that lie apart.
  assert.equal(plates.tz.outline.length, 2);
  for (const { pieces } of [plates.media, plates.screen]) {
    const [{ outline, lit, shadowed }] = pieces as [(typeof pieces)[0]];
    const highest = Math.min(...outline[0]!.points.map(([, y]) => y));
    const lowest = Math.max(...outline[0]!.points.map(([, y]) => y));
    // Since y grows downwards, the smallest y is the top, which must belong to a lit edge, and the
    // largest must belong to a shadowed one.
    const heights = (edges: typeof lit) => edges.flatMap((edge) => sidesOf(edge).flat()).map(([, y]) => y);
    assert.ok(heights(lit).includes(highest));
    assert.ok(heights(shadowed).includes(lowest));
  }
});
