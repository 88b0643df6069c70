import { engineRecord } from "./engine-record.ts";
import { bool, EngineEnumeration, id, integer, optional, real, text, textMap } from "./engine-values.ts";

export type JsDialogKind = "alert" | "confirm" | "prompt" | "beforeUnload";
export const JsDialogKind = new EngineEnumeration<JsDialogKind>("JsDialogKind", [
  "alert",
  "confirm",
  "prompt",
  "beforeUnload",
]);

export type WebPermission = "geolocation" | "camera" | "microphone" | "cameraAndMicrophone";
export const WebPermission = new EngineEnumeration<WebPermission>("WebPermission", [
  "geolocation",
  "camera",
  "microphone",
  "cameraAndMicrophone",
]);

/** What this engine can do; the app offers nothing that it can't. */
export class EngineCapabilities extends engineRecord("EngineCapabilities", {
  engineName: text,
  /** "156.0.1": what stands before the first point is the major version. */
  engineVersion: text,
  extensions: bool,
  resourceSniffing: bool,
  forceDark: bool,
  blockImages: bool,
  desktopMode: bool,
  textZoom: bool,
  /** The engine can tell a metered network. */
  wifiOnlyDownload: bool,
  siteIconBitmaps: bool,
  /** The kinds of reports that `setRequestReportMask` can ask for, as a bit set. */
  sniffBits: optional(integer),
}) {}

/** What settings screens look at: a choice that the engine can't follow isn't offered. */
export type EngineFeatureSupport = Pick<EngineCapabilities, "forceDark" | "blockImages" | "wifiOnlyDownload">;

/** A frame of a tab's page, reported for the media sniffer. */
export class SniffFrame extends engineRecord("SniffFrame", {
  frameId: text,
  parentFrameId: optional(text),
  documentId: text,
  url: text,
  isTopFrame: bool,
  event: text,
  navigationId: optional(id),
}) {}

/** The body of a text response of a tab. */
export class SniffBody extends engineRecord("SniffBody", {
  /** The `requestId` of its `ResourceReport`. */
  requestId: text,
  url: text,
  statusCode: integer,
  mimeType: optional(text),
  text: text,
  /** The engine cut it short. */
  truncated: bool,
}) {}

/** The whole navigation state of a tab after each change. */
export class NavigationState extends engineRecord("NavigationState", {
  /** "" before the first load. */
  url: text,
  title: text,
  canGoBack: bool,
  canGoForward: bool,
  loading: bool,
  progress: real,
}) {
  static readonly empty = new NavigationState({
    url: "",
    title: "",
    canGoBack: false,
    canGoForward: false,
    loading: false,
    progress: 0,
  });
}

/** A download that a page started; the app hands it back to start or to cancel it. */
export class DownloadRequest extends engineRecord("DownloadRequest", {
  /** One that begins with "blob:" can't be asked for again: only the engine itself can save what a page has made or sent. */
  url: text,
  userAgent: text,
  contentDisposition: text,
  mimeType: text,
  /** 0 or less when unknown. */
  contentLength: integer,
  fileName: text,
}) {}

export class JsDialog extends engineRecord("JsDialog", {
  kind: JsDialogKind,
  url: text,
  message: text,
  /** The preset text of a prompt. */
  defaultText: text,
}) {}

export class JsDialogResult extends engineRecord("JsDialogResult", {
  confirmed: bool,
  /** The entered text of a prompt. */
  text: text,
}) {}

/** One network request of a tab's page. */
export class ResourceReport extends engineRecord("ResourceReport", {
  url: text,
  method: text,
  statusCode: integer,
  mimeType: optional(text),
  contentLength: integer,
  requestHeaders: textMap,
  isMainFrame: bool,
  failed: bool,
  /** The media is copy-protected. */
  protectedMedia: bool,
  resourceType: optional(text),
  requestId: optional(text),
  initiator: optional(text),
  frameId: optional(text),
  documentId: optional(text),
  isTopFrame: optional(bool),
  fromServiceWorker: optional(bool),
  totalLength: optional(integer),
  navigationId: optional(id),
}) {}
