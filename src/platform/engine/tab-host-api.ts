import type { Messenger } from "../messenger.ts";
import { type EngineMethods, engineClient, tabSuffix } from "./engine-channels.ts";
import { bool, integer, none, oneOf, optional, text, textList } from "./engine-values.ts";

/** The calls to one tab of the page engine. */
export interface TabHostApi {
  loadUrl(url: string): Promise<void>;
  /** Shows a downloaded picture, PDF document or text, which no page can reach; false for everything else. */
  showFile(path: string): Promise<boolean>;
  reload(): Promise<void>;
  stopLoading(): Promise<void>;
  goBack(): Promise<void>;
  goForward(): Promise<void>;
  /** Closes the page, and the tab with it, unless the page asks and the person stays. False when there is no page. */
  closePage(): Promise<boolean>;
  /** Starts a search; the counts arrive as `onFindResult`. */
  find(query: string): Promise<void>;
  findNext(forward: boolean): Promise<void>;
  clearFind(): Promise<void>;
  /** Runs a script in the page and answers its result as text. */
  evaluateJavascript(script: string): Promise<string>;
  /** Lets pages of these origins, and no others, call the app under `name`; true when installed. */
  setHostBridge(name: string, allowedOrigins: readonly string[]): Promise<boolean>;
  /** Which reports the engine sends for the tab's requests: a part of `sniffBits`, 0 for none. */
  setRequestReportMask(mask: number): Promise<void>;
  setDesktopMode(on: boolean): Promise<void>;
  setForceDark(on: boolean): Promise<void>;
  setLoadImages(on: boolean): Promise<void>;
  setTextZoom(percent: number): Promise<void>;
  /** Null leaves it to the engine. */
  setPreferredColorScheme(scheme: "dark" | "light" | null): Promise<void>;
  exitFullscreen(): Promise<void>;
}

export const tabHostApiMethods: EngineMethods<TabHostApi> = {
  loadUrl: { args: [text], result: none },
  showFile: { args: [text], result: bool },
  reload: { args: [], result: none },
  stopLoading: { args: [], result: none },
  goBack: { args: [], result: none },
  goForward: { args: [], result: none },
  closePage: { args: [], result: bool },
  find: { args: [text], result: none },
  findNext: { args: [bool], result: none },
  clearFind: { args: [], result: none },
  evaluateJavascript: { args: [text], result: text },
  setHostBridge: { args: [text, textList], result: bool },
  setRequestReportMask: { args: [integer], result: none },
  setDesktopMode: { args: [bool], result: none },
  setForceDark: { args: [bool], result: none },
  setLoadImages: { args: [bool], result: none },
  setTextZoom: { args: [integer], result: none },
  setPreferredColorScheme: { args: [optional(oneOf("dark", "light"))], result: none },
  exitFullscreen: { args: [], result: none },
};

export function openTabHostApi(messenger: Messenger, tabId: bigint): TabHostApi {
  return engineClient(messenger, "TabHostApi", tabHostApiMethods, tabSuffix(tabId));
}
