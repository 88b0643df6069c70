import { HookSlot } from "./hook-slot.ts";

/** The browser page installs the test whether its current tab is incognito. */
export const reportingSuppression = new HookSlot<() => boolean>();

/** Whether what happens now must not be reported. A test that fails counts as yes. */
export function isReportingSuppressed(): boolean {
  try {
    return reportingSuppression.current?.() ?? false;
  } catch {
    return true;
  }
}
