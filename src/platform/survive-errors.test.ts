/*
 * Starts a child program, closes the pipes that its output goes to and expects it to end by itself
 * with code 0. The child counts its uncaught errors, so that an endless chain ends with code 10
 * instead.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";

test("a program goes on quietly after its terminal has gone", async () => {
  const script = `
    import { surviveErrors } from ${JSON.stringify(new URL("./survive-errors.node.ts", import.meta.url))};
    surviveErrors("test");
    let errors = 0;
    process.on("uncaughtException", () => ++errors > 9 && process.exit(errors));
    process.on("disconnect", () => {
      let words = 0;
      setInterval(() => ++words > 9 ? process.exit() : console.error("Is anybody there?"));
      throw new Error("one of its own");
    });
    process.send("begun");`;
  const flags = ["--input-type=module", "-e", script];
  const program = spawn(process.execPath, flags, { stdio: ["ignore", "pipe", "pipe", "ipc"] });
  await once(program, "message");
  // Comes before `disconnect`, which makes the child begin to write.
  for (const output of [program.stdout!, program.stderr!]) output.destroy();
  program.disconnect();
  assert.deepEqual(await once(program, "exit"), [0, null]);
});
