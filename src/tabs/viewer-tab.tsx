import { useEffect, useState } from "react";
import { logFailure } from "../toolkit/error-reporter.ts";
import { useValue } from "../toolkit/use-value.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { EngineHost } from "./engine-host.ts";
import { LoadFailedPanel } from "./load-failed-panel.tsx";
import { PageView } from "./page-view.tsx";

/**
 * Shows a single document in an incognito tab of its own, which ends with this component. The tab isn't among
 * the browser's tabs, so neither history nor session know of it.
 */
export function ViewerTab({ url }: { url: string }) {
  const [tab, setTab] = useState<BrowserTab | null>(null);

  useEffect(() => {
    let isShown = true;
    const opening = EngineHost.instance.createTab({ url, incognito: true });
    const showing = opening.then((opened) => {
      if (isShown) setTab(opened);
    });
    logFailure(showing, "document not opened: ");
    return () => {
      isShown = false;
      setTab(null);
      // The tab may still be opening: then it is closed as soon as it is there.
      opening.then((opened) => opened.close()).catch(() => {});
    };
  }, [url]);

  return tab && <Document tab={tab} />;
}

function Document({ tab }: { tab: BrowserTab }) {
  const error = useValue(tab.loadError);
  return error ? <LoadFailedPanel tab={tab} error={error} /> : <PageView tab={tab} />;
}
