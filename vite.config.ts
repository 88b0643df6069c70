import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
import { builtPages, pageArchives, rolldownOptions } from "./tools/page-archives.ts";

/** The servers that a build talks to. Partner ads come from nowhere unless a build names their address. */
const settings = ["NIMBREL_API_ENV", "NIMBREL_PARTNER_ADS"];

export default defineConfig({
  plugins: [react(), pageArchives({ activity: builtPages("src/member/activity-pages") }), buildRecord()],
  // The host serves the page under a path that changes with every start.
  base: "./",
  publicDir: false,
  envPrefix: settings,
  // Settings come from the environment alone.
  envDir: false,
  build: {
    target: "esnext",
    modulePreload: { polyfill: false },
    // The page's security policy takes fonts and scripts only from files of their own.
    assetsInlineLimit: 0,
    // It comes from the same machine: one file is read faster than many.
    chunkSizeWarningLimit: 10_000,
    rolldownOptions,
  },
});

/** Tells `npm start` what has gone into the build, so that it knows when another one is needed. */
function buildRecord(): Plugin {
  let begunAt = 0;
  return {
    name: "build-record",
    buildStart() {
      begunAt = Date.now();
    },
    generateBundle() {
      const values = settings.map((name) => [name, process.env[name] ?? ""]);
      const source = JSON.stringify({ begunAt, settings: Object.fromEntries(values) });
      this.emitFile({ type: "asset", fileName: "build.json", source });
    },
  };
}
