/*
 * Turns the app's calls for one tab into work on that tab, queued through `inOrder`. Without a
 * page, stopping and going back or forward do nothing, while a reload can still load the address.
 */
import type { EngineHandlers } from "../../src/platform/engine/engine-channels.ts";
import type { TabHostApi } from "../../src/platform/engine/tab-host-api.ts";
import type { EngineTab } from "./engine-tab.node.ts";

/** The calls to one tab; each concern adds its own here. */
export function tabCalls(tab: EngineTab): Partial<EngineHandlers<TabHostApi>> {
  return {
    loadUrl: (url) => tab.inOrder(() => tab.load(url)),
    reload: () => tab.inOrder(() => tab.reload()),
    stopLoading: () => tab.inOrder(() => tab.page?.navigation.stop()),
    goBack: () => tab.inOrder(() => tab.page?.navigation.go(-1)),
    goForward: () => tab.inOrder(() => tab.page?.navigation.go(1)),
  };
}
