import { type Browser, chromium } from "@playwright/test";

/** The machine's own Chromium, as the page engine uses it. */
export function launchBrowser(): Promise<Browser> {
  return chromium.launch({
    executablePath: process.env.NIMBREL_CHROMIUM || "/usr/bin/chromium",
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
}
