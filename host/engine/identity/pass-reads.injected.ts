/** Passes on which reads the page's disguise reports, and changed settings back to it. */
export function passReads(tell: (text: string) => void, ...signals: string[]) {
  for (const signal of signals) addEventListener(signal, (event) => tell(String((event as CustomEvent).detail)));
  return {
    change(detail: string) {
      for (const signal of signals) dispatchEvent(new CustomEvent(`${signal}-back`, { detail }));
    },
  };
}
