import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { test as base } from "@playwright/test";
import react from "@vitejs/plugin-react";
import { createServer } from "vite";

/** Tests of the kit's components, on the gallery that shows them: `openDemo("Buttons", "dark&family=mono")`. */
export const test = base.extend<
  { openDemo: (name: string, look?: string) => Promise<void> },
  { kitGalleryAddress: string }
>({
  kitGalleryAddress: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the names from the pattern.
    async ({}, use) => {
      const cacheDir = await mkdtemp(path.join(os.tmpdir(), "kit-gallery-"));
      const server = await createServer({
        configFile: false,
        root: path.join(import.meta.dirname, "../src/kit/gallery"),
        cacheDir,
        plugins: [react()],
        server: { host: "127.0.0.1", port: 0, hmr: false, watch: null },
        logLevel: "error",
      });
      await server.listen();
      await use(server.resolvedUrls!.local[0]!);
      await server.close();
      await rm(cacheDir, { recursive: true, force: true });
    },
    { scope: "worker" },
  ],
  openDemo: async ({ page, kitGalleryAddress }, use) => {
    await use(async (name, look = "") => {
      await page.goto(`${kitGalleryAddress}?demo=${name}&${look}`);
    });
  },
});
