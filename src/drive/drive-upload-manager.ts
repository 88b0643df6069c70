import type { AccountManager } from "../account/account-manager.ts";
import type { NetWorker } from "../data/net-worker.ts";
import { vaultClear } from "../platform/app-shell.ts";
import type { Platform } from "../platform/platform.ts";
import type { Clock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { DriveApi } from "./drive-api.ts";
import { thumbnailReader } from "./drive-thumbnail.ts";
import { DriveUploadQueue } from "./drive-upload-queue.ts";
import { ShellServices } from "./shell-services.ts";

export interface DriveUploadManagerOptions {
  readonly platform: Pick<Platform, "files" | "workers" | "directories">;
  readonly accounts: AccountManager;
  readonly netWorker: NetWorker;
  readonly clock: Clock;
}

interface AccountQueue {
  readonly queue: DriveUploadQueue;
  /** Null while nobody is signed in. */
  account: bigint | null;
}

const THUMBNAIL_LIMITS = { timeoutMs: 30_000, byteLimit: 4 * 1024 * 1024 };

/**
 * The drive's services, which live as long as the app, and the transfers of whoever is signed in.
 *
 * When another account takes over, everything ends that was done for the last one: its uploads, its open private
 * space, and the key that this device had for it.
 */
export class DriveUploadManager {
  readonly api: DriveApi;
  readonly shell: ShellServices;
  readonly #accounts: AccountManager;
  readonly #clock: Clock;
  #current: AccountQueue | null = null;
  #accountId: bigint | null;
  /** The files whose uploads ended with an account's time here, for when it comes back. */
  #interrupted: { readonly account: bigint; readonly names: readonly string[] } | null = null;

  constructor({ platform, accounts, netWorker, clock }: DriveUploadManagerOptions) {
    this.api = new DriveApi(accounts.client);
    this.shell = new ShellServices(platform);
    this.#accounts = accounts;
    this.#clock = clock;
    this.#accountId = accounts.currentUser.value?.id ?? null;
    accounts.currentUser.subscribe(() => this.#onAccountChanged());
    accounts.signOutHooks.install(() => this.shutdown());
    thumbnailReader.install(async ({ key, address }, signal) => {
      if (this.api.vaultToken !== null) this.shell.privatePictures.add(key);
      const request = netWorker.get({ url: address, ...THUMBNAIL_LIMITS });
      signal.addEventListener("abort", () => request.cancel());
      const { status, body } = await request.result;
      if (status !== 200) throw new Error(`drive thumbnail: status ${status}`);
      return new Blob([body as Uint8Array<ArrayBuffer>]);
    });
  }

  /** The transfers of the signed-in account. */
  get queue(): DriveUploadQueue {
    this.#current ??= this.#openQueue();
    return this.#current.queue;
  }

  /** The names of the signed-in account's files that didn't arrive because another one took over: once. */
  takeInterruptedNames(): readonly string[] {
    if (this.#interrupted === null || this.#interrupted.account !== this.#accountId) return [];
    const { names } = this.#interrupted;
    this.#interrupted = null;
    return names;
  }

  /** Before a sign-out, while the server still knows the account. */
  async shutdown(): Promise<void> {
    const current = this.#current;
    this.#current = null;
    await Promise.all([this.api.lockVault(), current?.queue.stopAll()]);
  }

  #openQueue(): AccountQueue {
    const { api, shell } = this;
    const current: AccountQueue = {
      account: this.#accountId,
      queue: new DriveUploadQueue({
        ...{ api, transport: shell.transport, clock: this.#clock },
        deleteUpload: (uploadId) => this.#deleteUpload(uploadId, current.account),
        releaseCopy: (path) => shell.uploadCache.release(path),
      }),
    };
    return current;
  }

  #onAccountChanged(): void {
    const previous = this.#accountId;
    this.#accountId = this.#accounts.currentUser.value?.id ?? null;
    if (this.#accountId === previous) return;
    this.api.vault.value = null;
    logFailure(vaultClear(), "private space: key not deleted: ");
    const current = this.#current;
    if (current === null) return;
    if (previous === null) {
      current.account = this.#accountId;
      return;
    }
    this.#current = null;
    const stopped = current.queue.stopAll().then((names) => {
      if (names.length > 0) this.#interrupted = { account: previous, names };
    });
    logFailure(stopped, "uploads not stopped: ");
  }

  /** Also for an account that isn't the current one any more, as long as this device is signed in to it. */
  async #deleteUpload(uploadId: string, account: bigint | null): Promise<void> {
    if (this.#accounts.tokens?.userId === account) return this.api.deleteUpload(uploadId);
    const saved = account === null ? null : this.#accounts.savedAccountById(account);
    // Without a session nobody can: the server forgets it after a while.
    if (saved) await this.api.deleteUpload(uploadId, (await this.#accounts.freshTokensOf(saved)).token);
  }
}
