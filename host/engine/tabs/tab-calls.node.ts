import type { EngineHandlers } from "../../../src/platform/engine/engine-channels.ts";
import type { TabHostApi } from "../../../src/platform/engine/tab-host-api.ts";
import { PlatformCallError } from "../../../src/platform/platform-call-error.ts";
import type { EngineTab } from "./engine-tab.node.ts";

/** The calls to one tab; each concern adds its own here. */
export function tabCalls(tab: EngineTab): EngineHandlers<TabHostApi> {
  return {
    loadUrl: (url) => tab.inOrder(() => tab.load(url)),
    showFile: (path) => tab.inOrder(() => tab.showFile(path)),
    reload: () => tab.inOrder(() => tab.reload()),
    stopLoading: () => tab.inOrder(() => tab.page?.navigation.stop()),
    goBack: () => tab.inOrder(() => tab.go("back")),
    goForward: () => tab.inOrder(() => tab.go("forward")),
    closePage: () => tab.inOrder(() => tab.closePage()),
    // Searches don't wait for each other: letters are typed faster than long pages are searched, and each search ends
    // the one before.
    find: (query) => tab.page?.find.find(query),
    findNext: (forward) => tab.page?.find.next(forward),
    clearFind: () => tab.page?.find.clear(),
    exitFullscreen: () => tab.inOrder(() => tab.page?.fullscreen.exit()),
    setForceDark: (forceDark) => tab.inOrder(() => tab.changeSettings({ forceDark })),
    setLoadImages: (loadImages) => tab.inOrder(() => tab.changeSettings({ loadImages })),
    setTextZoom: (textZoom) => tab.inOrder(() => tab.changeSettings({ textZoom })),
    setPreferredColorScheme: (colorScheme) => tab.inOrder(() => tab.changeSettings({ colorScheme })),
    setDesktopMode: (desktopMode) => tab.inOrder(() => tab.changeSettings({ desktopMode })),
    evaluateJavascript: (script) => evaluate(tab, script),
    setHostBridge: (name, origins) => tab.inOrder(() => tab.setBridge(name, origins)),
    setRequestReportMask: (mask) => tab.inOrder(() => tab.reports.setMask(mask)),
  };
}

/** Answers the JSON form of what the script gives, "null" for nothing. */
async function evaluate(tab: EngineTab, expression: string): Promise<string> {
  // The next call may begin as soon as the script was sent: it may take long, and a dialog may hold it up.
  const sent = await tab.inOrder(() => {
    if (!tab.page) throw new PlatformCallError("noPage", "the tab shows no page");
    return { answer: tab.page.target.session.send("Runtime.evaluate", { expression, returnByValue: true }) };
  });
  const { result, exceptionDetails } = await sent.answer;
  if (exceptionDetails) {
    throw new PlatformCallError("script", exceptionDetails.exception?.description ?? exceptionDetails.text);
  }
  return JSON.stringify(result.value ?? null);
}
