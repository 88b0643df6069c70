import { BrandPack, featureSwitchOr } from "../brand/brand-pack.ts";
import { takeInstallCode } from "../platform/app-shell.ts";
import { BrandEventSink, trackInstallAttribution } from "../reporting/brand-events.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { debugPrint } from "../toolkit/error-reporter.ts";

/** Where a new member came from: sent once with the registration. */
export interface FirstTouchAttribution {
  readonly channel: string | null;
  readonly installId: string | null;
  readonly traceId: string | null;
}

/**
 * Reports the first start after the installation, once for all time. Whoever has been through the first run
 * already comes from a version that didn't note it: that is no new installation.
 */
export async function reportInstallOnce(table: SettingsTable, onboardingDone: boolean): Promise<void> {
  if (BrandEventSink.current === null) return;
  if ((await table.getSetting("brand_install_reported")) !== null) return;
  await table.setSetting("brand_install_reported", "1");
  if (onboardingDone) return;
  const asksForCode = featureSwitchOr(BrandPack.current, "install_clipboard", false);
  const code = asksForCode ? await takeInstallCode().catch(() => null) : null;
  if (code !== null) await table.setSetting("brand_install_trace_id", code);
  trackInstallAttribution(code);
}

/** `installId` is that of the member event queue; null while there is none. */
export async function firstTouchAttribution(
  table: Pick<SettingsTable, "getSetting">,
  installId: string | null,
): Promise<FirstTouchAttribution> {
  let traceId: string | null = null;
  try {
    traceId = await table.getSetting("brand_install_trace_id");
  } catch (error) {
    debugPrint(`first touch: trace id unreadable: ${error instanceof Error ? error.name : typeof error}`);
  }
  return { channel: BrandPack.current.channel, installId, traceId };
}
