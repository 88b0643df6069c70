/*
 * Starts the real host as a child process and checks how it exits once its parent is gone.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";

for (const moment of ["while it runs", "before it has begun"]) {
  test(`a host ends in good order when the program that started it goes ${moment}`, async (t) => {
    const folder = await mkdtemp(path.join(os.tmpdir(), "nimbrel-host-"));
    // The "ipc" channel is what lets the host notice: its closing raises "disconnect", or leaves
    // process.connected false if it closed earlier.
    const host = spawn(process.execPath, [path.join(import.meta.dirname, "main.node.ts")], {
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      env: {
        ...process.env,
        NIMBREL_PORT: "0",
        NIMBREL_DATA: path.join(folder, "data"),
        NIMBREL_KEYS: path.join(folder, "keys"),
        NIMBREL_CLOUD: "off",
        NIMBREL_WINDOW: "off",
      },
    });
    t.after(async () => {
      host.kill("SIGKILL");
      await rm(folder, { recursive: true, force: true, maxRetries: 20 });
    });
    if (moment === "while it runs") assert.match(String(await once(host.stdout!, "data")), /^Nimbrel is running/);
    // The pipes of a parent that has ended are gone as well, so the host must also bear output
    // that nobody reads.
    for (const output of [host.stdout!, host.stderr!]) output.destroy();
    host.disconnect();
    // Code 0 means that the host's own ending ran through; the forced one after the time limit
    // gives 1.
    assert.deepEqual(await once(host, "exit"), [0, null]);
  });
}
