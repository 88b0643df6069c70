import { mkdir } from "node:fs/promises";
import { NodeFiles } from "../src/platform/files.node.ts";
import type { Files } from "../src/platform/files.ts";
import type { HttpClient } from "../src/platform/http.ts";
import type { HttpRelay } from "../src/platform/http-relay.ts";
import type { AppDirectories } from "../src/platform/platform.ts";
import { serveService } from "../src/platform/remote-service.ts";
import type { SecureStore } from "../src/platform/secure-store.ts";
import type { WorkerRelay } from "../src/platform/worker-relay.ts";
import { listAssets, readAsset } from "./app-assets.node.ts";
import { ConfinedFiles } from "./confined-files.node.ts";
import { PageHttp } from "./page-http.node.ts";
import type { HostPart, PageSession } from "./page-session.node.ts";
import { PageWorkers } from "./page-workers.node.ts";

/** Serves what the page's `Platform` asks for: files, HTTP, workers, the secure store and the app's assets. */
export class PlatformServices implements HostPart {
  readonly #directories: AppDirectories;
  readonly #http: HttpClient;
  readonly #secureStore: SecureStore;

  constructor(options: { directories: AppDirectories; http: HttpClient; secureStore: SecureStore }) {
    this.#directories = options.directories;
    this.#http = options.http;
    this.#secureStore = options.secureStore;
  }

  async attach(session: PageSession): Promise<void> {
    const { messenger } = session;
    const folders = Object.values(this.#directories) as string[];
    for (const folder of folders) await mkdir(folder, { recursive: true, mode: 0o700 });
    const files = new ConfinedFiles(new NodeFiles(), folders);
    const http = new PageHttp(this.#http);
    const workers = new PageWorkers(messenger);
    serveService<Files>(messenger, "files", files);
    serveService<HttpRelay>(messenger, "http", http);
    serveService<WorkerRelay>(messenger, "workers", workers);
    serveService(messenger, "secureStore", this.#secureStore);
    serveService(messenger, "assets", { read: readAsset, list: listAssets });
    session.onEnd(() => http.endAll());
    session.onEnd(() => workers.stopAll());
    session.onEnd(() => files.finish());
  }
}
