/*
 * Checks the list that ExtensionAdmin builds from real files in a temporary folder, with a stub in
 * place of the engine's scan.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { setLineSink } from "../../toolkit/error-reporter.ts";
import { ExtensionAdmin } from "./extension-admin.node.ts";
import { ExtensionRoots } from "./extension-roots.node.ts";

setLineSink(() => {});

test("extensions are listed by the names that people read, with the ids by which the engine knows them", async (t) => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "nimbrel-admin-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const write = (file: string, content: unknown) => {
    mkdirSync(path.dirname(path.join(folder, file)), { recursive: true });
    writeFileSync(path.join(folder, file), typeof content === "string" ? content : JSON.stringify(content));
  };
  const message = (text: string) => ({ appName: { message: text } });
  // The lookup ignores case, so "appname" finds "appName". It tries zh_CN before the manifest's
  // own fr, and fr before en.
  const named = { name: "__MSG_appname__", default_locale: "fr" };
  write("plugins/broken/manifest.json", "{");
  write("plugins/keyed/manifest.json", { name: "Z", key: "AAAA" });
  write("plugins/french/manifest.json", named);
  write("plugins/french/_locales/fr/messages.json", message("Bonjour"));
  write("plugins/french/_locales/en/messages.json", message("Hello"));
  write("plugins/chinese/manifest.json", named);
  write("plugins/chinese/_locales/fr/messages.json", message("Bonjour"));
  write("plugins/chinese/_locales/zh_CN/messages.json", message("你好"));
  write("plugins/silent/manifest.json", named);
  // None of these may be listed: a ".new" ending, a leading dot, a folder without a manifest, a
  // plain file.
  for (const other of ["a.new/manifest.json", ".a/manifest.json", "empty/x", "file"]) write(`plugins/${other}`, "{}");
  write("extensions-state.json", { disabled: ["french"] });

  // Only the last part of `dir` is matched, so "/data" needn't exist. The retired entry is
  // dropped, which leaves "chinese" without an id.
  const running = [
    { id: "f".repeat(32), dir: "/data/plugins/french", retired: false },
    { id: "c".repeat(32), dir: "/data/plugins/chinese", retired: true },
  ];
  const admin = new ExtensionAdmin(new ExtensionRoots(folder), async () => JSON.stringify(running));
  await admin.reload();
  // Lower-cased names are compared by code unit: "_" sorts before "b", and "你" after "z".
  assert.deepEqual(
    admin.entries.map(({ displayName, id, enabled }) => [displayName, id, enabled]),
    [
      ["__MSG_appname__", null, true],
      ["Bonjour", "f".repeat(32), false],
      ["broken", null, true],
      // The first 16 bytes of the SHA-256 of three zero bytes.
      ["Z", "hajoiamiieihkcebbobooenpljpcckig", true],
      ["你好", null, true],
    ],
  );
  // A string is no list, so the whole state is ignored and "french" counts as enabled again.
  write("extensions-state.json", { disabled: "french" });
  await admin.reload();
  assert.ok(admin.entries.every(({ enabled }) => enabled));
});
