import { mkdirSync, mkdtempSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { NodeBackgroundWorkers, type WorkerModules } from "./background-workers.node.ts";
import { NodeFiles } from "./files.node.ts";
import type { FrameSocket } from "./frame-socket.ts";
import { NodeHttpClient, type NodeHttpOptions } from "./http.node.ts";
import { linkedMessengers } from "./message-link.ts";
import type { Messenger } from "./messenger.ts";
import type { Platform } from "./platform.ts";
import { NodeSecureStore } from "./secure-store.node.ts";

export interface TestPlatform extends Platform {
  /** The native side's end of the channels: install fakes of the page engine and `app_shell` on it. */
  readonly native: Messenger;
  /** The native side's end of the frames. */
  readonly nativeFrames: FrameSocket;
  /** The temporary folder that holds all of this platform's directories. */
  readonly folder: string;
  /** The file with the key of the secure store, which can't be read while the file is elsewhere. */
  readonly secureStoreKey: string;
}

const assets = path.resolve(import.meta.dirname, "../../assets");
const assetFiles = new NodeFiles({ roots: [assets] });

/**
 * A platform on a fresh temporary folder, with real files, HTTP and workers. Hand it the test's context, and
 * everything is released when the test ends. `http` has the names and certificates of the test's servers,
 * `workers` those that the test starts.
 */
export function openTestPlatform(
  test: { after(release: () => Promise<void>): void },
  options: { http?: NodeHttpOptions; workers?: WorkerModules } = {},
): TestPlatform {
  const folder = mkdtempSync(path.join(tmpdir(), "nimbrel-test-"));
  const [support, documents, temporary] = ["support", "documents", "temporary"].map((name) => path.join(folder, name));
  const directories = { support: support!, documents: documents!, temporary: temporary! };
  for (const directory of Object.values(directories)) mkdirSync(directory);
  const [messenger, native] = linkedMessengers();
  const [frames, nativeFrames] = linkedFrameSockets();
  const files = new NodeFiles({ roots: [folder] });
  const http = new NodeHttpClient(options.http);
  const workers = new NodeBackgroundWorkers(options.workers ?? {}, options);
  const secureStoreKey = path.join(folder, "keys", "secure-store.key");
  test.after(async () => {
    await workers.stopAll();
    messenger.close("the test has ended");
    native.close("the test has ended");
    await http.close();
    // `files` does this after all writes that the test has begun and not awaited.
    await files.remove(folder);
  });
  return {
    messenger,
    native,
    frames,
    nativeFrames,
    folder,
    directories,
    files,
    http,
    workers,
    secureStore: new NodeSecureStore({ files, directory: path.join(folder, "secure"), keyFile: secureStoreKey }),
    secureStoreKey,
    pictureAddress: (file, version) => `${pathToFileURL(file)}${version === undefined ? "" : `?version=${version}`}`,
    async readAsset(name) {
      const file = path.join(assets, name);
      return (await assetFiles.info(file)) && assetFiles.read(file);
    },
    async listAssets() {
      const entries = await readdir(assets, { recursive: true, withFileTypes: true });
      const found = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name));
      return found.map((file) => path.relative(assets, file));
    },
  };
}

function linkedFrameSockets(): [FrameSocket, FrameSocket] {
  const listeners = [new Set<(message: Uint8Array) => void>(), new Set<(message: Uint8Array) => void>()] as const;
  const end = (own: 0 | 1): FrameSocket => ({
    isBehind: false,
    send(message) {
      queueMicrotask(() => {
        for (const listener of listeners[own === 0 ? 1 : 0]) listener(message);
      });
    },
    listen(listener) {
      listeners[own].add(listener);
      return () => listeners[own].delete(listener);
    },
  });
  return [end(0), end(1)];
}
