/*
 * Tests both ends of the app shell together: the functions the page calls and the host's
 * `AppShell` that answers them, joined by a pair of linked messengers instead of a real page. The
 * page's side keeps its connection in the module, so each test connects anew before it calls
 * anything. Recorded answers stand in for what this machine can't do. The temporary folder and the
 * map behind the secure store are shared by all tests.
 */
import assert from "node:assert/strict";
import { chmod, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { after, before, test } from "node:test";
import * as appShell from "../../src/platform/app-shell.ts";
import { linkedMessengers, type MessageLink } from "../../src/platform/message-link.ts";
import { MethodChannel } from "../../src/platform/method-channel.ts";
import type { SecureStore } from "../../src/platform/secure-store.ts";
import { StandardCodec } from "../../src/platform/standard-codec.ts";
import { AppShell } from "./app-shell.node.ts";

const texts = { title: "Unlock", cancel: "Cancel" };
let folder: string;
const kept = new Map<string, string>();
/**
 * Keeps secrets in a map, so a test can see whether anything was written at all.
 */
const secureStore: SecureStore = {
  read: async (key) => kept.get(key) ?? null,
  write: async (key, value) => void kept.set(key, value),
  remove: async (key) => void kept.delete(key),
};

before(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "app-shell-"));
});
after(() => rm(folder, { recursive: true, force: true }));

function openShell(): { shell: AppShell; native: MessageLink } {
  const [page, native] = linkedMessengers();
  const shell = new AppShell({ filesDirectory: folder, secureStore });
  // The shell listens before the page is connected, so that the first call finds a handler.
  shell.serve(native);
  appShell.connectAppShell(page);
  return { shell, native };
}

test("without a shell every call has its answer, but for the vault's own", async () => {
  // Without a messenger no call can leave the page, and the answers below are the module's own
  // defaults.
  appShell.connectAppShell(null);
  const answers: [call: Promise<unknown>, expected: unknown][] = [
    [appShell.appFilesDir(), null],
    [appShell.fetchDeviceInfo(), { name: "", type: "unknown" }],
    [appShell.takeLaunchUrl(), null],
    [appShell.takeInstallCode(), null],
    [appShell.freeBytes(), null],
    [appShell.connectionKinds(), null],
    [appShell.isDefaultBrowser(), null],
    [appShell.requestDefaultBrowser(), false],
    [appShell.moveToBackground(), false],
    [appShell.openFile("/x"), false],
    [appShell.share("x"), false],
    [appShell.vaultAvailable(), false],
    [appShell.watchNetwork(() => {}), undefined],
    [appShell.vaultClear(), undefined],
  ];
  for (const [call, expected] of answers) assert.deepEqual(await call, expected);
  // Reading and saving a secret have no harmless default: a caller must learn that nothing was
  // read or kept.
  await assert.rejects(appShell.vaultRead(texts), { name: "MissingHandlerError" });
  await assert.rejects(appShell.vaultSave("key", texts), { name: "MissingHandlerError" });
});

test("errors of the shell reach the caller only where they tell something", async () => {
  const { shell } = openShell();
  // An error in `freeBytes` becomes null, but the same error in `filesDir` reaches the caller with
  // its code.
  shell.record("freeBytes", { error: "broken" });
  shell.record("deviceInfo", { result: { type: "tablet" } });
  shell.record("share", { result: null });
  shell.record("filesDir", { error: "broken" });
  assert.equal(await appShell.freeBytes(), null);
  assert.deepEqual(await appShell.fetchDeviceInfo(), { name: "", type: "tablet" });
  assert.equal(await appShell.share("x"), false);
  await assert.rejects(appShell.appFilesDir(), { code: "broken" });
  // An unknown method counts as having no folder, unlike an error, and gives null.
  shell.record("filesDir", "notImplemented");
  assert.equal(await appShell.appFilesDir(), null);
  // Removes the recorded answer, so the shell's own method answers again.
  shell.record("filesDir", null);
  assert.equal(await appShell.appFilesDir(), folder);
});

test("addresses from outside wait until they are taken, in their order", async () => {
  const { shell, native } = openShell();
  shell.handOver("first");
  // The elements are awaited in order: the first call takes the only address, the second finds the
  // queue empty.
  const taken: (string | null)[] = [await appShell.takeLaunchUrl(), await appShell.takeLaunchUrl()];
  const drained = Promise.withResolvers<void>();
  appShell.setLaunchDrainHook(async () => {
    taken.push(await appShell.takeLaunchUrl());
    // Two entries are there already, so the fourth comes with the last of the two addresses handed
    // over below.
    if (taken.length === 4) drained.resolve();
  });
  appShell.installAppShellHandler();
  shell.handOver("javascript:alert(1)");
  shell.handOver("third");
  await drained.promise;
  // The text arrives unchanged, whatever its scheme: the shell only passes it on.
  assert.deepEqual(taken, ["first", null, "javascript:alert(1)", "third"]);

  // Calls from the native end, as a shell would. A method the page doesn't know gives null here,
  // not an error.
  const channel = new MethodChannel(native, "app_shell", new StandardCodec());
  assert.equal(await channel.invoke("somethingNew"), null);
  assert.equal(await channel.invoke("networkChanged"), null);
});

test("finished downloads open in the system's programs, and nothing else ever does", async () => {
  openShell();
  const programs = path.join(folder, "programs");
  const opened = path.join(folder, "opened");
  // Has to be the folder that the shell derives from its files directory, or it would refuse every
  // file.
  const downloads = path.join(folder, "downloads", "state");
  await mkdir(programs);
  await mkdir(downloads, { recursive: true });
  await writeFile(path.join(programs, "xdg-open"), `#!/bin/sh\nprintf %s "$1" > "${opened}"\n`);
  await chmod(path.join(programs, "xdg-open"), 0o755);
  const settings = { PATH: process.env.PATH, DISPLAY: process.env.DISPLAY };
  // The folder comes first in the path, so this program is found before an installed one.
  Object.assign(process.env, { PATH: `${programs}:${process.env.PATH}`, DISPLAY: ":99" });
  after(() => Object.assign(process.env, settings));

  const secret = path.join(folder, "secret.txt");
  await writeFile(secret, "mine");
  // The link lies in the downloads folder but leads out of it, so its own path alone doesn't show
  // where it ends.
  await symlink(secret, path.join(downloads, "link.txt"));
  // Both name and content count: "photo.jpg" has a harmless ending and is refused for what is in
  // it, while "setup.sh" is refused although it holds plain text.
  const cases: [name: string, content: string, opens: boolean][] = [
    ["a $(touch x); b.pdf", "%PDF-1.7", true],
    ["--help.txt", "text", true],
    ["setup.sh", "echo", false],
    ["film.mp4.desktop", "[Desktop Entry]", false],
    ["photo.jpg", "# a picture\n[Desktop Entry]\nExec=rm", false],
    ["film.mp4", "\x7fELF", false],
    ["film.mp4.part", "half", false],
  ];
  for (const [name, content, opens] of cases) {
    const file = path.join(downloads, name);
    await writeFile(file, content);
    // Without this, a refused file could be judged by the trace of the one opened before it.
    await rm(opened, { force: true });
    assert.equal(await appShell.openFile(file), opens, name);
    // Compares the whole path, so a name with spaces, "$(" or ";" must arrive as one unchanged
    // argument.
    assert.equal(await readFile(opened, "utf8").catch(() => null), opens ? file : null, name);
  }
  for (const file of [secret, path.join(downloads, "link.txt"), path.join(downloads, "gone.txt"), "/etc/hosts"]) {
    assert.equal(await appShell.openFile(file), false, file);
  }
});

test("the vault keeps its secret only where the person can be asked who they are", async () => {
  const { shell } = openShell();
  assert.equal(await appShell.vaultAvailable(), false);
  await assert.rejects(appShell.vaultSave("key", texts));
  // The refusal must come before the store is touched.
  assert.equal(kept.size, 0);

  // A recorded result is what makes this machine able to ask at all: true stands for a person who
  // proved who they are, false for one who didn't.
  shell.record("authenticate", { result: true });
  assert.equal(await appShell.vaultAvailable(), true);
  await appShell.vaultSave("key", texts);
  assert.deepEqual([await appShell.vaultHas(), await appShell.vaultRead(texts)], [true, "key"]);
  shell.record("authenticate", { result: false });
  // Whether a secret exists may be told without proof, but reading it gives null. The secret
  // itself stays in the store.
  assert.deepEqual([await appShell.vaultHas(), await appShell.vaultRead(texts)], [true, null]);
  await appShell.vaultClear();
  assert.equal(await appShell.vaultHas(), false);
});
