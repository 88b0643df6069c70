/*
 * Builds the parts that the drive's routes work with and answers what several of them ask: who is
 * calling, how an entry looks to the app, and whether an account has room. A request becomes a
 * caller through its session and an optional vault token. The vault session found that way travels
 * on to the thumbnail address of an entry. The entries and the private space work with one set of
 * limits and one clock.
 */
import type { Entitlements } from "../accounts/entitlements.node.ts";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { CloudServices } from "../subject.node.ts";
import { Contents } from "./contents.node.ts";
import { type DriveLimits, driveLimits } from "./drive-limits.ts";
import { type Caller, Entries, type Entry } from "./entries.node.ts";
import { PrivateSpace } from "./private-space.node.ts";

/** What the parts of the drive share. */
export class DriveServices {
  readonly database: CloudDatabase;
  readonly limits: DriveLimits;
  readonly now: () => number;
  readonly entitlements: Entitlements;
  readonly entries: Entries;
  readonly contents: Contents;
  readonly privateSpace: PrivateSpace;
  /** Bytes that are on their way into an account's drive. */
  reservedBytes: (account: string) => number = () => 0;

  constructor(cloud: CloudServices) {
    this.database = cloud.database;
    this.limits = cloud.limits(driveLimits);
    this.now = cloud.now;
    this.entitlements = cloud.entitlements;
    this.entries = new Entries(cloud.database, this.limits, cloud.now);
    this.privateSpace = new PrivateSpace(cloud.database, this.limits, cloud.now);
    // Takes the private space as an argument, so it has to be built after it.
    this.contents = new Contents(cloud, this.limits, this.privateSpace);
  }

  /** Refuses whoever isn't signed in. */
  callerOf(request: CloudRequest): Caller {
    const { account, device } = request.session;
    const token = request.headers["x-drive-vault"];
    // Anything but a string counts as no token, so the caller goes on without a vault session.
    const vaultSession = typeof token === "string" ? this.privateSpace.sessionOf(account, token) : null;
    return { account, device, vaultSession };
  }

  fileFor(request: CloudRequest, entry: Entry): Record<string, unknown> {
    return this.fileOf(entry, this.callerOf(request).vaultSession);
  }

  /** How the app sees an entry. Private ones have a picture only for whoever has opened their space. */
  fileOf(entry: Entry, vaultSession: string | null = null): Record<string, unknown> {
    // An empty parent becomes null, the numeric star a boolean, and the time in milliseconds an
    // ISO date in UTC.
    return {
      id: entry.id,
      kind: entry.folder ? "folder" : "file",
      parent_id: entry.parent || null,
      name: entry.name,
      size: entry.size,
      content_type: entry.type,
      added_at: new Date(entry.added).toISOString(),
      starred: entry.starred === 1,
      thumb_url: this.contents.thumbnailAddressOf(entry, vaultSession),
    };
  }

  /**
   * Only checks and reserves nothing itself. Filling the storage exactly is allowed: of 50 bytes
   * with 30 taken, 20 more pass and 21 are refused.
   */
  ensureRoom(account: string, bytes: number): void {
    const taken = this.entries.usedBytes(account) + this.reservedBytes(account);
    if (taken + bytes > this.entitlements.of(account).storageBytes) throw new CloudError("quota_exceeded");
  }
}
