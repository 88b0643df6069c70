import type { ValueListenable } from "../toolkit/change-notifier.ts";
import { onNextFrame } from "../toolkit/frame-ticker.ts";
import type { Navigator } from "../toolkit/ui-context.ts";

/**
 * Lets a person sign in, unless they are already, and takes them back to where they were. Answers whether somebody is
 * signed in then.
 *
 * `openAccount` shows the account and settles when it is closed. What greets a new member or tells them their
 * password stays until they have closed it.
 */
export async function signInAndReturn(
  navigator: Navigator,
  currentUser: ValueListenable<unknown>,
  openAccount: () => Promise<void>,
): Promise<boolean> {
  if (currentUser.value) return true;
  const anchor = navigator.routes.at(-1)!;
  const goBack = () => {
    const top = navigator.routes.at(-1);
    if (followers.length === 0 || !currentUser.value || top === anchor || top?.kind === "popup") return;
    stopFollowing();
    if (navigator.routes.includes(anchor)) navigator.popUntil((route) => route === anchor);
  };
  // Looks a frame later: when a sheet has closed, the next one may be about to open.
  const followers = [currentUser, navigator].map((source) => source.subscribe(() => onNextFrame(goBack)));
  const stopFollowing = () => {
    for (const stop of followers.splice(0)) stop();
  };
  try {
    await openAccount();
  } finally {
    stopFollowing();
  }
  return currentUser.value !== null;
}
