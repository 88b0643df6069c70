/*
 * Hosts the plugin installation in a worker thread. One messenger serves both directions: calls
 * for "plugins" come in over it, and the plugins' own calls to "engine" go back out.
 */
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { BrandPlugins } from "../src/extensions/plugins/brand-plugins.node.ts";
import type { ExtensionEngine, PluginCalls, PluginOptions } from "../src/extensions/plugins/brand-plugins.ts";
import type { WorkerMain } from "../src/platform/background-workers.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";
import { remoteService, serveService } from "../src/platform/remote-service.ts";
import { systemClock } from "../src/toolkit/clock.ts";

/** The app's worker for plugins, with the packages that the bench has laid into "shipped". */
const main: WorkerMain = ({ messenger, options, http }) => {
  const shipped = path.join((options as PluginOptions).appDirectory, "shipped");
  const plugins = new BrandPlugins(options as PluginOptions, {
    assets: {
      // Names get the prefix "plugins/" here, and `read` takes it off again: "plugins/bench.crx"
      // is read from "bench.crx" in the shipped folder.
      list: async () => (await readdir(shipped)).map((name) => `plugins/${name}`),
      read: (name) => readFile(path.join(shipped, path.basename(name))),
    },
    engine: remoteService<ExtensionEngine>(messenger, "engine"),
    http: new NodeHttpClient(http),
    clock: systemClock,
    signal: new AbortController().signal,
  });
  // Comes last, since the object that answers the calls has to exist first.
  serveService<PluginCalls>(messenger, "plugins", plugins);
};

export default main;
