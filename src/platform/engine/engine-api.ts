import type { Messenger } from "../messenger.ts";
import { type EngineMethods, engineClient } from "./engine-channels.ts";
import { DownloadRequest, EngineCapabilities } from "./engine-messages.ts";
import { recordType } from "./engine-record.ts";
import { bool, bytes, id, integer, none, optional, text, textList, textMap } from "./engine-values.ts";

/** The calls to the page engine as a whole. */
export interface EngineApi {
  isOnline(): Promise<boolean>;
  capabilities(): Promise<EngineCapabilities>;
  /** Without an address the tab has no page yet. Answers the tab's id; its events are heard from then on. */
  createTab(url: string | null, incognito: boolean): Promise<bigint>;
  closeTab(tabId: bigint): Promise<void>;
  /** The tab whose page the embedded view shows; null for none. */
  showTab(tabId: bigint | null): Promise<void>;
  setAppVisible(visible: boolean): Promise<void>;
  /** A picture of the tab's page, no side longer than `bound`; null when there is none. */
  captureThumbnail(tabId: bigint, bound: number): Promise<Uint8Array | null>;
  /** As 32 bits of alpha, red, green and blue. */
  setBackgroundColor(color: number): Promise<void>;
  /** Hands a download to the engine's own downloader; true when it was accepted. */
  startDownload(request: DownloadRequest, wifiOnly: boolean): Promise<boolean>;
  /** Drops a download that the engine announced. */
  cancelDownload(request: DownloadRequest): Promise<void>;
  isMeteredNetwork(): Promise<boolean>;
  /** An address of the local media gateway for media of this tab's page; null when there can't be one. */
  createMediaUrl(tabId: bigint, url: string, headers: ReadonlyMap<string, string> | null): Promise<string | null>;
  /** Like `createMediaUrl`, for media of any page in a storage, which has its name from `EngineStorages`. */
  createMediaUrlForPartition(
    partition: string,
    url: string,
    headers: ReadonlyMap<string, string> | null,
  ): Promise<string | null>;
  revokeMediaUrl(url: string): Promise<boolean>;
  setMediaRangeReports(on: boolean): Promise<void>;
  /** Looks at the installed extensions again, and answers the list of them as JSON. */
  scanExtensions(): Promise<string>;
  /** Answers JSON: a list with the one installed extension. */
  installExtensionZip(key: string, archive: Uint8Array): Promise<string>;
  removeExtension(key: string): Promise<void>;
  clearExtensionStorage(extensionId: string): Promise<boolean>;
  /** Answers the base address under which the engine serves the pages. */
  installLocalPages(key: string, archive: Uint8Array): Promise<string>;
  /** The identity that pages see, as JSON; null for the engine's own. */
  setIdentity(document: string | null): Promise<void>;
  /** The sites that see the real device instead, in ordinary or in incognito tabs: hosts without "www.". */
  setAllowedSites(hosts: readonly string[], incognito: boolean): Promise<void>;
  isHostTrusted(): Promise<boolean>;
  /** Asks for `onFingerprintBatch` events; true when they will come. */
  watchFingerprints(): Promise<boolean>;
}

export const engineApiMethods: EngineMethods<EngineApi> = {
  isOnline: { args: [], result: bool },
  capabilities: { args: [], result: recordType(EngineCapabilities) },
  createTab: { args: [optional(text), bool], result: id },
  closeTab: { args: [id], result: none },
  showTab: { args: [optional(id)], result: none },
  setAppVisible: { args: [bool], result: none },
  captureThumbnail: { args: [id, integer], result: optional(bytes) },
  setBackgroundColor: { args: [integer], result: none },
  startDownload: { args: [recordType(DownloadRequest), bool], result: bool },
  cancelDownload: { args: [recordType(DownloadRequest)], result: none },
  isMeteredNetwork: { args: [], result: bool },
  createMediaUrl: { args: [id, text, optional(textMap)], result: optional(text) },
  createMediaUrlForPartition: { args: [text, text, optional(textMap)], result: optional(text) },
  revokeMediaUrl: { args: [text], result: bool },
  setMediaRangeReports: { args: [bool], result: none },
  scanExtensions: { args: [], result: text },
  installExtensionZip: { args: [text, bytes], result: text },
  removeExtension: { args: [text], result: none },
  clearExtensionStorage: { args: [text], result: bool },
  installLocalPages: { args: [text, bytes], result: text },
  setIdentity: { args: [optional(text)], result: none },
  setAllowedSites: { args: [textList, bool], result: none },
  isHostTrusted: { args: [], result: bool },
  watchFingerprints: { args: [], result: bool },
};

export function openEngineApi(messenger: Messenger): EngineApi {
  return engineClient(messenger, "EngineApi", engineApiMethods);
}
