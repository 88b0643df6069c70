/*
 * Runs the app's downloads outside the app, and lays out a data folder for an app that starts
 * later. OwnDownloads joins a real manager to a media gateway and workers: opening restores the
 * manager before anyone gets it, a download is enqueued, followed to its end state and removed,
 * and closing ends the manager before the gateway. leaveDownloads goes past all of that and writes
 * the list and the settings straight to the disk.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { GatewayThread } from "../host/engine/media/gateway-thread.node.ts";
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import { DownloadManager, type DownloadSpec } from "../src/downloads/download-manager.ts";
import { downloadWorkers } from "../src/downloads/workers.node.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import type { BegunDownloads } from "../src/platform/engine/begun-downloads.ts";
import { NodeFiles } from "../src/platform/files.node.ts";
import { AppLifecycle } from "../src/toolkit/app-lifecycle.ts";
import { systemClock } from "../src/toolkit/clock.ts";

/** The app's downloads without the app: manager, media gateway and workers. */
export class OwnDownloads {
  readonly #gateway: GatewayThread;
  readonly #manager: DownloadManager;

  private constructor(gateway: GatewayThread, manager: DownloadManager) {
    this.#gateway = gateway;
    this.#manager = manager;
  }

  static async open(folder: string): Promise<OwnDownloads> {
    const gateway = new GatewayThread({}, async () => []);
    // Only `list` exists behind the cast below; calling another member of it would fail with a
    // TypeError.
    const begun: Partial<BegunDownloads> = { list: async () => [] };
    const manager = new DownloadManager({
      directory: path.join(folder, "state"),
      files: new NodeFiles(),
      workers: new NodeBackgroundWorkers(downloadWorkers),
      begun: begun as BegunDownloads,
      network: {
        // The URL alone reaches the gateway, so a source here has to answer without headers of its
        // own.
        openSource: ({ url }) => gateway.open({ url, headers: {}, userAgent: "", storage: "" }),
        closeSource: (address) => gateway.revoke(address),
        renewUrl: async () => null,
        isMetered: async () => false,
        isOnline: () => true,
      },
      clock: systemClock,
      lifecycle: new AppLifecycle(),
    });
    // Finishes before the instance exists, so no caller can enqueue ahead of the restored state.
    await manager.restore();
    return new OwnDownloads(gateway, manager);
  }

  /** Loads a file to its last name on the disk, then deletes it. */
  async download(url: string, kind: DownloadSpec["kind"] = "file"): Promise<void> {
    const manager = this.#manager;
    const id = await manager.enqueue({ url, fileName: "file.bin", kind });
    await new Promise<void>((resolve, reject) => {
      const stop = manager.subscribe(() => {
        // A notification doesn't say which task changed, so the listener looks up its own; the `!`
        // relies on the task staying listed until it is removed below.
        const view = manager.taskViews.find((one) => one.id === id)!;
        if (view.state !== "completed" && view.state !== "failed") return;
        stop();
        if (view.state === "completed") resolve();
        else reject(new Error(`the download has failed: ${view.error}`));
      });
    });
    // Reached after a completed download only, as a failed one has already thrown.
    await manager.removeTask(id, { deleteFile: true });
  }

  async close(): Promise<void> {
    // The manager opens and closes its sources through the gateway, which therefore has to outlive
    // it.
    await this.#manager.shutdown();
    await this.#gateway.stop();
  }
}

/** What an earlier run of the app would have left in its data folder: these downloads, by their places in the list. */
export async function leaveDownloads(
  data: string,
  downloads: readonly { url: string; fileName: string; kind?: string; state: string; finishedAt?: number }[],
  settings: Readonly<Record<string, string>> = {},
): Promise<void> {
  const support = path.join(data, "support");
  const state = path.join(support, "downloads/state");
  await mkdir(state, { recursive: true });
  await mkdir(path.join(data, "temporary"), { recursive: true });
  // The first download gets serial 1 and an id that ends in "-1". `fileName` leaves the record and
  // lives on as the end of `filePath`.
  const records = downloads.map(({ fileName, ...fields }, index) => {
    const serial = index + 1;
    return { ...fields, id: `1767225600000-${serial}`, serial, filePath: path.join(state, fileName) };
  });
  await writeFile(path.join(state, "downloads.json"), JSON.stringify(records));
  const database = openDatabaseFile(path.join(support, "nimbrel.sqlite"), path.join(data, "temporary"));
  // The caller's settings are spread last, so they can override `onboarding_done`.
  for (const [name, value] of Object.entries({ onboarding_done: "1", ...settings })) {
    database.prepare("INSERT INTO settings_entries VALUES (?, ?)").run(name, value);
  }
  database.close();
}
