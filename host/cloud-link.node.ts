import { spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, mkdirSync, openSync, readFileSync } from "node:fs";
import { createConnection, type Socket } from "node:net";
import path from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import { lifelineIn } from "../src/platform/cloud-place.node.ts";
import { errorText } from "../src/toolkit/error-reporter.ts";

const program = path.resolve(import.meta.dirname, "../cloud/main.node.ts");
const START_LIMIT_MS = 20_000;
/** A cloud that ends so soon would do it again. */
const SHORT_LIFE_MS = 10_000;

/**
 * Keeps the cloud running for as long as this process does: starts it, unless another copy of the app has, and prints
 * what it has to say. Without it the app is as without a network.
 */
export async function keepCloud(folder: string): Promise<void> {
  try {
    for (;;) {
      const lifeline = await joinCloud(folder);
      const startedAt = performance.now();
      for await (const line of createInterface({ input: lifeline })) if (line !== "") console.log(line);
      if (performance.now() - startedAt < SHORT_LIFE_MS) throw new Error("it has ended at once");
    }
  } catch (error) {
    console.error(`Accounts, sync and the feed don't work, because their servers couldn't start: ${errorText(error)}`);
  }
}

async function joinCloud(folder: string): Promise<Socket> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const giveUpAt = performance.now() + START_LIMIT_MS;
  let failure: Promise<string> | null = null;
  while (performance.now() < giveUpAt) {
    // When another copy has been faster, the one that was started here fails, and there is one to join all the same.
    const reason = failure && (await Promise.race([failure, wait(50, null)]));
    const lifeline = await connect(folder);
    if (lifeline) return lifeline;
    if (reason !== null) throw new Error(reason);
    failure ??= startCloud(folder);
  }
  throw new Error("it doesn't answer");
}

/** Null when no cloud is there, or one that is about to end. */
async function connect(folder: string): Promise<Socket | null> {
  const socket = createConnection({ path: lifelineIn(folder) });
  try {
    // It greets whom it stays for.
    await Promise.race([once(socket, "readable"), once(socket, "close").then(() => Promise.reject())]);
    return socket.readableLength > 0 ? socket : null;
  } catch {
    return null;
  }
}

/** Starts it apart from this process, since others may need it longer. Settles only when it fails, with the reason. */
function startCloud(folder: string): Promise<string> {
  const logFile = path.join(folder, "cloud.log");
  const log = openSync(logFile, "w", 0o600);
  const child = spawn(process.execPath, [program, folder], { detached: true, stdio: ["ignore", log, log] });
  closeSync(log);
  child.unref();
  return new Promise((resolve) => {
    child.once("error", (error) => resolve(error.message));
    child.once("exit", (code) => resolve(readFileSync(logFile, "utf8").trim() || `it ended with ${code}`));
  });
}
