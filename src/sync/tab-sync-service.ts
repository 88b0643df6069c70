import type { AccountManager } from "../account/account-manager.ts";
import { hasErrorCode } from "../backend/api-exception.ts";
import type { ReplyHeaders } from "../backend/backend-client.ts";
import { expectObject } from "../backend/reply.ts";
import { listOf, membersOf } from "../formats/json.ts";
import { encodeUriComponent } from "../formats/uri.ts";
import type { TabSync } from "../settings/settings-store.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint } from "../toolkit/error-reporter.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import { isRefusal, Retry } from "./retry.ts";
import { parseRemoteTabsSnapshot, type SyncedDevice, type SyncedWindow, windowJson } from "./synced-device.ts";

const PATH = "/api/v1/sync/tabs";
const REPORT_DELAY_MS = 3_000;
/** A page that changes its title all the time must not hold the report back for ever. */
const LONGEST_DELAY_MS = 30_000;

/**
 * Tells the account's other devices which pages are open here, and knows which are open there.
 *
 * The server keeps the last report of each device. Its version must be above that of the one before.
 */
export class TabSyncService implements TabSync {
  /** The account's devices without this one; none while nobody is signed in. */
  readonly remoteDevices = new ValueNotifier<readonly SyncedDevice[]>([]);
  readonly #accounts: AccountManager;
  readonly #clock: Clock;
  readonly #retry: Retry;
  /** True at first: so switching it off at the start has the server delete the report of an earlier run. */
  #enabled = true;
  #accountId: bigint | null;
  /** Null until they are known. */
  #windows: readonly SyncedWindow[] | null = null;
  /** Whether the windows have changed since the last report that got through, and since when. */
  #hasNews = false;
  #newsSince: number | null = null;
  #reportTimer: Timer | null = null;
  #reporting: Promise<void> | null = null;
  /** Reports and removals: a slow removal must not take back the report that follows it. */
  readonly #changes = new JobLimit(1);
  #lastVersion = 0n;
  /** Counts the requests for the list, and removals: an answer from before a removal still has that device. */
  #lastFetch = 0;
  #etag: string | null = null;
  /** Whether the server may have a report of this device that it should delete. */
  #mustWithdraw = false;

  constructor(accounts: AccountManager, clock: Clock) {
    this.#accounts = accounts;
    this.#clock = clock;
    this.#retry = new Retry(clock, () => this.reportNow());
    this.#accountId = accounts.currentUser.value?.id ?? null;
    accounts.currentUser.subscribe(() => this.#onUserChanged());
  }

  /** Takes the tabs that are open here now, without private ones. */
  updateLocalTabs(windows: readonly SyncedWindow[]): void {
    this.#windows = windows;
    this.#reportSoon();
  }

  /** Sends a report if the tabs have changed and may be told. It never fails. */
  async reportNow(): Promise<void> {
    this.#reportTimer?.cancel();
    this.#newsSince = null;
    if (!this.#hasNews || !this.#enabled || this.#accountId === null) return;
    if (this.#reporting) {
      await this.#reporting;
      return this.reportNow();
    }
    this.#reporting = this.#report(this.#accountId).finally(() => {
      this.#reporting = null;
    });
    return this.#reporting;
  }

  /** Asks for the pages that are open on the other devices. */
  async refreshRemote(): Promise<void> {
    const accountId = this.#accountId;
    if (accountId === null) {
      this.remoteDevices.value = [];
      return;
    }
    void this.#withdraw();
    const fetch = ++this.#lastFetch;
    let received: ReplyHeaders | null = null;
    const reply = await this.#accounts.client.get(PATH, {
      query: { exclude_device: await this.#accounts.ensureSyncDeviceId() },
      headers: this.#etag === null ? {} : { "If-None-Match": this.#etag },
      onResponseHeaders: (headers) => {
        received = headers;
      },
    });
    // Without a body, the list is as it was.
    if (reply === null || fetch !== this.#lastFetch || accountId !== this.#accountId) return;
    this.remoteDevices.value = listOf(expectObject(reply).devices, parseRemoteTabsSnapshot);
    this.#etag = (received as ReplyHeaders | null)?.get("etag") ?? null;
  }

  /** Has the server forget what a device has reported. */
  async removeDevice(deviceId: string): Promise<void> {
    const accountId = this.#accountId;
    await this.#deleteReport(deviceId);
    if (accountId !== this.#accountId) return;
    this.#lastFetch++;
    this.#etag = null;
    this.remoteDevices.value = this.remoteDevices.value.filter((device) => device.deviceId !== deviceId);
  }

  /** Whether the pages that are open here may be told. Switched off, the server forgets them. */
  async setEnabled(enabled: boolean): Promise<void> {
    if (enabled === this.#enabled) return;
    this.#enabled = enabled;
    this.#mustWithdraw = !enabled;
    if (enabled) {
      this.#reportSoon();
      return;
    }
    this.#reportTimer?.cancel();
    this.#retry.reset();
    await this.#withdraw();
  }

  #onUserChanged(): void {
    const accountId = this.#accounts.currentUser.value?.id ?? null;
    if (accountId === this.#accountId) return;
    this.#accountId = accountId;
    this.#etag = null;
    this.#retry.reset();
    this.remoteDevices.value = [];
    if (accountId === null) return;
    this.#reportSoon();
    // Tab sync was perhaps switched off while another account was signed in.
    this.#mustWithdraw = !this.#enabled;
    void this.#withdraw();
  }

  #reportSoon(): void {
    if (this.#windows === null) return;
    this.#hasNews = true;
    if (!this.#enabled) return;
    const now = this.#clock.elapsed();
    this.#newsSince ??= now;
    const delay = Math.min(REPORT_DELAY_MS, Math.max(0, this.#newsSince + LONGEST_DELAY_MS - now));
    this.#reportTimer?.cancel();
    this.#reportTimer = this.#clock.after(delay, () => this.reportNow());
  }

  async #report(accountId: bigint): Promise<void> {
    this.#hasNews = false;
    try {
      await this.#sendReport(accountId, { mayRepair: true });
      if (accountId === this.#accountId) this.#retry.reset();
    } catch (error) {
      if (accountId !== this.#accountId) return;
      this.#hasNews = true;
      if (isRefusal(error)) debugPrint(`tab sync rejected: ${error.errorCode ?? error.code}`);
      else this.#retry.schedule();
    }
  }

  async #sendReport(accountId: bigint, { mayRepair }: { mayRepair: boolean }): Promise<void> {
    const { client, deviceInfo } = this.#accounts;
    const deviceId = await this.#accounts.ensureSyncDeviceId();
    if (accountId !== this.#accountId) return;
    const version = this.#nextVersion();
    try {
      const report = {
        device_id: deviceId,
        device_name: [...deviceInfo.name].slice(0, 60).join(""),
        platform: deviceInfo.type === "macos" ? "mac" : deviceInfo.type,
        version,
        windows: this.#windows!.map(windowJson),
      };
      const reply = await this.#changes.run(() => client.put(`${PATH}/device`, report));
      if (membersOf(reply)?.applied === false) debugPrint(`tab sync: report not applied (version ${version})`);
    } catch (error) {
      if (!mayRepair || accountId !== this.#accountId || !hasErrorCode(error, "stale_version")) throw error;
      // This device's clock is behind that of its last report.
      await this.#learnLastVersion(deviceId);
      await this.#sendReport(accountId, { mayRepair: false });
    }
  }

  #nextVersion(): bigint {
    const now = BigInt(Math.floor(this.#clock.now()));
    this.#lastVersion = now > this.#lastVersion ? now : this.#lastVersion + 1n;
    return this.#lastVersion;
  }

  async #learnLastVersion(deviceId: string): Promise<void> {
    const { devices } = expectObject(await this.#accounts.client.get(PATH));
    const own = listOf(devices, membersOf).find(({ device_id }) => device_id === deviceId);
    if (typeof own?.version === "bigint" && own.version > this.#lastVersion) this.#lastVersion = own.version;
  }

  /** Has the server delete this device's report, if needed. After a failure, the next fetch, sign-in or start does. */
  async #withdraw(): Promise<void> {
    const accountId = this.#accountId;
    const isWanted = () => this.#mustWithdraw && accountId !== null && accountId === this.#accountId;
    if (!isWanted()) return;
    await this.#reporting;
    try {
      const deviceId = await this.#accounts.ensureSyncDeviceId();
      if (!isWanted()) return;
      await this.#deleteReport(deviceId);
      if (isWanted()) this.#mustWithdraw = false;
    } catch (error) {
      debugPrint(`tab sync: remove own device failed, will retry: ${error}`);
    }
  }

  async #deleteReport(deviceId: string): Promise<void> {
    await this.#changes.run(() => this.#accounts.client.delete(`${PATH}/devices/${encodeUriComponent(deviceId)}`));
  }
}
