import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import type { WorkerModules } from "../src/platform/background-workers.node.ts";
import { NodeFiles } from "../src/platform/files.node.ts";
import { NodeSecureStore } from "../src/platform/secure-store.node.ts";
import { AppShell, type RecordedAnswer } from "./app-shell/app-shell.node.ts";
import { AppWindow } from "./app-window.node.ts";
import { downloadsFolderIn } from "./downloads-folder.node.ts";
import type { PretendedNetwork } from "./engine/network-state.node.ts";
import { PageEngine } from "./engine/page-engine.node.ts";
import type { HostSettings } from "./host-settings.node.ts";
import { FilmPlayers } from "./media/film-players.node.ts";
import { PageServer } from "./page-server.node.ts";
import type { HostPart } from "./page-session.node.ts";
import { PageSessions } from "./page-sessions.node.ts";
import { PlatformServices } from "./platform-services.node.ts";

/** What a later start, or a test, asks of the host that runs. */
export type ControlRequest =
  | { readonly type: "open"; readonly urls: readonly string[] }
  | { readonly type: "recordShell"; readonly method: string; readonly answer: RecordedAnswer | null }
  | { readonly type: "takeShellCalls" }
  | { readonly type: "pretendNetwork"; readonly state: PretendedNetwork | null };

export interface Host {
  /** Hands addresses to the app, shows it, and answers where it is. */
  open(urls: readonly string[]): string;
  answer(request: ControlRequest): unknown;
  /** Settles only when the page engine couldn't start, with the reason. */
  readonly engineFailure: Promise<unknown>;
  /** Settles when the person has closed the app's window, and no other page has the app open. */
  readonly closed: Promise<void>;
  /** Lets the page save, then ends everything in good order. */
  stop(): Promise<void>;
}

/** Puts the host together from its parts. `workers` are those that the app may start. */
export async function startHost(settings: HostSettings, workers: WorkerModules): Promise<Host> {
  const folder = (name: string) => path.join(settings.dataFolder, name);
  const directories = { support: folder("support"), documents: folder("documents"), temporary: folder("temporary") };
  const appFolders = Object.values(directories);
  // Nobody needs the temporary files of the last run.
  await rm(directories.temporary, { recursive: true, force: true });
  for (const directory of appFolders) await mkdir(directory, { recursive: true, mode: 0o700 });

  const secureStore = new NodeSecureStore({
    files: new NodeFiles({ roots: [settings.dataFolder] }),
    directory: folder("secure"),
    keyFile: path.join(settings.keyFolder, "secure-store.key"),
  });
  const shell = new AppShell({ filesDirectory: directories.support, secureStore });
  const files = new NodeFiles({ roots: appFolders });
  const { http, analytics } = settings;
  const services = new PlatformServices({ files, secureStore, workers, http, analytics });
  const engine = PageEngine.start({
    profile: settings.engineProfile,
    temporary: directories.temporary,
    downloads: downloadsFolderIn(directories.support),
    extensions: path.join(directories.support, "plugins"),
    isApp: (url) => server.isOwnHost(URL.parse(url)?.host),
    http,
  });
  const films = new FilmPlayers(appFolders);
  const parts: HostPart[] = [services, shell, films, onceStarted(engine)];

  const sessions = new PageSessions(parts, directories);
  const server = await PageServer.start({ port: settings.port, sessions, pictureFolders: appFolders, films });
  const closed = Promise.withResolvers<void>();
  const onWindowClosed = () => {
    if (!sessions.hasPage) closed.resolve();
  };
  const window = settings.window ? new AppWindow(settings.dataFolder, onWindowClosed) : null;

  function open(urls: readonly string[]): string {
    for (const url of urls) shell.handOver(url);
    if (sessions.hasPage) window?.show();
    else window?.open(server.address);
    return server.address;
  }

  return {
    open,
    answer(request) {
      if (request.type === "open") return open(request.urls);
      if (request.type === "recordShell") return shell.record(request.method, request.answer);
      if (request.type === "pretendNetwork") return engine.then(({ network }) => network.pretend(request.state));
      return shell.takeCalls();
    },
    engineFailure: new Promise((resolve) => engine.catch(resolve)),
    closed: closed.promise,
    async stop() {
      await sessions.stop();
      server.stop();
      const closed = window?.close();
      for (const part of parts) await part.stop?.();
      await closed;
    },
  };
}

/** Lets the page load while a part of the host still starts. Only the page's first call waits for it. */
function onceStarted(starting: Promise<HostPart>): HostPart {
  return {
    attach: async (session) => (await starting).attach(session),
    // What never started has nothing to end.
    stop: async () => (await starting.catch(() => null))?.stop?.(),
  };
}
