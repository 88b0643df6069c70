import { readFile } from "node:fs/promises";
import path from "node:path";
import react from "@vitejs/plugin-react";
import { build, type Plugin, type Rolldown } from "vite";
import { packZip } from "../src/platform/zip-archive.node.ts";

const root = path.dirname(import.meta.dirname);
const brandFile = path.join(root, "assets", "brand", "brand.json");

/** On a slow machine the first start would print tables of the bundler's times. */
export const rolldownOptions = { checks: { bundlerTimings: false } };

/** The files of an archive by their path in it, and what they were made of. */
interface Pages {
  readonly files: Readonly<Record<string, string | Uint8Array>>;
  readonly sources: readonly string[];
}

/** Packs web pages that the app brings along and opens in tabs: each entry becomes "plugins/NAME.zip" of the build. */
export function pageArchives(archives: Readonly<Record<string, () => Promise<Pages>>>): Plugin {
  return {
    name: "page-archives",
    apply: "build",
    async buildStart() {
      const pack = async ([name, makePages]: [string, () => Promise<Pages>]) => {
        const { files, sources } = await makePages();
        for (const source of sources) this.addWatchFile(source);
        this.emitFile({ type: "asset", fileName: `plugins/${name}.zip`, source: packZip(files) });
      };
      await Promise.all(Object.entries(archives).map(pack));
    },
  };
}

/** Pages built from sources as the app is: the folder's `index.html` and all that it needs. */
export function builtPages(folder: string): () => Promise<Pages> {
  return async () => {
    const { output } = (await build({
      configFile: false,
      root: path.join(root, folder),
      base: "./",
      publicDir: false,
      logLevel: "warn",
      plugins: [react()],
      define: { "import.meta.env.NIMBREL_BRAND": JSON.stringify(await brandWithoutPictures()) },
      build: {
        write: false,
        target: "esnext",
        modulePreload: { polyfill: false },
        // The pages' security policy takes fonts and scripts only from files of their own.
        assetsInlineLimit: 0,
        chunkSizeWarningLimit: 10_000,
        rolldownOptions,
      },
    })) as Rolldown.RolldownOutput;
    const modules = output.flatMap((file) => (file.type === "chunk" ? file.moduleIds : []));
    return {
      files: Object.fromEntries(output.map((file) => [file.fileName, file.type === "chunk" ? file.code : file.source])),
      sources: [brandFile, ...modules.map((id) => id.replace(/\?.*/s, "")).filter((id) => path.isAbsolute(id))],
    };
  };
}

/** Of the brand, pages need names, colours and switches; its pictures would be most of their code. */
async function brandWithoutPictures(): Promise<string> {
  const { logo: _, signed_out_avatar: __, ...brand } = JSON.parse(await readFile(brandFile, "utf8"));
  return JSON.stringify(brand);
}
