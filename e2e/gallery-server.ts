import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import react from "@vitejs/plugin-react";
import { build, preview } from "vite";

/**
 * Builds a gallery, a page that shows a room's parts without the app, and serves it until `close`. Built, it
 * opens several times faster than from its sources.
 */
export async function serveGallery(folder: string): Promise<{ address: string; close(): Promise<void> }> {
  const outDir = await mkdtemp(path.join(os.tmpdir(), "gallery-"));
  const common = { configFile: false, root: path.join(import.meta.dirname, "..", folder), logLevel: "error" } as const;
  await build({ ...common, plugins: [react()], build: { outDir, emptyOutDir: true, target: "esnext", minify: false } });
  const server = await preview({ ...common, build: { outDir }, preview: { host: "127.0.0.1", port: 0 } });
  return {
    address: server.resolvedUrls!.local[0]!,
    async close() {
      await server.close();
      await rm(outDir, { recursive: true, force: true });
    },
  };
}
