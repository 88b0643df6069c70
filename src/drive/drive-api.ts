import { ApiException, hasErrorCode, SESSION_CHANGED } from "../backend/api-exception.ts";
import type { BackendClient } from "../backend/backend-client.ts";
import { encodeUriComponent } from "../formats/uri.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import {
  type DriveCategory,
  type DriveFile,
  type DriveSortKey,
  type DriveSortOrder,
  driveCategories,
  driveFileFromJson,
} from "./drive-file.ts";
import { type DriveJob, driveJobFromJson } from "./drive-job.ts";
import { type DriveOfflineJob, driveOfflineJobFromJson } from "./drive-offline-job.ts";
import { DriveReply } from "./drive-reply.ts";

export interface DriveFilePage {
  readonly items: readonly DriveFile[];
  /** Null after the last page. */
  readonly nextCursor: string | null;
}

export interface DriveSearchPage extends DriveFilePage {
  /** Null when the server doesn't tell. */
  readonly total: number | null;
}

/** How a folder's list is made up, folders first. */
export interface DriveFileStats {
  readonly folders: number;
  readonly files: number;
  readonly buckets: readonly DriveStatsBucket[];
}

/** Neighbours in a list that share a label. */
export interface DriveStatsBucket {
  readonly label: string;
  /** Leads `listFiles` to the first of them. */
  readonly seek: string;
  /** Its place in the whole list, folders included. */
  readonly startIndex: number;
}

export interface DriveCategoryUsage {
  readonly category: DriveCategory;
  readonly bytes: number;
}

export interface DriveDownloadLink {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

/** What other devices have uploaded since somebody last looked. */
export interface DriveArrivals {
  readonly count: number;
  readonly items: readonly DriveFile[];
}

export interface DriveQuota {
  readonly usedBytes: number;
  readonly limitBytes: number;
}

export interface PhotoMonth {
  /** "2024-03" */
  readonly month: string;
  readonly count: number;
}

/** A film and where it was stopped. All times are in milliseconds. */
export interface DriveResumeEntry {
  readonly file: DriveFile;
  readonly position: number;
  readonly duration: number;
  /** How long ago that was when the server answered. */
  readonly age: number;
}

export interface DriveTrashItem {
  readonly file: DriveFile;
  /** When it will be gone for good. */
  readonly purgeAt: number;
}

export interface DriveShare {
  readonly id: string;
  /** The code that one passes on. */
  readonly code: string;
  readonly name: string;
  /** Null when it never ends. */
  readonly expiresAt: number | null;
}

export interface DriveVaultStatus {
  readonly setUp: boolean;
  readonly encryption: "on" | "pending" | "off";
  readonly encrypting: number;
  readonly unencryptable: number;
}

/** An open private space. It is nowhere but in memory. */
export interface DriveVaultSession {
  readonly token: string;
  readonly rootId: string;
}

/** The content of a file, or of one of its parts, goes to this address. */
export interface UploadTarget {
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

export interface PartUploadTarget extends UploadTarget {
  readonly offset: number;
  readonly length: number;
}

export interface UploadAnnouncement {
  readonly name: string;
  readonly size: number;
  readonly contentType: string | null;
  /** Null for the drive's top level. */
  readonly parentId: string | null;
}

export interface DriveListQuery {
  readonly limit: number;
  readonly sort: DriveSortKey;
  readonly order: DriveSortOrder;
  readonly parent?: string | null;
  readonly cursor?: string | null;
  /** Where to begin without a cursor: at the top, or at a bucket's first file. */
  readonly seek?: string | null;
  readonly skip?: number;
  readonly foldersOnly?: boolean;
}

export interface DriveRecentQuery {
  readonly category?: DriveCategory | null;
  readonly month?: string | null;
  /** Minutes east of UTC: months begin where the person is. */
  readonly timeZoneOffset?: number | null;
  readonly cursor?: string | null;
  readonly limit?: number;
}

const ROOT = "/api/v1/drive";

/**
 * Everything that the app asks of the drive's server.
 *
 * Failures are the `ApiException`s of the backend client, or a `TypeError` for a reply that can't be read;
 * `driveErrorMessage` has the text for each.
 */
export class DriveApi {
  readonly backend: BackendClient;
  /**
   * The open private space; null while it is locked. Every call carries its token.
   *
   * Whatever shows something private ends when this becomes null.
   */
  readonly vault = new ValueNotifier<DriveVaultSession | null>(null);
  /** Tells each time when somebody has watched a film here, once the server knows how far. */
  readonly filmsWatched = new BroadcastStream<void>();

  constructor(backend: BackendClient) {
    this.backend = backend;
  }

  get vaultToken(): string | null {
    return this.vault.value?.token ?? null;
  }

  /** The folder that is the private space's top level. */
  get vaultRootId(): string | null {
    return this.vault.value?.rootId ?? null;
  }

  get vaultHeaders(): Readonly<Record<string, string>> {
    const token = this.vaultToken;
    return token === null ? {} : { "X-Drive-Vault": token };
  }

  get(path: string, query: Readonly<Record<string, string>> = {}): Promise<unknown> {
    return this.backend.get(path, { headers: this.vaultHeaders, query });
  }

  post(path: string, body?: unknown): Promise<unknown> {
    return this.backend.post(path, { headers: this.vaultHeaders, body });
  }

  delete(path: string): Promise<unknown> {
    return this.backend.delete(path, { headers: this.vaultHeaders });
  }

  // Browsing

  async listFiles({ limit, sort, order, parent, cursor, seek, skip = 0, foldersOnly }: DriveListQuery) {
    const query = {
      ...given({ parent, sort, order, cursor, seek, skip: skip > 0 ? String(skip) : null }),
      limit: String(limit),
      ...(foldersOnly && { kind: "folder" }),
    };
    return readPage(await this.get(`${ROOT}/files`, query));
  }

  async fileStats(parent: string | null, sort: DriveSortKey, order: DriveSortOrder): Promise<DriveFileStats> {
    const reply = new DriveReply(await this.get(`${ROOT}/files/stats`, given({ parent, sort, order })));
    reply.integer("total_bytes");
    return {
      folders: reply.integer("folders"),
      files: reply.integer("files"),
      buckets: reply.list("buckets", (bucket) => {
        bucket.integer("count");
        return {
          label: bucket.text("label"),
          seek: bucket.text("seek"),
          startIndex: bucket.integer("start_index"),
        };
      }),
    };
  }

  /** The folders from the top level down to this one. */
  async folderPath(folderId: string): Promise<readonly DriveFile[]> {
    return readItems(await this.get(`${ROOT}/files/${segment(folderId)}/path`));
  }

  /** The newest files of the whole drive, or those of one category and month. */
  async recentFiles({ category, month, timeZoneOffset, cursor, limit = 50 }: DriveRecentQuery = {}) {
    const tz = timeZoneOffset == null ? null : String(timeZoneOffset);
    return readPage(
      await this.get(`${ROOT}/files/recent`, { ...given({ category, month, tz, cursor }), limit: String(limit) }),
    );
  }

  async searchFiles(text: string, cursor: string | null = null): Promise<DriveSearchPage> {
    const reply = await this.get(`${ROOT}/files/search`, { q: text, ...given({ cursor }), limit: "50" });
    return { ...readPage(reply), total: new DriveReply(reply).optionalInteger("total") };
  }

  async fetchStarred(cursor: string | null = null): Promise<DriveFilePage> {
    return readPage(await this.get(`${ROOT}/files/starred`, { ...given({ cursor }), limit: "50" }));
  }

  async arrivals(): Promise<DriveArrivals> {
    const reply = await this.get(`${ROOT}/files/arrivals`);
    return { count: new DriveReply(reply).integer("count"), items: readItems(reply) };
  }

  async markArrivalsSeen(): Promise<void> {
    await this.post(`${ROOT}/files/arrivals/seen`);
  }

  /** Categories that this version doesn't know are left out. */
  async categoryUsage(): Promise<readonly DriveCategoryUsage[]> {
    const reply = new DriveReply(await this.get(`${ROOT}/files/categories`));
    const usages = reply.list("items", (entry): DriveCategoryUsage | null => {
      const category = driveCategories.find((name) => entry.is("category", name));
      if (!category) return null;
      entry.integer("count");
      return { category, bytes: entry.integer("bytes") };
    });
    return usages.filter((usage) => usage !== null);
  }

  async fetchQuota(): Promise<DriveQuota> {
    const reply = new DriveReply(await this.get(`${ROOT}/quota`));
    reply.integer("reserved_bytes");
    return { usedBytes: reply.integer("used_bytes"), limitBytes: reply.integer("limit_bytes") };
  }

  /** How many photos each month has. `timeZoneOffset` is in minutes east of UTC. */
  async fetchPhotoTimeline(timeZoneOffset: number): Promise<readonly PhotoMonth[]> {
    const query = { category: "image", tz: String(timeZoneOffset) };
    const reply = new DriveReply(await this.get(`${ROOT}/files/timeline`, query));
    return reply.list("months", (month) => ({ month: month.text("month"), count: month.integer("count") }));
  }

  /** The films that were begun, the last watched first. */
  async fetchResumeList(): Promise<readonly DriveResumeEntry[]> {
    const reply = new DriveReply(await this.get(`${ROOT}/files/resume`));
    return reply.list("items", (entry) => ({
      file: driveFileFromJson(entry.object("file")),
      position: entry.integer("position_ms"),
      duration: entry.integer("duration_ms"),
      age: entry.optionalInteger("age_ms") ?? 0,
    }));
  }

  /** `position` and `duration` are in milliseconds. */
  async savePosition(fileId: string, position: number, duration: number): Promise<void> {
    const body = { position_ms: Math.trunc(position), duration_ms: Math.trunc(duration) };
    await this.post(`${ROOT}/files/${segment(fileId)}/position`, body);
  }

  async downloadLink(fileId: string): Promise<DriveDownloadLink> {
    const reply = new DriveReply(await this.get(`${ROOT}/files/${segment(fileId)}/download`));
    return { url: reply.text("url"), headers: reply.has("headers") ? reply.texts("headers") : {} };
  }

  // Changes

  /** Without a target to the drive's top level. */
  async moveFile(fileId: string, targetId: string | null): Promise<DriveFile> {
    return readFile(await this.post(`${ROOT}/files/${segment(fileId)}/move`, { parent_id: targetId }));
  }

  async setStarred(fileId: string, starred: boolean): Promise<DriveFile> {
    return readFile(await this.post(`${ROOT}/files/${segment(fileId)}/star`, { starred }));
  }

  async renameFile(fileId: string, name: string): Promise<DriveFile> {
    return readFile(await this.post(`${ROOT}/files/${segment(fileId)}/rename`, { name }));
  }

  async trashFile(fileId: string): Promise<void> {
    await unlessGone(this.post(`${ROOT}/files/${segment(fileId)}/trash`));
  }

  async createFolder(name: string, parentId: string | null): Promise<DriveFile> {
    return readFile(await this.post(`${ROOT}/folders`, { name, ...given({ parent_id: parentId }) }));
  }

  // Trash

  async listTrash(cursor: string | null = null, inVault = false) {
    const query = { ...given({ cursor }), limit: "50", ...(inVault && { vault: "1" }) };
    const reply = new DriveReply(await this.get(`${ROOT}/trash`, query));
    const items: readonly DriveTrashItem[] = reply.list("items", (entry) => ({
      file: driveFileFromJson(entry),
      purgeAt: entry.time("purge_at"),
    }));
    return { items, nextCursor: reply.optionalText("next_cursor") };
  }

  async restoreFromTrash(id: string): Promise<DriveFile> {
    return readFile(await this.post(`${ROOT}/trash/${segment(id)}/restore`));
  }

  async deleteFromTrash(id: string): Promise<void> {
    await unlessGone(this.delete(`${ROOT}/trash/${segment(id)}`));
  }

  async emptyTrash(inVault = false): Promise<void> {
    await this.delete(`${ROOT}/trash${inVault ? "?vault=1" : ""}`);
  }

  // Jobs of the server

  /**
   * Moves or deletes many entries of one folder: those with `ids`, or without them all but the `exclude`d.
   * A move without a target goes to the drive's top level.
   */
  async startJob(options: {
    readonly isMove: boolean;
    readonly ids?: readonly string[] | null;
    readonly exclude?: readonly string[];
    readonly parentId?: string | null;
    readonly targetId?: string | null;
  }): Promise<DriveJob> {
    const { isMove, ids, exclude = [], parentId, targetId } = options;
    const body = {
      action: isMove ? "move" : "trash",
      ...given({ parent_id: parentId }),
      ...(ids && { ids }),
      ...(exclude.length > 0 && { exclude }),
      ...given({ target_id: targetId }),
    };
    return readJob(await this.post(`${ROOT}/jobs`, body));
  }

  async fetchJob(id: string): Promise<DriveJob> {
    return readJob(await this.get(`${ROOT}/jobs/${segment(id)}`));
  }

  async cancelJob(id: string): Promise<DriveJob> {
    return readJob(await this.post(`${ROOT}/jobs/${segment(id)}/cancel`));
  }

  async fetchOfflineJobs(): Promise<readonly DriveOfflineJob[]> {
    return new DriveReply(await this.get(`${ROOT}/offline`)).list("items", driveOfflineJobFromJson);
  }

  /** Has the server get a web address into the drive. */
  async startOfflineJob(url: string, title: string | null): Promise<DriveOfflineJob> {
    return readOfflineJob(await this.post(`${ROOT}/offline`, { url, title }));
  }

  async retryOfflineJob(id: string): Promise<DriveOfflineJob> {
    return readOfflineJob(await this.post(`${ROOT}/offline/${segment(id)}/retry`));
  }

  async cancelOfflineJob(id: string): Promise<DriveOfflineJob> {
    return readOfflineJob(await this.post(`${ROOT}/offline/${segment(id)}/cancel`));
  }

  // Uploads

  async createUpload(file: UploadAnnouncement): Promise<UploadTarget & { readonly uploadId: string }> {
    const reply = new DriveReply(await this.post(`${ROOT}/uploads`, announcementJson(file)));
    return { uploadId: reply.text("upload_id"), ...readTarget(reply) };
  }

  async createMultipartUpload(file: UploadAnnouncement) {
    const reply = new DriveReply(await this.post(`${ROOT}/uploads/multipart`, announcementJson(file)));
    return { uploadId: reply.text("upload_id"), partCount: reply.integer("part_count") };
  }

  /** The sizes of the parts that have arrived whole, by their numbers; the first one is 1. */
  async listUploadParts(uploadId: string): Promise<ReadonlyMap<number, number>> {
    const reply = new DriveReply(await this.get(`${ROOT}/uploads/${segment(uploadId)}/parts`));
    return new Map(reply.list("parts", (part) => [part.integer("number"), part.integer("size")]));
  }

  async partUploadTarget(uploadId: string, part: number): Promise<PartUploadTarget> {
    const reply = new DriveReply(await this.post(`${ROOT}/uploads/${segment(uploadId)}/parts/${part}/url`));
    return { ...readTarget(reply), offset: reply.integer("offset"), length: reply.integer("length") };
  }

  async completeUpload(uploadId: string): Promise<DriveFile> {
    return readFile(await this.post(`${ROOT}/uploads/${segment(uploadId)}/complete`));
  }

  /** With a token it is deleted in the name of the token's account, whoever is signed in. */
  async deleteUpload(uploadId: string, token: string | null = null): Promise<void> {
    const path = `${ROOT}/uploads/${segment(uploadId)}`;
    if (token === null) await this.delete(path);
    else await this.backend.send("DELETE", path, { auth: false, headers: { Authorization: `Bearer ${token}` } });
  }

  // Shares

  /** 0 days: it never ends. */
  async createShare(fileId: string, expiresDays: number): Promise<DriveShare> {
    const body = { file_id: fileId, expires_days: expiresDays };
    return readShare(new DriveReply(await this.post(`${ROOT}/shares`, body)));
  }

  async listShares(cursor: string | null = null) {
    const reply = new DriveReply(await this.get(`${ROOT}/shares`, { ...given({ cursor }), limit: "50" }));
    return { items: reply.list("items", readShare), nextCursor: reply.optionalText("next_cursor") };
  }

  async revokeShare(id: string): Promise<void> {
    await unlessGone(this.delete(`${ROOT}/shares/${segment(id)}`));
  }

  async lookupShareCode(code: string): Promise<{ readonly name: string; readonly size: number }> {
    const reply = new DriveReply(await this.get(`${ROOT}/shares/code/${codeSegment(code)}`));
    return { name: reply.text("name"), size: reply.integer("size") };
  }

  async saveShareCode(code: string, parentId: string | null): Promise<DriveJob> {
    const body = given({ parent_id: parentId });
    return readJob(await this.post(`${ROOT}/shares/code/${codeSegment(code)}/save`, body));
  }

  // The private space

  async fetchVaultStatus(): Promise<DriveVaultStatus> {
    const reply = new DriveReply(await this.get(`${ROOT}/vault`));
    return {
      setUp: reply.is("set_up", true),
      encryption: reply.is("encryption", "on") ? "on" : reply.is("encryption", "pending") ? "pending" : "off",
      encrypting: reply.optionalInteger("encrypting") ?? 0,
      unencryptable: reply.optionalInteger("unencryptable") ?? 0,
    };
  }

  /** Makes the private space and opens it. */
  setUpVault(password: string, remember: boolean): Promise<DriveVaultUnlock> {
    return this.#openVault("setup", { password, remember });
  }

  /** `remember` asks for a key with which this device can open the space again. */
  unlockVault(options: { password?: string; deviceKey?: string; remember?: boolean }): Promise<DriveVaultUnlock> {
    const { password, deviceKey, remember = false } = options;
    return this.#openVault("unlock", { ...given({ password, device_key: deviceKey }), remember });
  }

  async changeVaultPassword(oldPassword: string, newPassword: string): Promise<void> {
    await this.post(`${ROOT}/vault/password`, { old_password: oldPassword, new_password: newPassword });
  }

  /** Locked here at once, whatever the server says. */
  async lockVault(): Promise<void> {
    const headers = this.vaultHeaders;
    if (this.vaultToken === null) return;
    this.vault.value = null;
    await this.backend.post(`${ROOT}/vault/lock`, { headers }).catch(() => {});
  }

  async #openVault(path: string, body: unknown): Promise<DriveVaultUnlock> {
    const { account } = this.backend;
    const generation = account?.generation;
    const reply = new DriveReply(await this.post(`${ROOT}/vault/${path}`, body));
    // Otherwise one person's private space would be open for another.
    if (account?.generation !== generation) throw new ApiException(SESSION_CHANGED, "session changed");
    const session = { token: reply.text("token"), rootId: reply.text("root_id") };
    const deviceKey = reply.optionalText("device_key");
    this.vault.value = session;
    return { deviceKey };
  }
}

export interface DriveVaultUnlock {
  /** Opens the space on this device without the password. Only the device's own vault may keep it. */
  readonly deviceKey: string | null;
}

/** For deletions: what another device has deleted already is gone as well. */
async function unlessGone(deleting: Promise<unknown>): Promise<void> {
  try {
    await deleting;
  } catch (error) {
    if (!hasErrorCode(error, "not_found")) throw error;
  }
}

/** Whether the drive can't be used until somebody signs in. */
export function isDriveAuthError(error: unknown): boolean {
  return error instanceof ApiException && (error.httpStatus === 401 || error.errorCode === "unauthorized");
}

/** The fields that have a value. */
function given(fields: Readonly<Record<string, string | null | undefined>>): Record<string, string> {
  return Object.fromEntries(Object.entries(fields).filter((entry): entry is [string, string] => entry[1] != null));
}

/** An id as one segment of a path. */
function segment(id: string, refusal = "not_found"): string {
  // Such ids would lead to another address. No entry has one, so this fails as the server would refuse it.
  if (["", ".", ".."].includes(id)) throw new ApiException(404, "no id", { errorCode: refusal });
  return encodeUriComponent(id);
}

function codeSegment(code: string): string {
  return segment(code.trim(), "share_not_found");
}

function announcementJson({ name, size, contentType, parentId }: UploadAnnouncement): Record<string, unknown> {
  return { name, size, ...given({ content_type: contentType, parent_id: parentId }) };
}

function readFile(reply: unknown): DriveFile {
  return driveFileFromJson(new DriveReply(reply));
}

function readItems(reply: unknown): readonly DriveFile[] {
  return new DriveReply(reply).list("items", driveFileFromJson);
}

function readPage(reply: unknown): DriveFilePage {
  return { items: readItems(reply), nextCursor: new DriveReply(reply).optionalText("next_cursor") };
}

function readJob(reply: unknown): DriveJob {
  return driveJobFromJson(new DriveReply(reply));
}

function readOfflineJob(reply: unknown): DriveOfflineJob {
  return driveOfflineJobFromJson(new DriveReply(reply));
}

function readTarget(reply: DriveReply): UploadTarget {
  return { method: reply.text("method"), url: reply.text("url"), headers: reply.texts("headers") };
}

function readShare(reply: DriveReply): DriveShare {
  reply.integer("size");
  return {
    id: reply.text("id"),
    code: reply.text("code"),
    name: reply.text("name"),
    expiresAt: reply.optionalTime("expires_at"),
  };
}
