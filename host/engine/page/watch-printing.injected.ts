/** Tells when the page wants to be printed. */
export function watchPrinting(tell: (text: string) => void): void {
  addEventListener("beforeprint", (event) => event.isTrusted && tell(""), true);
}
