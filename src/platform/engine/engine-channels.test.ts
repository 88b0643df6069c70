/*
 * Checks the engine's wire format and the calls and events that are built on it, without a real
 * engine: linked messengers give a test one end for the app and one for the engine. The first
 * tests encode and decode records directly, and look at their equality, hashes and printed form.
 * The later ones serve methods at one end and call them from the other, or reply by hand, to see
 * how results, errors and unanswered channels come back. Where a test needs a variant of the
 * shared `report`, it makes a copy.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setErrorSink } from "../../toolkit/error-reporter.ts";
import { linkedMessengers } from "../message-link.ts";
import { PlatformCallError } from "../platform-call-error.ts";
import { engineApiMethods, openEngineApi } from "./engine-api.ts";
import { engineChannel, engineEventSender, sendEngineCall, serveEngineGroup, tabSuffix } from "./engine-channels.ts";
import { decodeEngineMessage, encodeEngineMessage } from "./engine-codec.ts";
import { type EngineEvents, engineEventMethods, type TabEvents, tabEventMethods } from "./engine-events.ts";
import {
  DownloadRequest,
  EngineCapabilities,
  JsDialog,
  JsDialogResult,
  NavigationState,
  ResourceReport,
} from "./engine-messages.ts";
import { openTabHostApi, tabHostApiMethods } from "./tab-host-api.ts";

/**
 * The `navigationId` is 2^53 + 1, the first whole number that a JavaScript number can't hold: a
 * codec that went through `Number` would give back 9007199254740992, and the comparison after
 * decoding would fail.
 */
const report = new ResourceReport({
  url: "https://a.example/v.m3u8",
  method: "GET",
  statusCode: 200,
  contentLength: 5,
  requestHeaders: new Map([
    ["referer", "https://a.example/"],
    ["range", "bytes=0-"],
  ]),
  isMainFrame: false,
  failed: false,
  protectedMedia: false,
  navigationId: 9007199254740993n,
});

test("records and enumerations keep their exact form on the wire", () => {
  const dialog = new JsDialog({ kind: "prompt", url: "u", message: "m", defaultText: "" });
  const message = encodeEngineMessage(dialog)!;
  // 136 is the record's type byte and 129 that of its first field, the kind. The index of
  // "prompt", 2, follows in eight bytes with the lowest first, so the kind's value ends at byte
  // 13, where the shorter form below joins the rest again.
  assert.deepEqual([...message.subarray(0, 13)], [136, 12, 4, 129, 4, 2, 0, 0, 0, 0, 0, 0, 0]);
  assert.ok(dialog.equals(decodeEngineMessage(message)));
  // An index of 32 bits, as another codec may write it.
  const short = [...message.subarray(0, 4), 3, 2, 0, 0, 0, ...message.subarray(13)];
  assert.ok(dialog.equals(decodeEngineMessage(new Uint8Array(short))));
  // Only nine fields are given above, so the 18 elements show that fields left out still take
  // their places in the list. Reading goes by position and depends on that.
  assert.equal(report.toList().length, 18);
  assert.ok(report.equals(decodeEngineMessage(encodeEngineMessage(report))));
});

/** Decodes a record that is made of any fields, right or wrong ones. */
function decodeRecord(typeByte: number, fields: unknown[]): unknown {
  // Builds the same form as the codec, a type byte and then the list of fields, but without the
  // record's constructor, so that wrong fields get as far as decoding.
  return decodeEngineMessage(new Uint8Array([typeByte, ...encodeEngineMessage(fields)!]));
}

/**
 * The type bytes are those of the codec's tables: 134 is `NavigationState`, 136 `JsDialog` and 137
 * `JsDialogResult`. In the first row 0n goes out as an integer, where the plain number 0 would go
 * out as a real; the second row is the same list without its last element.
 */
const refused: [what: string, typeByte: number, fields: unknown[]][] = [
  ["an integer where a real is declared", 134, ["", "", false, false, false, 0n]],
  ["a missing required field", 134, ["", "", false, false, false]],
  ["a null in a required field", 137, [true, null]],
  ["a dialog's kind as a plain integer", 136, [2n, "u", "m", ""]],
  ["a dialog's kind as a text", 136, ["prompt", "u", "m", ""]],
  ["an index without a member", 129, [4n]],
];
for (const [what, typeByte, fields] of refused) {
  test(`${what} fails the message`, () => assert.throws(() => decodeRecord(typeByte, fields)));
}

test("equal records hash equally, whatever the order of their maps", () => {
  const reversed = new ResourceReport({ ...report, requestHeaders: new Map([...report.requestHeaders].reverse()) });
  assert.ok(report.equals(reversed));
  // Equal records must have equal hashes, so the hash can't depend on the order in which a map was
  // filled.
  assert.equal(report.hashCode(), reversed.hashCode());
  assert.ok(!report.equals(new ResourceReport({ ...report, requestHeaders: new Map([["referer", "x"]]) })));
  // Neither plain comparison would do for reals: `===` finds NaN unequal to itself, and
  // `Object.is` tells -0 from 0. Both pairs have to count as equal here.
  const state = new NavigationState({ ...NavigationState.empty, progress: Number.NaN });
  assert.ok(state.equals(new NavigationState({ ...state })));
  assert.ok(new NavigationState({ ...state, progress: -0 }).equals(NavigationState.empty));
});

test("records print their fields by name", () => {
  const dialog = new JsDialog({ kind: "alert", url: "u", message: "m", defaultText: "" });
  // A member of an enumeration prints with the name of its type, and an empty text leaves nothing
  // after its colon.
  assert.equal(String(dialog), "JsDialog(kind: JsDialogKind.alert, url: u, message: m, defaultText: )");
  assert.match(
    String(report),
    /requestHeaders: \{referer: https:.*, range: bytes=0-\}, .*navigationId: 9007199254740993\)$/,
  );
});

test("calls reach the engine with their arguments, and its answers and errors come back", async () => {
  const [app, engine] = linkedMessengers();
  const api = openEngineApi(app);
  const seen: unknown[] = [];
  serveEngineGroup(engine, "EngineApi", engineApiMethods, {
    createTab: (url, incognito) => {
      seen.push([url, incognito]);
      return 9007199254740993n;
    },
    // `void` drops the new length that `push` returns, so that the handler answers nothing, as
    // `showTab` declares.
    showTab: (tabId) => void seen.push(tabId),
    // This handler answers later and the others at once; the caller can't tell the difference. The
    // two bounds asked for below, 100 and 360, cover both a null and real bytes.
    captureThumbnail: async (_, bound) => (bound === 360 ? new Uint8Array([1]) : null),
    createMediaUrl: (_, url, headers) => url + headers?.get("referer"),
    startDownload: (request) => request.fileName === "a.pdf",
    // A `PlatformCallError` crosses with its own code, message and details, even the 7n. Any other
    // error, such as the `RangeError` below, arrives with the code "error" and its printed form as
    // the message.
    scanExtensions: () => {
      throw new PlatformCallError("busy", "not now", 7n);
    },
    installLocalPages: () => {
      throw new RangeError("no room");
    },
  });
  assert.equal(await api.createTab(null, true), 9007199254740993n);
  await api.showTab(null);
  assert.deepEqual(seen, [[null, true], null]);
  assert.equal(await api.captureThumbnail(1n, 100), null);
  assert.deepEqual(await api.captureThumbnail(1n, 360), new Uint8Array([1]));
  // The handler calls `get` on the headers, so "u" + "r" comes out only if they arrive as a map.
  assert.equal(await api.createMediaUrl(1n, "u", new Map([["referer", "r"]])), "ur");
  const request = {
    url: "u",
    userAgent: "",
    contentDisposition: "",
    mimeType: "",
    contentLength: 0,
    fileName: "a.pdf",
  };
  assert.equal(await api.startDownload(new DownloadRequest(request), false), true);
  await assert.rejects(api.scanExtensions(), { code: "busy", message: "not now", details: 7n });
  await assert.rejects(api.installLocalPages("k", new Uint8Array()), { code: "error", message: "RangeError: no room" });
});

test("a call that nobody answers names its channel", async () => {
  // The other end is left out and has no handler. The empty reply then becomes a "channel-error",
  // whose message holds the full channel name with the tab's suffix.
  const [app] = linkedMessengers();
  const message = `Unable to establish connection on channel: "${engineChannel("TabHostApi", "reload", ".7")}".`;
  await assert.rejects(openTabHostApi(app, 7n).reload(), { code: "channel-error", message });
});

/**
 * An empty list and a list with one null both mean null, but the latter is refused when the call
 * needs a result. More than one element means an error, even if its message and details are null.
 * A reply that is no list fails with a `TypeError` before its elements are looked at.
 */
const replies: [reply: unknown, nullable: boolean, expected: unknown][] = [
  [["x"], true, "x"],
  [[], true, null],
  [[null], true, null],
  [[null], false, { code: "null-error" }],
  [["E", null, null], true, { code: "E", details: null }],
  ["no list", true, { name: "TypeError" }],
];
for (const [reply, nullable, expected] of replies) {
  test(`the reply ${JSON.stringify(reply)}${nullable ? "" : " to a call that needs a result"}`, async () => {
    const [app, engine] = linkedMessengers();
    engine.setHandler("c", () => encodeEngineMessage(reply));
    const call = sendEngineCall(app, "c", null, nullable);
    // An object stands for the expected failure, anything else for the result. Null needs its own
    // check, since its `typeof` is "object" too.
    if (typeof expected === "object" && expected !== null) await assert.rejects(call, expected);
    else assert.equal(await call, expected);
  });
}

test("a dialog's event is answered, and an event of a closed tab reaches nobody", async () => {
  const [app, engine] = linkedMessengers();
  serveEngineGroup(app, "EngineEvents", engineEventMethods, {
    onJsDialog: async (_, dialog) => new JsDialogResult({ confirmed: true, text: dialog.defaultText }),
  });
  const events = engineEventSender<EngineEvents>(engine, "EngineEvents", engineEventMethods);
  const dialog = new JsDialog({ kind: "prompt", url: "u", message: "m", defaultText: "Ann" });
  assert.equal((await events.onJsDialog(1n, dialog))?.text, "Ann");

  const states: NavigationState[] = [];
  const handlers = { onStateChanged: (state: NavigationState) => void states.push(state) };
  const remove = serveEngineGroup(app, "TabEvents", tabEventMethods, handlers, tabSuffix(5n));
  const tab = engineEventSender<TabEvents>(engine, "TabEvents", tabEventMethods, tabSuffix(5n));
  await tab.onStateChanged(NavigationState.empty);
  remove();
  assert.equal(await tab.onStateChanged(NavigationState.empty), null);
  // The null above proves little, since a handled event without a result gives null too. The count
  // shows that the handler didn't run a second time.
  assert.equal(states.length, 1);
});

test("a malformed event fails before its handler runs", async () => {
  const [app, engine] = linkedMessengers();
  let calls = 0;
  serveEngineGroup(app, "EngineEvents", engineEventMethods, { onNetworkChanged: () => void calls++ });
  const reported: unknown[] = [];
  const sink = setErrorSink((error) => reported.push(error));
  try {
    // The message goes out directly, since the event sender would check the argument itself.
    // Arguments are read outside the handler's `try`, so an integer in place of a boolean gives an
    // empty reply and a report, not an error reply.
    assert.equal(await engine.send(engineChannel("EngineEvents", "onNetworkChanged"), encodeEngineMessage([1n])), null);
  } finally {
    // The sink is shared by the whole process, so the former one must come back even when an
    // assertion fails.
    setErrorSink(sink);
  }
  assert.equal(calls, 0);
  assert.equal(reported.length, 1);
});

test("the engine can answer every call of a tab", async () => {
  const [app, engine] = linkedMessengers();
  serveEngineGroup(
    engine,
    "TabHostApi",
    tabHostApiMethods,
    { setHostBridge: (_, origins) => origins.length === 2 },
    ".3",
  );
  assert.equal(await openTabHostApi(app, 3n).setHostBridge("member", ["https://a.example", "https://b.example"]), true);
});

test("capabilities may come without the kinds of reports", () => {
  const flags = { extensions: true, resourceSniffing: true, forceDark: true, blockImages: true, desktopMode: true };
  const rest = { textZoom: true, wifiOnlyDownload: true, siteIconBitmaps: true };
  const capabilities = new EngineCapabilities({ engineName: "e", engineVersion: "156.1", ...flags, ...rest });
  // `sniffBits` was left out above and prints as null, so an engine that doesn't name it still
  // gives a valid record.
  assert.match(String(capabilities), /, sniffBits: null\)$/);
});
