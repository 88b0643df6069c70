import type { FpItem } from "../armor-vocabulary.ts";
import type { Point } from "./outline.ts";

/**
 * The shapes of the armor's plates, in the figure's own units: it stands around x = 200, between y = 4 and 452.
 *
 * "M" begins a contour, "Z" closes it.
 */
export interface PlateSpec {
  /** The sheets of metal, from the back to the front. */
  readonly fills: readonly string[];
  /** What lies in the shade of the plate's own folds. */
  readonly shades: readonly string[];
  /** Engraved lines. */
  readonly details?: string;
  /** The band across the face, behind its light. */
  readonly rim?: string;
  /** The line that shines. */
  readonly glow: string;
  /** Where the line to the item's chip begins, and a point that it goes through. */
  readonly anchor: Point;
  readonly spark?: Point;
  /** Whether the chip stands to the right of the figure. */
  readonly mirrored?: true;
}

/** Those of the right half are the mirror images in `mirroredPlates`. */
export const plateTable: Readonly<Record<"media" | "ua" | "rtc" | "canvas" | "webgl" | "fonts" | "tz", PlateSpec>> = {
  media: {
    anchor: [200, 92.1],
    spark: [200, -5],
    fills: [
      "M200,49 L220.2,51.3 L231.5,59.2 L235.3,72.8 L231.5,87.5 L221.4,101.1 L208.8,111.4 L200,118.1 L191.2,111.4 L178.6,101.1 L168.5,87.5 L164.7,72.8 L168.5,59.2 L179.8,51.3 Z",
    ],
    shades: ["M168.5,83 L178.6,101.1 L191.2,111.4 L200,118.1 L208.8,111.4 L221.4,101.1 L231.5,83 L200,91 Z"],
    details: "M191.2,97.8 L208.8,97.8 M193.7,103.5 L206.3,103.5 M196.2,109.1 L203.8,109.1",
    rim: "M167.2,64.8 L200,72.8 L232.8,64.8 L232.8,72.8 L200,81.9 L167.2,72.8 Z",
    glow: "M171,68.3 L200,76.8 L229,68.3",
  },
  ua: {
    anchor: [172.3, 30.8],
    fills: [
      "M198.7,7.1 L174.8,9.3 L159.7,17.2 L150.9,33.1 L148.3,51.3 L149.6,71.7 L155.9,89.8 L167.2,104.5 L182.4,114.8 L191.2,118.1 L191.2,111.4 L179.8,101.1 L171,88.7 L166,72.8 L168.5,59.2 L179.8,49 L198.7,45.6 Z",
      "M193.7,5.9 L198.7,4.7 L198.7,47.8 L195,47.8 L192.4,26.3 Z",
    ],
    shades: [
      "M149.6,71.7 L155.9,89.8 L167.2,104.5 L182.4,114.8 L191.2,118.1 L191.2,111.4 L179.8,101.1 L171,88.7 L166,72.8 Z",
      "M159.7,17.2 L150.9,33.1 L148.3,51.3 L155.9,51.3 L158.4,34.3 L168.5,20.7 Z",
    ],
    details: "M155.9,80.8 L163.5,81.9 M158.4,86.5 L166,87.5 M160.9,92.1 L168.5,93.2 M168.5,59.2 L162.2,37.7",
    glow: "M158.4,53.5 L159.7,69.4 L164.7,84.1",
  },
  rtc: {
    anchor: [226.4, 137.6],
    spark: [250.4, 112.4],
    mirrored: true,
    fills: [
      "M183.2,110 L216.8,110 L231.2,117.2 L238.4,131.6 L200,138.8 L161.6,131.6 L168.8,117.2 Z",
      "M154.4,130.4 L200,138.8 L245.6,130.4 L262.4,141.2 L254,153.2 L200,162.8 L146,153.2 L137.6,141.2 Z",
    ],
    shades: [
      "M168.8,117.2 L161.6,131.6 L171.2,130.4 L176,118.4 Z",
      "M147.2,153.2 L200,162.8 L252.8,153.2 L255.2,147.2 L200,156.8 L144.8,147.2 Z",
    ],
    glow: "M152,147.2 L200,155.6 L248,147.2",
  },
  canvas: {
    anchor: [91.7, 160],
    fills: [
      "M41.3,218 L55.6,214 L72.7,204 L91.7,194 L105,193 L105,208 L86,216 L67,228 L53.7,236 L45.2,238 Z",
      "M38.5,200 L57.5,194 L76.5,184 L99.3,176 L114.5,174 L114.5,186 L93.6,194 L72.7,206 L53.7,218 L40.4,222 Z",
      "M150.6,134 L129.7,124 L101.2,120 L74.6,128 L53.7,142 L40.4,162 L36.6,186 L38.5,204 L55.6,198 L72.7,186 L95.5,176 L122.1,170 L144.9,164 Z",
    ],
    shades: [
      "M38.5,184 L57.5,158 L99.3,140 L146.8,142 L144.9,164 L122.1,170 L95.5,176 L72.7,186 L55.6,198 L38.5,204 Z",
    ],
    details: "M65.1,146 L101.2,131 L133.5,130",
    glow: "M44.2,193 L59.4,186 L76.5,176 L99.3,166 L125.9,160 L143,157",
  },
  webgl: {
    anchor: [150, 200],
    spark: [112, 250],
    fills: [
      "M197,150 L176,145 L152,148 L130,158 L116,174 L113,198 L119,218 L134,234 L158,247 L184,254 L197,255 L197,231 L172,217 L167,197 L172,177 L197,163 Z",
    ],
    shades: [
      "M113,198 L119,218 L134,234 L158,247 L184,254 L197,255 L197,246 L172,239 L148,227 L129,210 Z",
      "M197,150 L176,145 L152,148 L150,154 L176,152 L197,156 Z",
    ],
    details: "M126,176 L150,164 L178,160",
    glow: "M121,207 L137,222 L161,235 L190,243",
  },
  fonts: {
    anchor: [156, 300],
    fills: [
      "M174,258 L150,252 L136,247 L129,258 L132,282 L141,308 L153,334 L164,350 L176,352 L177,330 L174,300 L171,276 Z",
    ],
    shades: ["M129,258 L132,282 L141,308 L153,334 L164,350 L170,350 L158,330 L148,306 L140,282 L137,258 Z"],
    details: "M136,282 L171,288 M144,312 L174,316",
    glow: "M139,262 L142,284 L150,308 L160,330 L168,343",
  },
  tz: {
    anchor: [174, 382],
    fills: [
      "M197,362 L162,359 L148,366 L144,382 L148,396 L197,400 Z",
      "M154,405 L197,407 L197,430 L160,436 L146,421 Z",
    ],
    shades: [
      "M148,366 L144,382 L148,396 L157,396 L154,382 L157,368 Z",
      "M146,421 L160,436 L197,430 L197,424 L163,428 L154,418 Z",
    ],
    details: "M165,366 L165,394",
    glow: "M151,381 L196,383",
  },
};

export const mirroredPlates: Readonly<Partial<Record<FpItem, keyof typeof plateTable>>> = {
  hints: "ua",
  audio: "canvas",
  screen: "webgl",
  hw: "fonts",
  lang: "tz",
};

/** The plates that protect no item, and their lower, shaded ends: those of the belly, and the one around the core. */
export const fixedParts = {
  abs: {
    fills: [
      "M180,260 L220,260 L218,284 L200,291 L182,284 Z",
      "M183,291 L200,298 L217,291 L215,315 L200,322 L185,315 Z",
      "M186,322 L200,329 L214,322 L211,343 L200,354 L189,343 Z",
    ],
    shade:
      "M182,284 L200,291 L218,284 L218,280 L200,287 L182,280 Z M185,315 L200,322 L215,315 L215,311 L200,318 L185,311 Z M189,343 L200,354 L211,343 L211,339 L200,350 L189,339 Z",
  },
  housing: {
    fills: ["M200,164 L225,178 L230,197 L225,216 L200,230 L175,216 L170,197 L175,178 Z"],
    shade: "M170,197 L175,216 L200,230 L225,216 L230,197 Z",
  },
};

/** A worn helmet hides the head. */
export const bodyOutline =
  "M184.4,102.3 L183,101 L174,88 L168.5,74 L165.5,58 L166.5,42 L173,29 L185,20.5 L200,18 L215,20.5 L227,29 L233.5,42 L234.5,58 L231.5,74 L226,88 L217,101 L215.6,102.2 L218.1,114 L249.4,122 L295,126 L329.2,138 L348.2,160 L355.8,194 L350.1,226 L323.5,238 L295,244 L292,262 L280,300 L268,340 L260,372 L258,400 L256,452 L144,452 L142,400 L140,372 L132,340 L120,300 L108,262 L105,244 L76.5,238 L49.9,226 L44.2,194 L51.8,160 L70.8,138 L105,126 L150.6,122 L181.9,114 Z";

export const ribLines =
  "M200,118 L200,452 M110,268 L132,262 M114,284 L136,280 M119,300 L140,298 M125,318 L144,318 M290,268 L268,262 M286,284 L264,280 M281,300 L260,298 M275,318 L256,318 M156,452 L156,404 M244,452 L244,404";
