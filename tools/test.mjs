// `npm test`: every check, on a machine that may have nothing but Node and npm yet.
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { buildOptions, installPackages, installPrograms, nodePath, programEnvironment, root } from "./setup.mjs";

/** A test that takes longer hangs: the slowest takes a fraction of this, on a busy machine too. */
const TEST_LIMIT_MS = 2 * 60_000;
/** A check that prints nothing for so long hangs: all of them print something far more often. */
const SILENCE_LIMIT_MS = 5 * 60_000;

installPackages();
installPrograms({ forTests: true });

/** A package's program on the project's own Node: the machine's may be too old for it. */
const program = (name, ...args) => [nodePath, path.join(root, "node_modules", ".bin", name), ...args];
const startedAt = Date.now();
const failures = [];
const tests = { passed: 0, failed: 0 };

// The light ones share the machine; tests that wait for browsers and servers get it for themselves.
await Promise.all([
  check("Style and order of the code", program("biome", "ci", "--error-on-warnings", "--colors=off", ".")),
  check("Types of the logic", program("tsc", "-p", "tsconfig.logic.json")),
  check("Types of the page", program("tsc", "-p", "tsconfig.page.json")),
  check("Types of host and tests", program("tsc", "-p", "tsconfig.node.json")),
  check("Build of the page", program("vite", ...buildOptions)),
]);
// They drive real browsers and servers, and a busy machine can upset one: what failed gets a second chance, and is named.
const scratch = mkdtempSync(path.join(os.tmpdir(), "nimbrel-check-"));
const rerun = `--test-rerun-failures=${path.join(scratch, "node.json")}`;
const options = ["--test-reporter=spec", `--test-timeout=${TEST_LIMIT_MS}`, rerun];
await check("Tests on Node", [nodePath, "--test", ...options, "{src,host,cloud,tools}/**/*.test.ts"], { tries: 2 });
await check("Tests in the browser", program("playwright", "test", "--retries=1"));
rmSync(scratch, { recursive: true });

for (const { name, output } of failures) console.log(`\n──── ${name} ────\n${output}`);
console.log(`\nTests: ${tests.passed} passed, ${tests.failed} failed`);
const seconds = Math.round((Date.now() - startedAt) / 1000);
if (failures.length === 0) console.log(`All checks passed in ${seconds} s.`);
else console.log(`FAILED after ${seconds} s: ${failures.map(({ name }) => name).join(", ")}. Details are above.`);
process.exit(failures.length === 0 ? 0 : 1);

/** Runs a command; only what went wrong is kept of its output. */
async function check(name, command, { tries = 1 } = {}) {
  const began = Date.now();
  let { code, output, isStuck } = await run(command);
  const shaky = [];
  for (let tried = 1; code !== 0 && tried < tries; tried++) {
    shaky.push(...[...output.matchAll(/^✖ (?!failing tests)(.+?) \(/gm)].map(([, test]) => test));
    if (isStuck) shaky.push("something that told nothing for too long, and was ended");
    ({ code, output, isStuck } = await run(command));
  }
  shaky.push(...(/^ +\d+ flaky\n((?: {4}.*\n)+)/m.exec(output)?.[1].trim().split(/\n */) ?? []));
  // Both runners close with their counts.
  for (const [, count] of output.matchAll(/^(?:ℹ pass|(?= *\d+ (?:passed|flaky))) *(\d+)/gm))
    tests.passed += Number(count);
  for (const [, count] of output.matchAll(/^(?:ℹ fail|(?= *\d+ failed)) *(\d+)/gm)) tests.failed += Number(count);
  const seconds = ((Date.now() - began) / 1000).toFixed(1);
  console.log(`${code === 0 ? "✔" : "✖"} ${name} (${seconds} s)`);
  if (code === 0) {
    for (const test of new Set(shaky)) console.log(`  passed only when it was tried again: ${test}`);
    return;
  }
  if (isStuck)
    output += `\nIt was ended after ${seconds} s: nothing had come for ${SILENCE_LIMIT_MS / 60_000} minutes.`;
  const passed = /^\s*(✔|✓|ok )/;
  failures.push({
    name,
    output: output
      .split("\n")
      .filter((line) => !passed.test(line))
      .join("\n")
      .trim(),
  });
}

async function run([command, ...args]) {
  const env = { ...programEnvironment(), FORCE_COLOR: "0" };
  const child = spawn(command, args, { cwd: root, env, stdio: ["ignore", "pipe", "pipe"] });
  let output = "";
  let isStuck = false;
  // Asked to end, the runner of the tests names what still runs.
  const silence = setTimeout(() => {
    isStuck = true;
    child.kill();
  }, SILENCE_LIMIT_MS);
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text) => {
      output += text;
      if (!isStuck) silence.refresh();
    });
  }
  const code = await new Promise((resolve) => {
    child.on("error", (error) => {
      output += error.message;
      resolve(null);
    });
    child.on("close", resolve);
  });
  clearTimeout(silence);
  return { code, output, isStuck };
}
