import { activityHubUrl } from "../addresses/activity-section.ts";
import { setLocalPageOrigins } from "../addresses/page-kinds.ts";
import type { EngineApi } from "../platform/engine/engine-api.ts";
import type { Platform } from "../platform/platform.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { PageHosts } from "./page-hosts.ts";

/** Holds the address of the activity centre, or "". */
const SETTING = "local_page_origins";

export interface ExtensionServices {
  readonly platform: Pick<Platform, "readAsset">;
  readonly engine: { readonly api: Pick<EngineApi, "installLocalPages"> };
  readonly table: SettingsTable;
  readonly clock: Clock;
}

/** Before any tab is restored, the app must know which of them show its own pages: those of the last run. */
export async function restoreLocalPageOrigins(table: SettingsTable): Promise<void> {
  const saved = await table.getSetting(SETTING);
  if (saved) setLocalPageOrigins([saved]);
}

/** Brings the pages that the app ships into the engine. Nothing waits for that but the tabs that show them. */
export function startExtensionsAtLaunch(services: ExtensionServices): PageHosts {
  const hosts = new PageHosts(services.clock);
  const installation = installActivityPages(services).finally(() => {
    hosts.localPagesReady.complete();
    hosts.extensionsReady.complete();
  });
  logFailure(installation, "activity pages not read: ");
  return hosts;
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
