import { useEffect, useState } from "react";
import { useTheme } from "../kit/use-theme.tsx";
import { NativePageView } from "../platform/engine/view/native-page-view.tsx";
import { ThemeOfPlace } from "../theme/theme-provider.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { BrowserTab } from "./browser-tab.ts";
import { EngineHost } from "./engine-host.ts";

/** Shows the page of a tab, or nothing; it fills its parent. */
export function PageView({ tab }: { tab: BrowserTab | null }) {
  const context = useUiContext();
  const { surface } = useTheme().colors;
  const [isCurrent, setIsCurrent] = useState(false);

  // The engine draws into a single view, and must be told which tab's page to show there. The colour around the view
  // fills it until the page has drawn itself, instead of a white flash, and tells the page whether it is dark there.
  useEffect(() => {
    if (!isCurrent) return;
    logFailure(EngineHost.instance.showTab(tab), "show tab failed: ");
    EngineHost.instance.setBackgroundColor(surface).catch(() => {});
  }, [isCurrent, tab, surface]);

  return (
    <NativePageView
      onCurrentChanged={setIsCurrent}
      dress={(content) => <ThemeOfPlace context={context}>{content}</ThemeOfPlace>}
    />
  );
}
