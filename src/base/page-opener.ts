import { HookSlot } from "./hook-slot.ts";

/**
 * Opens an address in the browser page, which installs itself here: for screens that lie over it, or that know
 * nothing of it. With `reuse`, a tab that shows the same page of the app changes to this address. One at a time:
 * what is asked for before the promise has settled isn't opened. With `incognito`, the address leaves no trace, also when
 * the current tab is an ordinary one.
 */
export const pageOpener = new HookSlot<(url: string, reuse: boolean, incognito?: boolean) => Promise<void>>();
