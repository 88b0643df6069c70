import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { appWorkers } from "../src/app/workers.node.ts";
import { webAddressOf } from "../src/formats/web-addresses.ts";
import { surviveErrors } from "../src/platform/survive-errors.node.ts";
import { systemClock, within } from "../src/toolkit/clock.ts";
import { errorText, reportError } from "../src/toolkit/error-reporter.ts";
import { keepCloud } from "./cloud-link.node.ts";
import { askRunningHost, serveControl } from "./control-socket.node.ts";
import { lockFolder } from "./folder-lock.node.ts";
import { type ControlRequest, startHost } from "./host.node.ts";
import { readHostSettings } from "./host-settings.node.ts";

/**
 * Node's threads for files and look-ups of names, which get up to half of them. Of the usual four, two names that the
 * network loses would hold up all others.
 */
process.env.UV_THREADPOOL_SIZE ??= "64";

/**
 * A host that is still ending after this time hangs, and is ended by force. Its parts have limits of their own, and all
 * have time for them: else a Chromium that hangs would go on without the host.
 */
const STOP_LIMIT_MS = 35_000;

/** Runs the host until it is told to end. The program's arguments are addresses for the app to open. */
async function main(args: readonly string[]): Promise<void> {
  const urls = args.flatMap((text) => {
    const url = webAddressOf(text);
    if (url === null) console.error(`"${text}" is no web address`);
    return url ?? [];
  });
  const settings = readHostSettings(process.env);
  await mkdir(settings.dataFolder, { recursive: true, mode: 0o700 });
  const lock = await within(systemClock, STOP_LIMIT_MS, takeFolder(settings.dataFolder, urls), () => {
    throw new Error(
      `another copy of it uses ${settings.dataFolder} and neither answers nor ends. ` +
        "Please end that one, or name another folder in the setting NIMBREL_DATA.",
    );
  });
  if (!lock) return;

  // Web pages cause errors in many ways, and none of them may take the whole app with it.
  surviveErrors("host");
  // The end of whoever has started the host, also one by force, of which no signal tells.
  const left = process.connected === false ? Promise.resolve() : once(process, "disconnect");
  const ending = new AbortController();
  if (settings.http.cloud) void keepCloud(settings.http.cloud.folder, ending.signal);
  const host = await startHost(settings, appWorkers);
  void host.engineFailure.then(async (error) => {
    // This closes the app's window, too. That the engine can't be stopped is known: it never started.
    await host.stop().catch(() => {});
    giveUp(error);
  });
  const endControl = await serveControl(settings.dataFolder, (request) => host.answer(request as ControlRequest));
  console.log(`Nimbrel is running at ${host.open(urls)}`);

  const end = async () => {
    if (ending.signal.aborted) return;
    ending.abort();
    setTimeout(() => process.exit(1), STOP_LIMIT_MS);
    endControl();
    await host.stop().catch((error: unknown) => reportError(error, "end of the host"));
    lock.release();
    process.exit(0);
  };
  // SIGHUP comes when the terminal is closed.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, end);
  void Promise.race([host.closed, left]).then(end);
}

/** Makes this host the only one on the folder. Null when another one runs there, which then opens the addresses. */
async function takeFolder(folder: string, urls: readonly string[]): Promise<ReturnType<typeof lockFolder>> {
  for (;;) {
    const lock = lockFolder(folder);
    if (lock) return lock;
    try {
      const request: ControlRequest = { type: "open", urls };
      console.log(`Nimbrel is already running at ${await askRunningHost(folder, request)}`);
      return null;
    } catch {
      // The other one is still starting, or about to end.
      await sleep(100);
    }
  }
}

function giveUp(error: unknown): never {
  console.error(`Nimbrel couldn't start: ${errorText(error)}`);
  process.exit(1);
}

await main(process.argv.slice(2)).catch(giveUp);
