import { surviveErrors } from "../src/platform/survive-errors.node.ts";
import { errorText } from "../src/toolkit/error-reporter.ts";
import { Cloud } from "./cloud.node.ts";
import { Lifeline } from "./lifeline.node.ts";

/** SQLite's own number for a database that another process has locked. */
const LOCKED = 5;

/** How long a new cloud waits for the copy of the app that has started it. */
const PATIENCE_MS = 20_000;

/** Runs the cloud on a folder until no copy of the app needs it any more. */
async function main(folder: string): Promise<void> {
  // Only this user may read the cloud's files, wherever they are.
  process.umask(0o077);
  const lifeline = new Lifeline();
  const cloud = await Cloud.start(folder, { tell: (line) => lifeline.tell(line) });
  await lifeline.open(folder);
  // One request that fails must not take the others with it.
  surviveErrors("cloud");
  const told = new Promise<void>((resolve) => {
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => resolve());
  });
  await Promise.race([lifeline.unused(PATIENCE_MS), told]);
  // Copies that start now must find nobody here.
  lifeline.close();
  await cloud.stop();
  process.exit(0);
}

await main(process.argv[2] ?? "").catch((error: unknown) => {
  // Another cloud has the folder, and one is enough.
  if ((error as { errcode?: number }).errcode === LOCKED) process.exit(0);
  console.error(errorText(error));
  process.exit(1);
});
