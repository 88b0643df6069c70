/** What the page asks of its timer thread. `heard` answers each call of a repeating timer. */
export type TimerOrder =
  | { readonly order: "start"; readonly id: number; readonly ms: number; readonly repeat: boolean }
  | { readonly order: "stop" | "heard"; readonly id: number };

const stops = new Map<number, () => void>();
const unheard = new Set<number>();

self.onmessage = (event: MessageEvent<TimerOrder>) => {
  const { data } = event;
  unheard.delete(data.id);
  if (data.order === "start") stops.set(data.id, start(data.id, data.ms, data.repeat));
  if (data.order !== "stop") return;
  stops.get(data.id)?.();
  stops.delete(data.id);
};

function start(id: number, ms: number, repeat: boolean): () => void {
  if (repeat) {
    const interval = setInterval(() => {
      // A page that was busy hears one call when it is free again, not all that it has missed.
      if (unheard.has(id)) return;
      unheard.add(id);
      self.postMessage(id);
    }, ms);
    return () => clearInterval(interval);
  }
  const timeout = setTimeout(() => {
    stops.delete(id);
    self.postMessage(id);
  }, ms);
  return () => clearTimeout(timeout);
}
