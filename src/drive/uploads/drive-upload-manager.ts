import type { AccountManager } from "../../account/account-manager.ts";
import type { NetWorker } from "../../data/net-worker.ts";
import { driveUrlRenewal } from "../../downloads/open-downloads.ts";
import { vaultClear } from "../../platform/app-shell.ts";
import type { Platform } from "../../platform/platform.ts";
import type { EngineHost } from "../../tabs/engine-host.ts";
import { type Clock, delay } from "../../toolkit/clock.ts";
import { logFailure } from "../../toolkit/error-reporter.ts";
import { DriveApi } from "../drive-api.ts";
import { driveFileIdOf, driveFileUrl } from "../drive-download.ts";
import { thumbnailReader } from "../drive-thumbnail.ts";
import { ShellServices } from "../shell-services.ts";
import { type DriveUploadItem, DriveUploadQueue } from "./drive-upload-queue.ts";
import { InterruptedUploads } from "./interrupted-uploads.ts";
import type { FoundUpload } from "./kept-upload.ts";

export interface DriveUploadManagerOptions {
  readonly platform: Pick<Platform, "files" | "workers" | "directories">;
  readonly accounts: AccountManager;
  readonly netWorker: NetWorker;
  readonly clock: Clock;
  readonly network: Pick<EngineHost, "onlineNotifier" | "networkSwitches">;
}

interface AccountQueue {
  readonly queue: DriveUploadQueue;
  /** Null while nobody is signed in. */
  account: bigint | null;
  /** For the last requests of an account that has signed out. */
  lastToken: Promise<string> | null;
}

const LONGEST_THUMBNAIL_PAUSE_MS = 16_000;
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
  readonly #interrupted: InterruptedUploads;
  /** Accounts that were removed from this device: not even the names of their files are stored any more. */
  readonly #removed = new Set<string>();
  /** The uploads that the last run of the app hasn't finished; null once they have been dealt with. */
  #leftovers: Promise<readonly FoundUpload[]> | null;

  constructor({ platform, accounts, netWorker, clock, network }: DriveUploadManagerOptions) {
    this.api = new DriveApi(accounts.client);
    this.shell = new ShellServices(platform);
    this.#accounts = accounts;
    this.#clock = clock;
    this.#accountId = accounts.currentUser.value?.id ?? null;
    accounts.currentUser.subscribe(() => this.#onAccountChanged());
    accounts.signOutHooks.install((token) => this.shutdown(token));
    accounts.removalHooks.install((id) => {
      this.#removed.add(String(id));
      return this.#interrupted.take(String(id));
    });
    const { files, directories } = platform;
    const tryAgain = () => this.#current?.queue.tryAgain();
    network.onlineNotifier.subscribe(tryAgain);
    network.networkSwitches.listen(tryAgain);
    this.#interrupted = new InterruptedUploads(files, directories.support);
    this.#leftovers = this.shell.uploadCache.leftovers;
    logFailure(this.#goOn(), "uploads of the last run: ");
    driveUrlRenewal.install((driveFile) => driveFileUrl(this.api, driveFileIdOf(driveFile)));
    thumbnailReader.install(async ({ key, address }, signal) => {
      if (this.api.vaultToken !== null) this.shell.privatePictures.add(key);
      for (let pauseMs = 1_000; ; pauseMs *= 2) {
        const request = netWorker.get({ url: address, ...THUMBNAIL_LIMITS });
        const cancel = () => request.cancel();
        signal.addEventListener("abort", cancel);
        const answer = await request.result.catch((error: unknown) => {
          if (signal.aborted || pauseMs > LONGEST_THUMBNAIL_PAUSE_MS) throw error;
          return null;
        });
        signal.removeEventListener("abort", cancel);
        if (answer?.status === 200) return new Blob([answer.body as Uint8Array<ArrayBuffer>]);
        if (answer) throw new Error(`drive thumbnail: status ${answer.status}`);
        // The picture is still in sight, so it is tried again after a short outage.
        await delay(clock, pauseMs);
        signal.throwIfAborted();
      }
    });
  }

  /** The transfers of the signed-in account. */
  get queue(): DriveUploadQueue {
    this.#current ??= this.#openQueue();
    return this.#current.queue;
  }

  /** The names of the signed-in account's files whose uploads were interrupted for good. Each is answered once. */
  async takeInterruptedNames(): Promise<readonly string[]> {
    await this.#goOn();
    return this.#accountId === null ? [] : this.#interrupted.take(String(this.#accountId));
  }

  /** Ends the transfers of an account that signs out. The person knows, and needn't be told of them later. */
  async shutdown(token: Promise<string>): Promise<void> {
    const current = this.#current;
    this.#current = null;
    if (current === null) return;
    current.lastToken = token;
    await current.queue.stopAll();
  }

  /**
   * Goes on with the uploads of the last run that belong to the signed-in account, and notes the names of all others as
   * interrupted. Until somebody is signed in, all of them wait.
   */
  async #goOn(): Promise<void> {
    const found = (await this.#leftovers) ?? [];
    const account = this.#accountId;
    if (account === null || this.#leftovers === null) return;
    this.#leftovers = null;
    const canGoOn = ({ upload, source }: FoundUpload) => source !== null && upload.account === String(account);
    const own = found.filter(canGoOn);
    if (own.length > 0) this.queue.restoreUploads(own);
    const lost = found.filter((one) => !canGoOn(one));
    for (const [owner, uploads] of Map.groupBy(lost, ({ upload }) => upload.account)) {
      const names = uploads.map(({ upload }) => upload.name);
      logFailure(this.#rememberInterrupted(owner, names), "interrupted uploads: ");
    }
    for (const { source } of lost) if (source) void this.shell.uploadCache.release(source.path);
  }

  async #rememberInterrupted(owner: string, names: readonly string[]): Promise<void> {
    if (!this.#removed.has(owner)) await this.#interrupted.add(owner, names);
  }

  #openQueue(): AccountQueue {
    const { api, shell } = this;
    const current: AccountQueue = {
      account: this.#accountId,
      lastToken: null,
      queue: new DriveUploadQueue({
        api,
        transport: shell.transport,
        clock: this.#clock,
        deleteUpload: (uploadId) => this.#deleteUpload(uploadId, current),
        releaseCopy: (path) => shell.uploadCache.release(path),
        keepUpload: (item) => this.#keepUpload(item, current.account),
        forgetUpload: ({ source }) => shell.uploadCache.forget(source.path),
      }),
    };
    return current;
  }

  /** Stores an upload for the next run of the app, unless it is private: names of private files are never stored. */
  #keepUpload(item: DriveUploadItem, account: bigint | null): void {
    if (item.isPrivate || account === null) return;
    const { id, source, added, targetFolderId, uploadId, partCount, allBytesSent } = item;
    const { path, name, size, contentType } = source;
    this.shell.uploadCache.keep(path, {
      account: String(account),
      added,
      place: id,
      name,
      size,
      contentType,
      targetFolderId,
      uploadId,
      partCount,
      allBytesSent,
    });
  }

  #onAccountChanged(): void {
    const previous = this.#accountId;
    this.#accountId = this.#accounts.currentUser.value?.id ?? null;
    if (this.#accountId === previous) return;
    this.#removed.delete(String(this.#accountId));
    this.api.vault.value = null;
    // A device that opens its secrets only now has the same person as before, who keeps the key.
    const isBack = previous === null && this.#accounts.isLocked;
    if (!isBack) logFailure(vaultClear(), "private space: key not deleted: ");
    const current = this.#current;
    if (previous === null) {
      if (current) current.account = this.#accountId;
      logFailure(this.#goOn(), "uploads of the last run: ");
      return;
    }
    if (current === null) return;
    this.#current = null;
    const stopped = current.queue.stopAll().then((names) => this.#rememberInterrupted(String(previous), names));
    logFailure(stopped, "uploads not stopped: ");
  }

  /** Also for an account that isn't the current one any more, as long as this device is signed in to it. */
  async #deleteUpload(uploadId: string, { account, lastToken }: AccountQueue): Promise<void> {
    if (lastToken) return this.api.deleteUpload(uploadId, await lastToken);
    if (this.#accounts.tokens?.userId === account) return this.api.deleteUpload(uploadId);
    const saved = account === null ? null : this.#accounts.savedAccountById(account);
    // Without a session nobody can: the server forgets it after a while.
    if (saved) await this.api.deleteUpload(uploadId, (await this.#accounts.freshTokensOf(saved)).token);
  }
}
