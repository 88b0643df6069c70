import { HookList } from "./hook-slot.ts";

/** Tests whether something private is going on: in the browser's current tab, in the drive's private space. */
export const reportingSuppression = new HookList<() => boolean>();

/** Whether what happens now must not be reported. A test that fails counts as yes. */
export function isReportingSuppressed(): boolean {
  try {
    return reportingSuppression.all.some((isPrivate) => isPrivate());
  } catch {
    return true;
  }
}
