import { availableParallelism } from "node:os";
import { defineConfig } from "@playwright/test";

/** Debian's own Chromium, as for the page engine. */
const program = process.env.NIMBREL_CHROMIUM || "/usr/bin/chromium";

/**
 * Two hidden pages for an address bar that nobody sees, which took as long as the rest of a short test. The list takes
 * the place of Playwright's own, of which the others are kept.
 */
const withoutFeatures = [
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "HttpsUpgrades",
  "PaintHolding",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "SuppressFullscreenFromUnfocusedView",
  "OptimizationHints",
  "NetworkTimeServiceQuerying",
];

export default defineConfig({
  testDir: "e2e",
  globalSetup: "./e2e/build-app.ts",
  fullyParallel: true,
  // Each one waits for its page most of the time: half of the cores, as usual, would leave many idle.
  // Of those that the tests may use: Playwright itself would count all.
  workers: Math.ceil(availableParallelism() * 0.75),
  forbidOnly: Boolean(process.env.CI),
  // Generous, since some tests start several browsers, which takes a busy machine long: no test waits for time to pass.
  timeout: 240_000,
  expect: { timeout: 60_000 },
  reporter: [["list"]],
  use: {
    viewport: { width: 412, height: 900 },
    locale: "en-US",
    screenshot: "only-on-failure",
    launchOptions: {
      executablePath: program,
      args: [`--disable-features=${withoutFeatures.join()}`, ...(process.getuid?.() === 0 ? ["--no-sandbox"] : [])],
    },
  },
});
