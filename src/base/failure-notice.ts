import { reportError } from "../toolkit/error-reporter.ts";
import { HookSlot } from "./hook-slot.ts";

/** Tells the person that an action of theirs has failed. */
export const failureNotice = new HookSlot<(error: unknown) => void>();

/** For an action of the person that has failed in a way that its own code doesn't handle: reports it and tells them. */
export function tellFailure(error: unknown, where: string): void {
  reportError(error, where);
  failureNotice.current?.(error);
}
