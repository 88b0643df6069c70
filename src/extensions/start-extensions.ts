import { activityHubUrl } from "../addresses/activity-section.ts";
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { setLocalPageOrigins } from "../addresses/page-kinds.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { EngineApi } from "../platform/engine/engine-api.ts";
import type { Platform } from "../platform/platform.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { type Clock, delay } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { PageHosts } from "./page-hosts.ts";
import type { ExtensionEngine } from "./plugins/brand-plugins.ts";
import { installBrandPlugins } from "./plugins/install-brand-plugins.ts";

/** Holds the address of the activity centre, or "". */
const SETTING = "local_page_origins";
/** The folder in which the engine keeps the extension. */
const AI_SEARCH = "ai-search";
const MAX_SCANS = 20;
const SCAN_PAUSE_MS = 1_000;

export interface ExtensionServices {
  readonly platform: Pick<Platform, "readAsset" | "workers">;
  readonly engine: {
    readonly api: Pick<EngineApi, "installLocalPages" | "installExtensionZip" | "removeExtension"> & ExtensionEngine;
  };
  /** Where the app keeps the engine's extensions; null when the machine doesn't say. */
  readonly filesDir: string | null;
  /** Whether the engine has extensions at all. */
  readonly hasExtensions: boolean;
  readonly table: SettingsTable;
  readonly clock: Clock;
  /** Settles when the app can spare the time. */
  readonly begin: Promise<void>;
}

/** Before any tab is restored, the app must know which of them show its own pages: those of the last run. */
export async function restoreLocalPageOrigins(table: SettingsTable): Promise<void> {
  const saved = await table.getSetting(SETTING);
  if (saved) setLocalPageOrigins([saved]);
}

/** Brings the pages that the app ships into the engine. Nothing waits for that but the tabs that show them. */
export function startExtensionsAtLaunch(services: ExtensionServices): PageHosts {
  const hosts = new PageHosts(services.clock);
  const installation = services.begin
    .then(() => installLocalPagesAndAiSearch(services, hosts))
    .finally(() => {
      hosts.localPagesReady.complete();
      hosts.extensionsReady.complete();
    });
  logFailure(installation, "the app's own pages not read: ");
  return hosts;
}

async function installLocalPagesAndAiSearch(services: ExtensionServices, hosts: PageHosts): Promise<void> {
  await installActivityPages(services);
  hosts.localPagesReady.complete();
  if (!services.hasExtensions) {
    aiSearchPageUrl.value = BrandPack.current.aiSearchUrl;
    return;
  }
  const plugins = await installBrandPlugins(services.platform.workers, services.engine.api, services.filesDir);
  hosts.trustedPluginIds = new Set(plugins.trustedIds);
  if (plugins.aiSearchPageUrl === null) return installAiSearch(services);
  aiSearchPageUrl.value = plugins.aiSearchPageUrl;
  await removeAiSearch(services);
}

async function installActivityPages({ platform, engine, table }: ExtensionServices): Promise<void> {
  const archive = await platform.readAsset("plugins/activity.zip");
  if (archive === null) return publish(table, []);
  try {
    const hubUrl = `${await engine.api.installLocalPages("activity", archive)}index.html#/hub`;
    publish(table, [hubUrl]);
    activityHubUrl.value = hubUrl;
  } catch (error) {
    debugPrint(`activity install failed: ${errorText(error)}`);
  }
}

function publish(table: SettingsTable, addresses: readonly string[]): void {
  setLocalPageOrigins(addresses);
  logFailure(table.setSetting(SETTING, addresses.join()), "local page origins not saved: ");
}

/** For a brand whose AI search is no plugin. */
async function installAiSearch(services: ExtensionServices): Promise<void> {
  const { platform, clock } = services;
  const { api } = services.engine;
  const archive = await platform.readAsset(`plugins/${AI_SEARCH}.zip`);
  if (archive === null) return removeAiSearch(services);
  try {
    let id = extensionIdFromAnswer(await api.installExtensionZip(AI_SEARCH, archive));
    for (let scans = 0; id === null && scans < MAX_SCANS; scans++) {
      await delay(clock, SCAN_PAUSE_MS);
      id = extensionIdFromAnswer(await api.scanExtensions());
    }
    if (id !== null) aiSearchPageUrl.value = `chrome-extension://${id}/index.html`;
  } catch (error) {
    debugPrint(`ai-search install failed: ${errorText(error)}`);
  }
}

/** Removes the AI search that an earlier version of the app has installed, if it is still there. */
async function removeAiSearch({ engine }: ExtensionServices): Promise<void> {
  await engine.api.removeExtension(AI_SEARCH).catch(() => {});
}

/**
 * The id of the AI search among the extensions that the engine tells of. Others lie in other folders: none of them may
 * ever be taken for it, or it would get its rights.
 */
function extensionIdFromAnswer(answer: string): string | null {
  const extensions = JSON.parse(answer) as readonly { readonly id: string; readonly dir: string }[];
  return extensions.find(({ dir }) => dir.split(/[\\/]/).at(-1) === AI_SEARCH)?.id ?? null;
}
