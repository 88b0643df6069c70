/*
 * Checks when an installation is reported and with which code, using a settings table in memory
 * and a linked pair of messengers in place of the real shell. `openInstall` sets up one
 * installation with its own rows and events; the tests then choose the stored note, the onboarding
 * state and the moment at which reports are taken.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { BrandPack } from "../brand/brand-pack.ts";
import { connectAppShell } from "../platform/app-shell.ts";
import { linkedMessengers } from "../platform/message-link.ts";
import { MethodChannel } from "../platform/method-channel.ts";
import { StandardCodec } from "../platform/standard-codec.ts";
import { BrandEventSink } from "../reporting/brand-events.ts";
import { firstTouchAttribution, reportInstallOnce } from "./install-attribution.ts";

/**
 * What has to be undone after a test, since the event sink is installed globally.
 */
const cleanUp: (() => void)[] = [];
afterEach(() => {
  // `splice(0)` empties the list while handing it over, so no undo runs a second time after the
  // next test.
  for (const undo of cleanUp.splice(0)) undo();
});

function openInstall({ asksForCode = false } = {}) {
  const rows = new Map<string, string>();
  const table = {
    // A missing key gives null, which the tested code tells apart from a stored "0".
    getSetting: async (key: string) => rows.get(key) ?? null,
    setSetting: async (key: string, value: string) => void rows.set(key, value),
  };
  const events: unknown[] = [];
  cleanUp.push(BrandEventSink.install(({ type, extra }) => events.push([type, extra])));
  const [page, shell] = linkedMessengers();
  // Answers every method with the same code, whichever is called.
  new MethodChannel(shell, "app_shell", new StandardCodec()).setHandler(() => "code 7");
  connectAppShell(page);
  BrandPack.install(new BrandPack({ channel: "shop", features: new Map([["install_clipboard", asksForCode]]) }));
  return { rows, table, events };
}

test("the first start is reported once, with the code that the landing page left, when reports are taken", async () => {
  const { rows, table, events } = openInstall({ asksForCode: true });
  // As the first run has left it, in which nobody took reports.
  rows.set("brand_install_reported", "0");
  const { promise: reportsAreTaken, resolve: takeReports } = Promise.withResolvers<void>();
  const reporting = reportInstallOnce(table, true, reportsAreTaken);
  // Lets all promise steps that are ready run out. Without this pause the check below would pass
  // even if the report didn't wait.
  await new Promise(setImmediate);
  assert.deepEqual([events, rows.get("brand_install_reported")], [[], "0"]);
  takeReports();
  await reporting;
  // The note is "1" by now, so this call returns early and the single event below proves it.
  await reportInstallOnce(table, true, reportsAreTaken);
  assert.deepEqual(events, [["appInstall", { traceId: "code 7", incognito: false }]]);
  assert.equal(rows.get("brand_install_reported"), "1");
  assert.deepEqual(await firstTouchAttribution(table, null), { channel: "shop", installId: null, traceId: "code 7" });
});

test("a brand that asks for no code sends none, and an update is no installation", async () => {
  // No note and an unfinished first run: "0" is written, and the same call goes on to report.
  const fresh = openInstall();
  await reportInstallOnce(fresh.table, false, Promise.resolve());
  assert.deepEqual(fresh.events, [["appInstall", { incognito: false }]]);
  const updated = openInstall();
  // No note but a finished first run: "1" is written at once and no event follows.
  await reportInstallOnce(updated.table, true, Promise.resolve());
  assert.deepEqual([updated.events, [...updated.rows.keys()]], [[], ["brand_install_reported"]]);
});
