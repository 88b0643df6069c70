import { appLifecycle } from "../../toolkit/app-lifecycle.ts";

/**
 * Runs `handler` each time a person comes back to the page: from another tab, or from a screen of the app that lay over
 * this one. Meanwhile somebody may have signed in or out, a day may have passed, and the app may look different.
 */
export function onSeenAgain(handler: () => void): () => void {
  const release = appLifecycle.onResume(handler);
  addEventListener("hostactivityreturn", handler);
  return () => {
    release();
    removeEventListener("hostactivityreturn", handler);
  };
}
