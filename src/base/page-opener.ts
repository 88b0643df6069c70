import { HookSlot } from "./hook-slot.ts";

/**
 * Opens an address in the browser page, which installs this hook: for screens that lie over the browser page or may not
 * import it.
 *
 * With `reuse`, a tab that shows the same page of the app changes to this address. With `incognito`, the address leaves
 * no trace, also when the current tab is an ordinary one. Only one address is opened at a time: further calls do
 * nothing until the promise has settled.
 */
export const pageOpener = new HookSlot<(url: string, reuse: boolean, incognito?: boolean) => Promise<void>>();
