/*
 * Checks that `endInTime` ends a hanging process even after the program that called it was killed
 * with SIGKILL.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";

test("what hangs doesn't outlive a program that was killed", async () => {
  const script = `
    import { spawn } from "node:child_process";
    import { endInTime } from ${JSON.stringify(new URL("./end-in-time.node.ts", import.meta.url))};
    endInTime(spawn("sleep", ["infinity"], { stdio: "inherit" }), 1);
    console.log("begun");`;
  const flags = ["--input-type=module", "-e", script];
  const program = spawn(process.execPath, flags, { stdio: ["ignore", "pipe", "inherit"] });
  // Killing waits for this line, which is printed after `endInTime` has returned, so the watcher
  // has been spawned by then.
  assert.equal(String(await once(program.stdout, "data")), "begun\n");
  program.kill("SIGKILL");
  // It closes with the last process that could write to it.
  await once(program.stdout, "close");
});
