/** Passes on what a page calls through its bridges. */
export function passCalls(tell: (text: string) => void, signal: string): void {
  addEventListener(signal, (event) => tell(String((event as CustomEvent).detail)));
}
