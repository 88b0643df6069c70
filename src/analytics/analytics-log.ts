import { debugPrint } from "../toolkit/error-reporter.ts";

/** For whoever looks into the library itself. */
const isOn: boolean = false;

/** Why an event was dropped or a step has failed. Never give it a secret, even while nobody reads it. */
export function analyticsLog(line: string): void {
  if (isOn) debugPrint(line);
}
