/*
 * Runs `keepCloud` in processes of their own, so that each can be killed as a whole copy of the
 * app. The tests judge by what these processes print, by the answers to requests sent through the
 * cloud in the same folder, and by whether its address file is still there.
 */
import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { addressFileIn, cloudPlaceIn } from "../src/platform/cloud-place.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";

function temporaryFolder(t: TestContext): string {
  const folder = mkdtempSync(path.join(os.tmpdir(), "nimbrel-link-"));
  t.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20 }));
  return folder;
}

/** A process that needs the cloud, as each copy of the app does. */
class Copy {
  readonly process: ChildProcess;
  /** What its terminal shows. */
  output = "";

  constructor(t: TestContext, folder: string) {
    const link = new URL("./cloud-link.node.ts", import.meta.url);
    // The interval keeps the process alive when `keepCloud` has given up, which the second test
    // relies on.
    const script = `import { keepCloud } from ${JSON.stringify(link)};
      setInterval(() => {}, 1000);
      keepCloud(${JSON.stringify(folder)});`;
    const flags = ["--input-type=module", "-e", script];
    const child = spawn(process.execPath, flags, { stdio: ["ignore", "pipe", "pipe"] });
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding("utf8").on("data", (text) => {
        this.output += text;
      });
    }
    this.process = child;
    t.after(() => this.kill());
  }

  async kill(): Promise<void> {
    // A test may have killed this copy before the cleanup does so again. Its `exit` has passed by
    // then, and waiting for another one would never end.
    if (this.process.signalCode !== null) return;
    this.process.kill("SIGKILL");
    await once(this.process, "exit");
  }
}

async function until(isSo: () => boolean): Promise<void> {
  while (!isSo()) await wait(20);
}

test("copies that start together share one cloud, which tells them all and ends with the last", async (t) => {
  const folder = path.join(temporaryFolder(t), "cloud");
  const copies = [new Copy(t, folder), new Copy(t, folder)] as const;
  const http = new NodeHttpClient({ cloud: cloudPlaceIn(folder) });
  t.after(() => http.close());
  const sendCode = async (target: string) => {
    const body = JSON.stringify({ channel: "email", target, purpose: "login" });
    const url = "https://api.nimbrel.example/api/v1/account/codes";
    return (await http.send({ method: "POST", url, body })).status;
  };
  // One copy may have the cloud while the other is still on its way to it.
  for (let i = 0; !copies.every(({ output }) => /code for \S+ is \d{6}\n/.test(output)); i++) {
    // A copy prints only what the cloud says after it has joined, so codes are asked for until
    // both have shown one.
    assert.equal(await sendCode(`mira${i}@example.com`), 200);
    await wait(50);
  }
  await copies[0].kill();
  assert.equal(await sendCode("late@example.com"), 200);
  // This code was sent after the first copy's end, so it shows that the cloud goes on for the
  // second.
  await until(() => copies[1].output.includes("late@example.com"));
  await copies[1].kill();
  await until(() => !existsSync(addressFileIn(folder)));
});

test("where the cloud can't start, the app goes on and says why", async (t) => {
  // A folder can't be made beneath a plain file: `mkdirSync` throws ENOTDIR before any cloud is
  // started, and `keepCloud` prints that instead of throwing.
  const file = path.join(temporaryFolder(t), "file");
  writeFileSync(file, "");
  const copy = new Copy(t, path.join(file, "cloud"));
  await until(() => /don't work, because .*ENOTDIR/.test(copy.output));
  // The exit code is null as long as the process runs.
  assert.equal(copy.process.exitCode, null);
});
