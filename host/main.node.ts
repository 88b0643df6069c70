import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { NodeFiles } from "../src/platform/files.node.ts";
import { NodeSecureStore } from "../src/platform/secure-store.node.ts";
import { errorText } from "../src/toolkit/error-reporter.ts";
import { AppShell, type RecordedAnswer } from "./app-shell/app-shell.node.ts";
import { AppWindow } from "./app-window.node.ts";
import { askRunningHost, serveControl } from "./control-socket.node.ts";
import { PageEngine } from "./engine/page-engine.node.ts";
import { lockFolder } from "./folder-lock.node.ts";
import { type HostSettings, readHostSettings } from "./host-settings.node.ts";
import { PageServer } from "./page-server.node.ts";
import type { HostPart } from "./page-session.node.ts";
import { PageSessions } from "./page-sessions.node.ts";
import { PlatformServices } from "./platform-services.node.ts";

/** What a later start, or a test, asks of the host that runs. */
type ControlRequest =
  | { readonly type: "open"; readonly urls: readonly string[] }
  | { readonly type: "recordShell"; readonly method: string; readonly answer: RecordedAnswer | null }
  | { readonly type: "takeShellCalls" };

/** The program's arguments are addresses for the app to open. */
async function main(urls: readonly string[]): Promise<void> {
  const settings = readHostSettings(process.env);
  await mkdir(settings.dataFolder, { recursive: true, mode: 0o700 });
  const lock = lockFolder(settings.dataFolder);
  if (!lock) {
    const request: ControlRequest = { type: "open", urls };
    console.log(`Nimbrel runs already, at ${await askRunningHost(settings.dataFolder, request)}`);
    return;
  }

  const host = await Host.start(settings);
  const endControl = await serveControl(settings.dataFolder, (request) => host.answer(request as ControlRequest));
  console.log(`Nimbrel is at ${host.open(urls)}`);

  let isEnding = false;
  const end = async () => {
    if (isEnding) return;
    isEnding = true;
    endControl();
    await host.stop();
    lock.release();
    process.exit(0);
  };
  process.on("SIGINT", end);
  process.on("SIGTERM", end);
}

class Host {
  readonly #shell: AppShell;
  readonly #parts: readonly HostPart[];
  readonly #sessions: PageSessions;
  readonly #server: PageServer;
  readonly #window: AppWindow | null;

  private constructor(fields: {
    shell: AppShell;
    parts: readonly HostPart[];
    sessions: PageSessions;
    server: PageServer;
    window: AppWindow | null;
  }) {
    this.#shell = fields.shell;
    this.#parts = fields.parts;
    this.#sessions = fields.sessions;
    this.#server = fields.server;
    this.#window = fields.window;
  }

  static async start(settings: HostSettings): Promise<Host> {
    const folder = (name: string) => path.join(settings.dataFolder, name);
    const directories = { support: folder("support"), documents: folder("documents"), temporary: folder("temporary") };
    // What the last run left on its way there belongs to nobody any more.
    await rm(directories.temporary, { recursive: true, force: true });
    for (const directory of Object.values(directories)) await mkdir(directory, { recursive: true, mode: 0o700 });
    const secureStore = new NodeSecureStore({
      files: new NodeFiles({ roots: [settings.dataFolder] }),
      directory: folder("secure"),
      keyFile: path.join(settings.keyFolder, "secure-store.key"),
    });
    const shell = new AppShell({ filesDirectory: directories.support, secureStore });
    const services = new PlatformServices({
      files: new NodeFiles({ roots: Object.values(directories) }),
      secureStore,
      http: settings.http,
    });
    const parts = [services, shell, startEngine(settings, directories.temporary)];
    const sessions = new PageSessions(parts, directories);
    const server = await PageServer.start({
      port: settings.port,
      sessions,
      pictureFolders: Object.values(directories),
    });
    const window = settings.window ? new AppWindow(settings.dataFolder) : null;
    return new Host({ shell, parts, sessions, server, window });
  }

  /** Hands the addresses to the app, shows it when no page has it open, and answers where it is. */
  open(urls: readonly string[]): string {
    for (const url of urls) this.#shell.handOver(url);
    if (!this.#sessions.hasPage) this.#window?.open(this.#server.createTicket());
    return this.#server.address;
  }

  answer(request: ControlRequest): unknown {
    switch (request.type) {
      case "open":
        return this.open(request.urls);
      case "recordShell":
        return this.#shell.record(request.method, request.answer);
      case "takeShellCalls":
        return this.#shell.takeCalls();
    }
  }

  async stop(): Promise<void> {
    await this.#sessions.stop();
    await this.#server.stop();
    this.#window?.close();
    for (const part of this.#parts) await part.stop?.();
  }
}

/** Lets the page load while Chromium starts; only what needs the engine waits for it. */
function startEngine(settings: HostSettings, temporary: string): HostPart {
  const starting = PageEngine.start({ profile: settings.engineProfile, temporary });
  starting.catch(giveUp);
  return {
    attach: async (session) => (await starting).attach(session),
    stop: async () => (await starting).stop(),
  };
}

function giveUp(error: unknown): never {
  console.error(`Nimbrel couldn't start: ${errorText(error)}`);
  process.exit(1);
}

await main(process.argv.slice(2)).catch(giveUp);
