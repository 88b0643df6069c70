import { type JsonMembers, membersOf } from "../formats/json.ts";
import { parseUri } from "../formats/uri.ts";
import { type DownloadErrorKind, downloadErrorKinds } from "./download-failure.ts";
import { partValidatorOf, type TransferMemo } from "./transfer-calls.ts";

/** Stored by these names. */
export type DownloadTaskState = "queued" | "running" | "paused" | "failed" | "completed" | "canceled";

const states: readonly DownloadTaskState[] = ["queued", "running", "paused", "failed", "completed", "canceled"];

/** What a queued task waits for, other than its turn. */
export type DownloadWait = "wifi" | "network";

type Headers = Readonly<Record<string, string>>;

/** One download as the screens see it: the same object until something has changed. */
export interface DownloadTaskView {
  readonly id: string;
  readonly state: DownloadTaskState;
  readonly url: string;
  readonly filePath: string;
  readonly received: number;
  /** Null while nobody knows. */
  readonly total: number | null;
  /** Bytes a second. */
  readonly speed: number;
  readonly error: DownloadErrorKind | null;
  /** Whether it couldn't go on where it was, and has begun again. */
  readonly restarted: boolean;
  readonly kind: string;
  readonly wifiOnly: boolean;
  readonly waitsFor: DownloadWait | null;
  /** False while stopping would lose the file, since its address gives it only once. */
  readonly canPause: boolean;
  /** Whether another attempt goes on where this one has ended. */
  readonly canGoOn: boolean;
  readonly pageUrl: string | null;
  readonly createdAt: number | null;
  readonly finishedAt: number | null;
  readonly incognito: boolean;
  readonly sniffed: boolean;
  readonly waitingForKey: boolean;
  /** Whether the file is getting its name right now. Before that, `filePath` may be somebody else's file. */
  readonly isMoving: boolean;
}

export interface DownloadTaskFields {
  readonly id: string;
  readonly serial: number;
  readonly url: string;
  readonly filePath: string;
  readonly headers?: Headers;
  readonly keyHeaders?: Headers | null;
  readonly needsKey?: boolean;
  readonly pageUrl?: string | null;
  readonly tabId?: number | null;
  readonly kind?: string;
  readonly hints?: Readonly<Record<string, unknown>>;
  readonly storage?: string;
  readonly sniffed?: boolean;
  readonly createdAt?: number | null;
}

/** A download and what the manager knows of it. */
export class DownloadTask {
  readonly id: string;
  /** Its place in the queue. */
  readonly serial: number;
  readonly headers: Headers;
  /** Headers with keys to the source. They are never stored, so after a restart the task can't be loaded. */
  readonly keyHeaders: Headers | null;
  readonly needsKey: boolean;
  readonly pageUrl: string | null;
  readonly tabId: number | null;
  readonly kind: string;
  /** Whose cookies the server gets, as `EngineStorages` names them. */
  readonly storage: string;
  readonly sniffed: boolean;
  readonly createdAt: number | null;

  url: string;
  hints: Readonly<Record<string, unknown>>;
  /** Where the file will lie or lies; its name may still change until it does. */
  filePath: string;
  /** The file gets its name right now: after a kill it may be there or not. */
  isMoving = false;
  state: DownloadTaskState = "queued";
  error: DownloadErrorKind | null = null;
  received = 0;
  total: number | null = null;
  speed = 0;
  wifiOnly = false;
  waitsFor: DownloadWait | null = null;
  memo: TransferMemo = {};
  restarted = false;
  finishedAt: number | null = null;
  /** It was removed, or will be in a moment: nobody may use it any more. */
  isRemoved = false;
  isCanceling = false;
  /** What loads it right now. */
  run: { readonly abort: AbortController; readonly ended: Promise<void> } | null = null;

  constructor(fields: DownloadTaskFields) {
    this.id = fields.id;
    this.serial = fields.serial;
    this.url = fields.url;
    this.filePath = fields.filePath;
    this.headers = fields.headers ?? {};
    this.keyHeaders = fields.keyHeaders ?? null;
    this.needsKey = fields.needsKey ?? this.keyHeaders !== null;
    this.pageUrl = fields.pageUrl ?? null;
    this.tabId = fields.tabId ?? null;
    this.kind = fields.kind ?? "file";
    this.hints = fields.hints ?? {};
    this.storage = fields.storage ?? "";
    this.sniffed = fields.sniffed ?? false;
    this.createdAt = fields.createdAt ?? null;
  }

  set(changes: Partial<DownloadTask>): this {
    return Object.assign(this, changes);
  }

  get incognito(): boolean {
    return this.storage === "incognito";
  }

  get waitingForKey(): boolean {
    return this.needsKey && this.keyHeaders === null && this.state !== "completed";
  }

  /** Whether the address may be asked again: not so for what a page has made or sent. */
  get isRepeatable(): boolean {
    return /^https?:/i.test(this.url);
  }

  /** The engine's id of its own download of this file, while the engine still holds that. */
  get begun(): string | null {
    return typeof this.hints.begun === "string" ? this.hints.begun : null;
  }

  get canPause(): boolean {
    return !this.isMoving && (this.begun === null || (this.isRepeatable && this.hints.canWait === true));
  }

  get canGoOn(): boolean {
    // A server that had to begin anew once seems to give no parts.
    return this.received > 0 && (this.kind !== "file" || (partValidatorOf(this.memo) !== null && !this.restarted));
  }

  view(): DownloadTaskView {
    const { id, state, url, filePath, received, total, speed, error, restarted, kind, wifiOnly, waitsFor } = this;
    const { canPause, canGoOn, pageUrl, createdAt, finishedAt, incognito, sniffed, waitingForKey, isMoving } = this;
    return {
      id,
      state,
      url,
      filePath,
      received,
      total,
      speed,
      error,
      restarted,
      kind,
      wifiOnly,
      waitsFor,
      canPause,
      canGoOn,
      pageUrl,
      createdAt,
      finishedAt,
      incognito,
      sniffed,
      waitingForKey,
      isMoving,
    };
  }

  toJson(): Record<string, unknown> {
    const { id, serial, url, headers, pageUrl, tabId, filePath, state, error, received, total, kind, hints } = this;
    const { wifiOnly, memo, restarted, createdAt, finishedAt, sniffed, storage, needsKey, isMoving } = this;
    return {
      id,
      serial,
      url,
      headers,
      pageUrl,
      tabId,
      filePath,
      state,
      error,
      received,
      total,
      kind,
      hints,
      wifiOnly,
      memo,
      restarted,
      createdAt,
      finishedAt,
      sniffed,
      ...(storage && { storage }),
      ...(needsKey && { needsKey }),
      ...(isMoving && { isMoving }),
    };
  }

  /** Null without an id, an address or a place for the file. */
  static fromJson(json: unknown): DownloadTask | null {
    const record = membersOf(json) ?? {};
    const { id, url, filePath, state, error, memo, pageUrl } = record;
    if (typeof id !== "string" || typeof filePath !== "string" || !parseUri(String(url))) return null;
    const task = new DownloadTask({
      id,
      url: String(url),
      filePath,
      serial: integerOf(record.serial) ?? 0,
      headers: Object.fromEntries(
        Object.entries(membersOf(record.headers) ?? {}).filter((entry): entry is [string, string] => isText(entry[1])),
      ),
      needsKey: record.needsKey === true,
      pageUrl: isText(pageUrl) && parseUri(pageUrl) ? pageUrl : null,
      tabId: integerOf(record.tabId),
      kind: isText(record.kind) ? record.kind : "file",
      hints: membersOf(record.hints) ?? {},
      storage: isText(record.storage) ? record.storage : "",
      sniffed: record.sniffed === true,
      createdAt: integerOf(record.createdAt) ?? integerOf(Number.parseInt(id, 10)),
    });
    task.state = states.find((one) => one === state) ?? "queued";
    task.error = downloadErrorKinds.find((one) => one === error) ?? null;
    task.received = integerOf(record.received) ?? 0;
    task.total = integerOf(record.total);
    task.wifiOnly = record.wifiOnly === true;
    task.restarted = record.restarted === true;
    task.finishedAt = integerOf(record.finishedAt);
    task.isMoving = record.isMoving === true;
    task.memo = membersOf(memo) ?? memoOfOlderRecord(record, task.total);
    return task;
  }
}

/** Older versions kept the validators beside the other fields. */
function memoOfOlderRecord({ etag, lastModified }: JsonMembers, total: number | null): TransferMemo {
  return {
    ...(isText(etag) && { etag }),
    ...(isText(lastModified) && { lastModified }),
    ...(total !== null && { total }),
  };
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function integerOf(value: unknown): number | null {
  return Number.isInteger(value) ? (value as number) : null;
}
