import { reportError } from "../toolkit/error-reporter.ts";

/** For programs in which one error must not end all the rest: those that nobody handles are only told. */
export function surviveErrors(where: string): void {
  process.on("uncaughtException", (error) => reportError(error, where));
  // When the terminal is gone or the disk full, each word would else be the next error, without end.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
}
