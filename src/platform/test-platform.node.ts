import { mkdirSync, mkdtempSync, readdirSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { NodeBackgroundWorkers } from "./background-workers.node.ts";
import type { BackgroundWorker } from "./background-workers.ts";
import { NodeFiles } from "./files.node.ts";
import { NodeHttpClient, type NodeHttpOptions } from "./http.node.ts";
import { linkedMessengers } from "./message-link.ts";
import type { Messenger } from "./messenger.ts";
import type { Platform } from "./platform.ts";
import { NodeSecureStore } from "./secure-store.node.ts";

export interface TestPlatform extends Platform {
  /** The native side's end of the channels: install fakes of the page engine and `app_shell` on it. */
  readonly native: Messenger;
  /** The temporary folder that holds all of this platform's directories. */
  readonly folder: string;
}

const assets = fileURLToPath(new URL("../../assets", import.meta.url));

/**
 * A platform on a fresh temporary folder, with real files, HTTP and workers. Hand it the test's context, and
 * everything is released when the test ends.
 */
export function openTestPlatform(
  test: { after(release: () => Promise<void>): void },
  options: { http?: NodeHttpOptions } = {},
): TestPlatform {
  const folder = mkdtempSync(join(tmpdir(), "nimbrel-test-"));
  const directories = {
    support: join(folder, "support"),
    documents: join(folder, "documents"),
    temporary: join(folder, "temporary"),
  };
  for (const directory of Object.values(directories)) mkdirSync(directory);
  const [messenger, native] = linkedMessengers();
  const files = new NodeFiles();
  const http = new NodeHttpClient(options.http);
  const workers = new NodeBackgroundWorkers();
  const started: BackgroundWorker[] = [];
  test.after(async () => {
    await Promise.all(started.map((worker) => worker.stop()));
    messenger.close("the test has ended");
    native.close("the test has ended");
    await http.close();
    await rm(folder, { recursive: true, force: true });
  });
  return {
    messenger,
    native,
    folder,
    directories,
    files,
    http,
    frames: { send: () => true, listen: () => () => {} },
    workers: {
      async start(name, options) {
        const worker = await workers.start(name, options);
        started.push(worker);
        return worker;
      },
    },
    secureStore: new NodeSecureStore({
      files,
      directory: join(directories.support, "secure"),
      keyFile: join(folder, "keys", "secure-store.key"),
    }),
    pictureAddress: (path, version) => `file://${path}${version === undefined ? "" : `?${version}`}`,
    async readAsset(name) {
      return readFile(join(assets, name)).catch(() => null);
    },
    async listAssets() {
      return readdirSync(assets, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name).slice(assets.length + 1));
    },
  };
}
