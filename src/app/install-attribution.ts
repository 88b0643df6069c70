import type { FirstTouchAttribution } from "../account/first-touch.ts";
import { BrandPack, featureSwitchOr } from "../brand/brand-pack.ts";
import { takeInstallCode } from "../platform/app-shell.ts";
import { trackInstallAttribution } from "../reporting/brand-events.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { debugPrint, errorName } from "../toolkit/error-reporter.ts";

const NOTED = "0";
const REPORTED = "1";

/**
 * Reports the first start after the installation, once for all time: as soon as reports are taken, also when that is
 * only in a later run. Whoever has been through the first run without a note of it comes from an older
 * version: that is no new installation.
 */
export async function reportInstallOnce(
  table: SettingsTable,
  onboardingDone: boolean,
  reportsAreTaken: Promise<unknown>,
): Promise<void> {
  const known = await table.getSetting("brand_install_reported");
  if (known === null) await table.setSetting("brand_install_reported", onboardingDone ? REPORTED : NOTED);
  if (known === null ? onboardingDone : known !== NOTED) return;
  await reportsAreTaken;
  await table.setSetting("brand_install_reported", REPORTED);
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
    debugPrint(`first touch: trace id unreadable: ${errorName(error)}`);
  }
  return { channel: BrandPack.current.channel, installId, traceId };
}
