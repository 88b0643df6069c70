import { reportError } from "../toolkit/error-reporter.ts";

/** Runs a step whose failure must not stop the others: it is reported, and the result is null. */
export function runGuarded<T>(step: () => T): T | null {
  const report = (error: unknown) => reportError(error, step.name || "guarded step");
  try {
    const result = step();
    // Whatever the step leaves running may fail later, when perhaps nobody waits for it.
    if (result instanceof Promise) result.catch(report);
    return result;
  } catch (error) {
    report(error);
    return null;
  }
}
