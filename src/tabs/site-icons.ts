import type { FaviconStore } from "../data/favicon-store.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { EngineHost } from "./engine-host.ts";

/** Keeps the icons of the sites that the person visits; private tabs leave none. */
export function keepSiteIcons(engine: EngineHost, favicons: FaviconStore): () => void {
  return engine.siteIcons.listen(({ pageUrl, icon, tab }) => {
    if (!tab.incognito) logFailure(favicons.keepIcon(pageUrl, icon), "site icon not kept: ");
  });
}
