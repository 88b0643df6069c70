import { defineConfig } from "@playwright/test";

/** Debian's own Chromium, as for the page engine. */
const program = process.env.NIMBREL_CHROMIUM || "/usr/bin/chromium";

export default defineConfig({
  testDir: "e2e",
  fullyParallel: true,
  forbidOnly: Boolean(process.env.CI),
  // Generous, for busy machines: no test waits for time to pass.
  timeout: 90_000,
  expect: { timeout: 20_000 },
  reporter: [["list"]],
  use: {
    viewport: { width: 412, height: 900 },
    locale: "en-US",
    screenshot: "only-on-failure",
    launchOptions: {
      executablePath: program,
      args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
    },
  },
});
