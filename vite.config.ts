import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { builtPages, pageArchives, rolldownOptions } from "./tools/page-archives.ts";

export default defineConfig({
  plugins: [react(), pageArchives({ activity: builtPages("src/member/activity-pages") })],
  // The host serves the page under a path that changes with every start.
  base: "./",
  publicDir: false,
  // The servers that a build talks to. Partner ads come from nowhere unless a build names their address.
  envPrefix: ["VITE_", "NIMBREL_API_ENV", "NIMBREL_PARTNER_ADS"],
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
