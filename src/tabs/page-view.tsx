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

  // The engine draws into one view, and must be told whose page it shall hold. What the page stands in tells it whether
  // it is dark there, and covers it in place of a white flash until it has drawn itself.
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
