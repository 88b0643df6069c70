import { readFileSync, writeFileSync } from "node:fs";
import type { RegionSpec } from "../../../src/platform/engine/regions.ts";
import type { EngineIdentity } from "./engine-identity.node.ts";

/**
 * Remembers where sites are told that the device is, "" for the machine's own zone. The next Chromium starts there: so
 * whatever it says by itself fits, as when a page is left.
 */
export function rememberRegion(file: string, { shown, languages }: EngineIdentity): void {
  // A chosen identity has a Chromium of its own.
  if (shown && !shown.isAutomatic) return;
  const region: RegionSpec = { tz: shown?.timezone ?? "", languages: shown?.languages ?? languages };
  if (region.languages.length > 0) writeFileSync(file, JSON.stringify(region));
}

export function lastRegion(file: string): RegionSpec | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}
