/** Lines of the log that say why a source can't be read. */
const telling = /HTTP error|connection (?:to|refused|reset)|timed out|no such file|permission denied/i;
/** The server refuses the film, and would do so in a moment, too. */
const refusal = /HTTP error 4(?!08|25|29)\d\d/;

/**
 * Why something doesn't play, in the words by which the app tells the kinds of failures apart. `error` says only what
 * the library couldn't do; the reason is among the lines that it has logged.
 */
export function failureText(error: string, address: string, log: readonly string[]): string {
  const reason = log.findLast((line) => telling.test(line));
  if (reason && !refusal.test(reason)) return reason;
  return reason || error === "loading failed" ? `Failed to open ${address}.` : error;
}
