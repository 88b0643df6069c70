import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { builtPages, pageArchives, rolldownOptions } from "./tools/page-archives.ts";

/** The servers that a build talks to. Partner ads come from nowhere unless a build names their address. */
const settings = ["NIMBREL_API_ENV", "NIMBREL_PARTNER_ADS"];

export default defineConfig({
  plugins: [
    react(),
    pageArchives({ activity: builtPages("src/member/activity-pages") }),
    {
      name: "build-settings",
      // Tells `npm start` whether this build is the one that is wanted.
      generateBundle() {
        const values = settings.map((name) => [name, process.env[name] ?? ""]);
        this.emitFile({ type: "asset", fileName: "settings.json", source: JSON.stringify(Object.fromEntries(values)) });
      },
    },
  ],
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
