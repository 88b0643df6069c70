import { serveGallery } from "./gallery-server.ts";
import { test as base } from "./page-console.ts";

/** Tests of the kit's components, on the gallery that shows them: `openDemo("Buttons", "dark&skin=mono")`. */
export const test = base.extend<
  { openDemo: (name: string, look?: string) => Promise<void> },
  { kitGalleryAddress: string }
>({
  kitGalleryAddress: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the names from the pattern.
    async ({}, use) => {
      const gallery = await serveGallery("src/kit/gallery");
      await use(gallery.address);
      await gallery.close();
    },
    { scope: "worker" },
  ],
  openDemo: async ({ page, kitGalleryAddress }, use) => {
    await use(async (name, look = "") => {
      await page.goto(`${kitGalleryAddress}?demo=${encodeURIComponent(name)}&${look}`);
    });
  },
});
