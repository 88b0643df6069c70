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
 */
export function pageScript<Args extends readonly unknown[]>(
  signal: string,
  start: (link: PageLink, ...args: Args) => unknown,
  ...args: Args
): string {
  const values = [`(${openLink})(${JSON.stringify(signal)})`, ...args.map((value) => JSON.stringify(value))];
  // Strict functions don't tell the page who has called them, and with what.
  return `"use strict"; (${start})(${values.join(", ")});`;
}

/** The agent hears events that have the signal for their name, and answers with "SIGNAL-back". */
function openLink(signal: string): PageLink {
  const { CustomEvent, dispatchEvent, addEventListener, queueMicrotask } = globalThis;
  const { apply, getOwnPropertyDescriptor } = Reflect;
  const detailOf = getOwnPropertyDescriptor(CustomEvent.prototype, "detail")!.get!;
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
