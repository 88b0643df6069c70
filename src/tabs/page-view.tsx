import { useEffect, useState } from "react";
import { NativePageView } from "../platform/engine/view/native-page-view.tsx";
import { ThemeOfPlace } from "../theme/theme-provider.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { BrowserTab } from "./browser-tab.ts";
import { EngineHost } from "./engine-host.ts";

/** Shows the page of a tab, or nothing; it fills its parent. */
export function PageView({ tab }: { tab: BrowserTab | null }) {
  const context = useUiContext();
  const [isCurrent, setIsCurrent] = useState(false);

  // The engine draws into one view, and must be told whose page it shall hold.
  useEffect(() => {
    if (isCurrent) logFailure(EngineHost.instance.showTab(tab), "show tab failed: ");
  }, [isCurrent, tab]);

  return (
    <NativePageView
      onCurrentChanged={setIsCurrent}
      dress={(content) => <ThemeOfPlace context={context}>{content}</ThemeOfPlace>}
    />
  );
}
