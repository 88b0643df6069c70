import { readFileSync, writeFileSync } from "node:fs";
import type { RegionSpec } from "../../../src/platform/engine/regions.ts";
import { debugPrint, errorText } from "../../../src/toolkit/error-reporter.ts";
import type { EngineIdentity } from "./engine-identity.node.ts";

/**
 * Remembers, beside the profile, where sites are told that the device is, "" for the machine's own zone. The next
 * Chromium starts there: so whatever it says by itself fits, as when a page is left.
 */
export function rememberRegion(profile: string, { shown, languages }: EngineIdentity): void {
  // A chosen identity has a Chromium of its own.
  if (shown && !shown.isAutomatic) return;
  const region: RegionSpec = { tz: shown?.timezone ?? "", languages: shown?.languages ?? languages };
  try {
    writeFileSync(fileOf(profile), JSON.stringify(region));
  } catch (error) {
    debugPrint(`the next Chromium starts where the last one did: ${errorText(error)}`);
  }
}

/** Null when nothing is known yet, or nothing that makes sense. */
export function lastRegion(profile: string): RegionSpec | null {
  try {
    const { tz, languages } = JSON.parse(readFileSync(fileOf(profile), "utf8"));
    const isText = (value: unknown) => typeof value === "string";
    return isText(tz) && Array.isArray(languages) && languages.every(isText) ? { tz, languages } : null;
  } catch {
    return null;
  }
}

function fileOf(profile: string): string {
  return `${profile}-region.json`;
}
