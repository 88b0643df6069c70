import { reportError } from "../toolkit/error-reporter.ts";
import { HookSlot } from "./hook-slot.ts";

/** Tells the person that what they have asked for has failed. */
export const failureNotice = new HookSlot<(error: unknown) => void>();

/** Where an action of the person ends that has failed, when nobody nearer to it knew what to do. */
export function tellFailure(error: unknown, where: string): void {
  reportError(error, where);
  failureNotice.current?.(error);
}
