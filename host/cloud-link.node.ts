import { spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, mkdirSync, openSync, readFileSync } from "node:fs";
import { createConnection, type Socket } from "node:net";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { lifelineIn } from "../src/platform/cloud-place.node.ts";
import { errorText } from "../src/toolkit/error-reporter.ts";

const program = path.resolve(import.meta.dirname, "../cloud/main.node.ts");
const START_LIMIT_MS = 20_000;
/** A cloud that ends within this time has failed. After a few of those in a row no other one is started. */
const SHORT_LIFE_MS = 10_000;
const MAX_SHORT_LIVES = 3;

/**
 * Keeps the cloud running until this process begins to end: starts it, unless another copy of the app has, and prints
 * what the cloud says. Without the cloud the app works as without a network.
 */
export async function keepCloud(folder: string, ending?: AbortSignal): Promise<void> {
  let shortLives = 0;
  try {
    while (shortLives < MAX_SHORT_LIVES) {
      const lifeline = await joinCloud(folder, ending);
      const startedAt = performance.now();
      await printUntilItEnds(lifeline);
      shortLives = performance.now() - startedAt < SHORT_LIFE_MS ? shortLives + 1 : 0;
    }
    throw new Error("they end at once");
  } catch (error) {
    if (ending?.aborted) return;
    const reason = `their servers couldn't start in ${folder}: ${errorText(error)}`;
    console.error(`Accounts, sync and the feed don't work, because ${reason}`);
  }
}

async function printUntilItEnds(lifeline: Socket): Promise<void> {
  try {
    for await (const text of lifeline.setEncoding("utf8")) process.stdout.write((text as string).replace(/^\n/, ""));
  } catch {
    // The cloud has ended abruptly.
  }
}

async function joinCloud(folder: string, ending?: AbortSignal): Promise<Socket> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const giveUpAt = performance.now() + START_LIMIT_MS;
  let cloud: Promise<string> | null = null;
  while (performance.now() < giveUpAt) {
    // Null while it runs. "" mostly means that another copy of the app was faster: that one's cloud is joined once it is
    // there.
    const failure = cloud && (await Promise.race([cloud, wait(50, null)]));
    const lifeline = await connect(folder);
    if (lifeline) return lifeline;
    if (failure) throw new Error(failure);
    // A machine that is shut down tells all programs at once to end, the last cloud, too.
    ending?.throwIfAborted();
    if (!cloud || failure === "") cloud = startCloud(folder);
  }
  throw new Error("it doesn't answer");
}

/** Null when no cloud runs, or only one that is about to end. */
async function connect(folder: string): Promise<Socket | null> {
  const socket = createConnection({ path: lifelineIn(folder) });
  try {
    // The cloud greets every copy of the app that it will keep running for.
    await Promise.race([once(socket, "readable"), once(socket, "close").then(() => Promise.reject())]);
    return socket.readableLength > 0 ? socket : null;
  } catch {
    return null;
  }
}

/**
 * Starts the cloud as a process of its own, since other copies of the app may need it longer. Settles only when the
 * cloud has ended: with the reason if it has failed, else with "", as when another cloud was there or somebody killed it.
 */
function startCloud(folder: string): Promise<string> {
  const logFile = path.join(folder, "cloud.log");
  const log = openSync(logFile, "w", 0o600);
  const child = spawn(process.execPath, [program, folder], { detached: true, stdio: ["ignore", log, log] });
  closeSync(log);
  child.unref();
  return new Promise((resolve) => {
    child.once("error", (error) => resolve(error.message));
    child.once("exit", (code) => {
      resolve(code ? readFileSync(logFile, "utf8").trim() || `it ended with ${code}` : "");
    });
  });
}
