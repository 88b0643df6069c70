import type { BackgroundWorkers } from "./background-workers.ts";
import type { Files } from "./files.ts";
import type { FrameSocket } from "./frame-socket.ts";
import type { HttpClient } from "./http.ts";
import type { Messenger } from "./messenger.ts";
import type { SecureStore } from "./secure-store.ts";

/** Absolute paths without a slash at the end. */
export interface AppDirectories {
  /** The database and the armor's files. */
  readonly support: string;
  readonly documents: string;
  readonly temporary: string;
}

/** Everything that the app asks of the machine. The page's reaches the host, the tests' is served directly. */
export interface Platform {
  /** The native channels: the page engine and `app_shell`. */
  readonly messenger: Messenger;
  readonly frames: FrameSocket;
  readonly directories: AppDirectories;
  readonly files: Files;
  readonly http: HttpClient;
  readonly workers: BackgroundWorkers;
  readonly secureStore: SecureStore;
  /**
   * The address of a picture file for an image element. `version` changes with the content, or an old
   * picture may be shown from memory.
   */
  pictureAddress(path: string, version?: string | number): string;
  /** The bytes of an asset that ships with the app ("brand/brand.json"); null when there is none. */
  readAsset(name: string): Promise<Uint8Array | null>;
  listAssets(): Promise<string[]>;
}
