import { isLocalPageOrigin } from "../addresses/page-kinds.ts";
import { nonEmptyString } from "../backend/reply.ts";
import { parseServerTime } from "../data/bookmark.ts";
import { type JsonMembers, listOf, membersOf } from "../formats/json.ts";
import { parseUri } from "../formats/uri.ts";
import { parseOrigin } from "../formats/web-addresses.ts";

/** An open page. Times are milliseconds since 1970. */
export interface SyncedTab {
  readonly title: string;
  readonly url: string;
  readonly iconUrl: string | null;
  readonly pinned: boolean;
  readonly lastUsedAt: number;
}

export interface SyncedWindow {
  readonly id: string;
  readonly title: string;
  readonly tabs: readonly SyncedTab[];
}

/** What another device of the account has last told of its tabs. */
export interface SyncedDevice {
  readonly deviceId: string;
  readonly deviceName: string;
  readonly platform: string;
  /** 0 when nobody knows. */
  readonly reportedAt: number;
  readonly windows: readonly SyncedWindow[];
}

const MAX_URL_LENGTH = 2048;
/** Longer names and titles are cut: nobody reads more, and drawing them takes its time. */
const MAX_TEXT_LENGTH = 1024;

/** Whether a page may be told to other devices, and opened when they tell of it. */
export function isSyncableTab({ url }: Pick<SyncedTab, "url">): boolean {
  return (
    url.length <= MAX_URL_LENGTH && parseOrigin(url) !== null && !parseUri(url)!.userInfo && !isLocalPageOrigin(url)
  );
}

export function windowJson({ id, title, tabs }: SyncedWindow): JsonMembers {
  return { id, ...(title !== "" && { title }), tabs: tabs.filter(isSyncableTab).map(tabJson) };
}

function tabJson({ title, url, iconUrl, pinned, lastUsedAt }: SyncedTab): JsonMembers {
  const icon = iconUrl === null ? {} : { icon_url: iconUrl };
  return { title, url, ...icon, pinned, last_used_at: new Date(lastUsedAt).toISOString() };
}

/** Null without an id: what is damaged is left out, tab by tab. */
export function parseRemoteTabsSnapshot(json: unknown): SyncedDevice | null {
  const { device_id, device_name, platform, reported_at, windows } = membersOf(json) ?? {};
  const deviceId = nonEmptyString(device_id);
  if (deviceId === null) return null;
  return {
    deviceId,
    deviceName: textOf(device_name),
    platform: textOf(platform),
    reportedAt: parseServerTime(reported_at),
    windows: listOf(windows, parseWindow),
  };
}

function parseWindow(json: unknown): SyncedWindow | null {
  const { id, title, tabs } = membersOf(json) ?? {};
  return typeof id === "string" ? { id, title: textOf(title), tabs: listOf(tabs, parseTab) } : null;
}

function parseTab(json: unknown): SyncedTab | null {
  const { title, url, icon_url, pinned, last_used_at } = membersOf(json) ?? {};
  const address = nonEmptyString(url);
  if (address === null) return null;
  return {
    title: textOf(title),
    url: address,
    iconUrl: nonEmptyString(icon_url),
    pinned: pinned === true,
    lastUsedAt: parseServerTime(last_used_at),
  };
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value.slice(0, MAX_TEXT_LENGTH) : "";
}
