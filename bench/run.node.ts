/**
 * Measures speed beside a peer in the same run, since the same code takes twice as long on a busy machine.
 *
 *     node_modules/.bin/node bench/run.node.ts             all of them
 *     node_modules/.bin/node bench/run.node.ts download    one
 *
 * A bench is a file `name.bench.node.ts` whose default export answers with its measures (`measure.ts`). The
 * exit code is 1 when one of them fails or misses its goal. `npm test` runs none: a test must not depend on time.
 */
import { spawnSync } from "node:child_process";
import { readdir } from "node:fs/promises";
import type { Bench, Measure } from "./measure.ts";

const ENDING = ".bench.node.ts";

const files = await readdir(import.meta.dirname);
const names = files.filter((file) => file.endsWith(ENDING)).map((file) => file.slice(0, -ENDING.length));
const wanted = process.argv.slice(2);
const unknown = wanted.find((name) => !names.includes(name));
if (unknown !== undefined) {
  console.error(`There is no bench "${unknown}", only: ${names.join(", ")}`);
  process.exit(2);
}

if (wanted.length === 1) {
  process.exit((await run(wanted[0]!)) ? 0 : 1);
} else {
  // Each in a process of its own: what one leaves behind, its errors included, is nothing to the next.
  const runs = (wanted.length > 0 ? wanted : names).map((name) =>
    spawnSync(process.execPath, [import.meta.filename, name], { stdio: "inherit" }),
  );
  process.exit(runs.every(({ status }) => status === 0) ? 0 : 1);
}

/** Whether it has met all goals. */
async function run(name: string): Promise<boolean> {
  console.log(name);
  const { default: bench } = (await import(`./${name}${ENDING}`)) as { default: Bench };
  const measures = await bench();
  for (const measure of measures) console.log(`  ${meetsGoal(measure) ? " " : "✖"} ${describe(measure)}`);
  return measures.every(meetsGoal);
}

function meetsGoal({ value, goal }: Measure): boolean {
  if (!goal) return true;
  return "atLeast" in goal ? value >= goal.atLeast : value <= goal.atMost;
}

function describe({ what, value, unit, goal }: Measure): string {
  const measured = `${what}: ${value.toFixed(2)} ${unit}`;
  if (!goal) return measured;
  const promised = "atLeast" in goal ? `at least ${goal.atLeast.toFixed(2)}` : `at most ${goal.atMost.toFixed(2)}`;
  return `${measured} (goal: ${promised})`;
}
