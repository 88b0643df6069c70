import type { EngineMethods } from "./engine-channels.ts";
import {
  DownloadRequest,
  JsDialog,
  JsDialogResult,
  NavigationState,
  ResourceReport,
  SniffBody,
  SniffFrame,
  WebPermission,
} from "./engine-messages.ts";
import { recordType } from "./engine-record.ts";
import { bool, bytes, id, integer, none, optional, text } from "./engine-values.ts";

/** What the engine reports as a whole; most events name the tab that they concern. */
export interface EngineEvents {
  /** A page wants its own new tab. */
  onNewTabRequested(openerId: bigint, url: string): void;
  /** After a press, a page has brought the window of another tab to the front: the person wants to see that tab. */
  onTabCalledUp(tabId: bigint): void;
  onTabCrashed(tabId: bigint): void;
  /**
   * The tab has nothing to show any more: the page has closed itself, as windows for signing in do, or the person has
   * closed it with a key.
   */
  onTabClosed(tabId: bigint, byPerson: boolean): void;
  onFingerprintBatch(batch: string): void;
  /** The download waits until the app starts or cancels it. */
  onDownloadRequested(tabId: bigint, request: DownloadRequest): void;
  /** The page waits for the answer, however long it takes. */
  onJsDialog(tabId: bigint, dialog: JsDialog): Promise<JsDialogResult>;
  onPermissionRequest(tabId: bigint, origin: string, permission: WebPermission): Promise<boolean>;
  /** A form of a secure page waits, since it would go to `url` without encryption. */
  onInsecureForm(tabId: bigint, url: string): Promise<boolean>;
  onFullscreenChanged(tabId: bigint, fullscreen: boolean): void;
  onResourceReport(tabId: bigint, report: ResourceReport): void;
  onSniffFrame(tabId: bigint, frame: SniffFrame): void;
  onSniffBody(tabId: bigint, body: SniffBody): void;
  onFindResult(tabId: bigint, activeMatch: number, matchCount: number, done: boolean): void;
  onNetworkChanged(online: boolean): void;
  /** The address of a medium that the player reads, and from which byte on; only while `setMediaRangeReports` is on. */
  onMediaRangeRequested(url: string, start: number): void;
}

export const engineEventMethods: EngineMethods<EngineEvents> = {
  onNewTabRequested: { args: [id, text], result: none },
  onTabCalledUp: { args: [id], result: none },
  onTabCrashed: { args: [id], result: none },
  onTabClosed: { args: [id, bool], result: none },
  onFingerprintBatch: { args: [text], result: none },
  onDownloadRequested: { args: [id, recordType(DownloadRequest)], result: none },
  onJsDialog: { args: [id, recordType(JsDialog)], result: recordType(JsDialogResult) },
  onPermissionRequest: { args: [id, text, WebPermission], result: bool },
  onInsecureForm: { args: [id, text], result: bool },
  onFullscreenChanged: { args: [id, bool], result: none },
  onResourceReport: { args: [id, recordType(ResourceReport)], result: none },
  onSniffFrame: { args: [id, recordType(SniffFrame)], result: none },
  onSniffBody: { args: [id, recordType(SniffBody)], result: none },
  onFindResult: { args: [id, integer, integer, bool], result: none },
  onNetworkChanged: { args: [bool], result: none },
  onMediaRangeRequested: { args: [text, integer], result: none },
};

/** What the engine reports of one tab, on channels of that tab. */
export interface TabEvents {
  onStateChanged(state: NavigationState): void;
  onLoadError(url: string, code: number): void;
  onPageLoaded(url: string): void;
  /** A page called the app through a bridge; the origin is that of the calling frame. */
  onHostBridgeCall(bridge: string, method: string, origin: string | null, payload: string): void;
  onSiteIcon(pageUrl: string, iconUrl: string, icon: Uint8Array): void;
}

export const tabEventMethods: EngineMethods<TabEvents> = {
  onStateChanged: { args: [recordType(NavigationState)], result: none },
  onLoadError: { args: [text, integer], result: none },
  onPageLoaded: { args: [text], result: none },
  onHostBridgeCall: { args: [text, text, optional(text), text], result: none },
  onSiteIcon: { args: [text, text, bytes], result: none },
};
