import type { PageCompanion } from "../tabs/browser-page-link.ts";
import type { PageHosts } from "./page-hosts.ts";

/** Lets the tabs of the browser page show the app's own pages. */
export function extensionsCompanion(hosts: PageHosts): PageCompanion {
  return ({ tabs }) => {
    const releases = [
      tabs.awaitPageHostReady.install((url) => hosts.awaitPageHostReady(url)),
      tabs.pendingPageHostReady.install((url) => hosts.pendingPageHostReady(url)),
    ];
    return () => {
      for (const release of releases) release();
    };
  };
}
