/** How one of the engine's scripts in the page's own world talks with its agent beside the page. */
export interface PageLink {
  tell(text: string): void;
  hear(listener: (text: string) => void): void;
}

/**
 * Connects a script in the page's world with its agent. The agent hears events that have the signal for their name, and
 * answers with "SIGNAL-back".
 *
 * Null when the script runs already: a window begins with an empty document, and the next document may take over all
 * that runs there. The script finds that out by an event with the name `presence`.
 */
export function openLink(signal: string, presence: string): PageLink | null {
  const { Event, CustomEvent, dispatchEvent, addEventListener, queueMicrotask } = globalThis;
  const { apply, getOwnPropertyDescriptor } = Reflect;
  const { preventDefault } = Event.prototype;
  const detailOf = getOwnPropertyDescriptor(CustomEvent.prototype, "detail")!.get!;
  if (!dispatchEvent(new Event(presence, { cancelable: true }))) return null;
  addEventListener(presence, (event) => apply(preventDefault, event, []));
  return {
    tell(detail) {
      dispatchEvent(new CustomEvent(signal, { __proto__: null, detail } as CustomEventInit));
    },
    hear(listener) {
      addEventListener(`${signal}-back`, (event) => {
        const text = apply(detailOf, event, []) as string;
        // Until the event is over, the page's functions could look at it.
        queueMicrotask(() => listener(text));
      });
    },
  };
}
