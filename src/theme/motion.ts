import { deviceFacts } from "../toolkit/device-facts.ts";
import type { NSkinTokens } from "./skins/skin-tokens.ts";

/** How long things take to move, in milliseconds. */
const durations = {
  /** Pressing. */
  "--d-xs": 90,
  /** Hover, colours, small overlays that leave. */
  "--d-s": 160,
  /** Selection, focus, switches of labels. */
  "--d-m": 240,
  /** Sidebars, overlays and notices that enter. */
  "--d-l": 350,
  /** Ripples, entrances of the assistant. */
  "--d-xl": 500,
};

export type MotionName = keyof typeof durations;

/** No time at all while the device asks for less motion. */
export function motionDuration(name: MotionName): number {
  return reducedMotion() ? 0 : durations[name];
}

export function reducedMotion(): boolean {
  return deviceFacts.value.reducedMotion;
}

/** Set before the app starts by tests that compare pictures. */
const runningUnderTest = "nimbrelStillPictures" in globalThis;

/** Whether decoration may move: the mascot, previews, particles. */
export function animationsAllowed(): boolean {
  return !reducedMotion() && !runningUnderTest;
}

/** Whether a skin asks for everything that can move, and the device doesn't ask for calm. */
export function fullMotion(skin: NSkinTokens): boolean {
  return !reducedMotion() && skin.motionLevel === 3;
}
