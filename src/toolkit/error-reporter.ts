export type ErrorSink = (error: unknown, where: string) => void;
export type LineSink = (line: string) => void;

let errorSink: ErrorSink = (error, where) => console.error(`${where}: `, error);
let lineSink: LineSink = (line) => console.log(line);

/** The one place where unexpected errors end up. */
export function reportError(error: unknown, where: string): void {
  errorSink(error, where);
}

/** Writes one line to the app's log. */
export function debugPrint(line: string): void {
  lineSink(line);
}

/** Replaces where errors go and returns the previous sink, which a test puts back. */
export function setErrorSink(sink: ErrorSink): ErrorSink {
  const previous = errorSink;
  errorSink = sink;
  return previous;
}

/** Replaces where log lines go and returns the previous sink, which a test puts back. */
export function setLineSink(sink: LineSink): LineSink {
  const previous = lineSink;
  lineSink = sink;
  return previous;
}

/** For work that nobody awaits: a failure becomes one log line that starts with `prefix`. */
export function logFailure(work: Promise<unknown>, prefix: string): void {
  work.catch((error: unknown) => debugPrint(prefix + errorText(error)));
}

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message || error.name : String(error);
}

/** What kind of error it is, for logs that must not tell what a person does: messages may hold addresses and names. */
export function errorName(error: unknown): string {
  return error instanceof Error ? error.name : typeof error;
}
