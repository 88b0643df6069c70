/*
 * Serves the platform calls of every page from one set of shared objects. The constructor keeps
 * the files, the secure store, the analytics settings and a single HTTP client for the life of the
 * host. For each session, `attach` adds an HTTP wrapper and workers of the page's own, registers
 * all services by name on that session's messenger and leaves their clean-up to the session's end.
 * `stop` then closes the shared client, which no single session does.
 */
import { type AnalyticsKeys, NodeAnalyticsSettings } from "../src/platform/analytics-settings.node.ts";
import type { AnalyticsSettings } from "../src/platform/analytics-settings.ts";
import { listAssets, readAsset } from "../src/platform/app-assets.node.ts";
import { NodeBackgroundWorkers, type WorkerModules } from "../src/platform/background-workers.node.ts";
import { findCloud } from "../src/platform/cloud-place.node.ts";
import { NodeFiles } from "../src/platform/files.node.ts";
import type { Files } from "../src/platform/files.ts";
import { NodeHttpClient, type NodeHttpOptions } from "../src/platform/http.node.ts";
import type { HttpRelay } from "../src/platform/http-relay.ts";
import { serveService } from "../src/platform/remote-service.ts";
import type { SecureStore } from "../src/platform/secure-store.ts";
import type { WorkerRelay } from "../src/platform/worker-relay.ts";
import { PageHttp } from "./page-http.node.ts";
import type { HostPart, PageSession } from "./page-session.node.ts";
import { PageWorkers } from "./page-workers.node.ts";

/** Serves what the page's `Platform` asks for: files, HTTP, workers, the secure store and the app's assets. */
export class PlatformServices implements HostPart {
  readonly #files: Files;
  readonly #secureStore: SecureStore;
  readonly #workers: WorkerModules;
  readonly #httpOptions: NodeHttpOptions;
  readonly #http: NodeHttpClient;
  readonly #analytics: AnalyticsSettings;

  /** `files` reaches only what belongs to the app. */
  constructor(options: {
    files: Files;
    secureStore: SecureStore;
    workers: WorkerModules;
    http?: NodeHttpOptions;
    analytics?: AnalyticsKeys | null;
  }) {
    this.#files = options.files;
    this.#secureStore = options.secureStore;
    this.#workers = options.workers;
    this.#httpOptions = options.http ?? {};
    this.#http = new NodeHttpClient(options.http);
    const { analytics = null, http } = options;
    // Keys given in the options win. Without them the answer is null unless a cloud is configured,
    // in which case its reports are used with `fallback` set to null.
    this.#analytics = new NodeAnalyticsSettings(async () => {
      if (analytics || !http?.cloud) return analytics;
      const { reports } = await findCloud(http.cloud);
      return { ...reports, fallback: null };
    });
  }

  attach(session: PageSession): void {
    const { messenger } = session;
    const http = new PageHttp(this.#http);
    // Each page needs a starter of its own: `PageWorkers.stopAll` stops everything its starter
    // runs, so with a shared one the end of one page would stop the workers of the others.
    const threads = new NodeBackgroundWorkers(this.#workers, { http: this.#httpOptions });
    const workers = new PageWorkers(messenger, threads);
    serveService<Files>(messenger, "files", this.#files);
    serveService<HttpRelay>(messenger, "http", http);
    serveService<WorkerRelay>(messenger, "workers", workers);
    serveService<SecureStore>(messenger, "secureStore", this.#secureStore);
    serveService<AnalyticsSettings>(messenger, "analytics", this.#analytics);
    serveService(messenger, "assets", { read: readAsset, list: listAssets });
    session.onEnd(() => http.endAll());
    session.onEnd(() => workers.stopAll());
    session.onEnd(() => NodeFiles.settled());
  }

  async stop(): Promise<void> {
    await this.#http.close();
  }
}
