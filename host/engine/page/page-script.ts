/** How one of the engine's scripts in the page's own world talks with its agent beside the page. */
export interface PageLink {
  tell(text: string): void;
  hear(listener: (text: string) => void): void;
}

/**
 * The text of a script that runs in the page's own world, before the page's first one. `start` is sent to Chromium as
 * text and can use nothing from outside of it.
 *
 * Later the page may put functions of its own in the place of all built-in ones, to see what they are given. So
 * `start` fetches whatever it uses when it begins; and what comes from a page's world may always be the page's idea.
 * Functions in `args` are sent as text, too.
 */
export function pageScript<Args extends readonly unknown[]>(
  signal: string,
  start: (link: PageLink, ...args: Args) => unknown,
  ...args: Args
): string {
  const values = ["link", ...args.map(sourceOf)];
  const link = `(${openLink})(${JSON.stringify(signal)}, "${PRESENCE}-${start.name}")`;
  // Strict functions don't tell the page who has called them, and with what.
  return `"use strict"; ((link) => link && (${start})(${values.join(", ")}))(${link});`;
}

function sourceOf(value: unknown): string {
  if (typeof value === "function") return `${value}`;
  if (typeof value !== "object" || value === null || Array.isArray(value)) return JSON.stringify(value);
  return `{ ${Object.entries(value).map(([name, part]) => `${name}: ${sourceOf(part)}`)} }`;
}

/** By this a script finds out that it runs already. */
const PRESENCE = crypto.randomUUID();

/**
 * The agent hears events that have the signal for their name, and answers with "SIGNAL-back". Null when the script runs
 * already: the empty document in which a window begins may leave it to the next one as it is.
 */
function openLink(signal: string, presence: string): PageLink | null {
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
