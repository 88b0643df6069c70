/*
 * Runs the plugin work in a worker, joined to its starter by one messenger: "engine" carries calls
 * out to the page engine, and "plugins" takes the install and update calls that come in.
 */
import { listAssets, readAsset } from "../../platform/app-assets.node.ts";
import type { WorkerMain } from "../../platform/background-workers.node.ts";
import { NodeHttpClient } from "../../platform/http.node.ts";
import { remoteService, serveService } from "../../platform/remote-service.ts";
import { systemClock } from "../../toolkit/clock.ts";
import { BrandPlugins } from "./brand-plugins.node.ts";
import type { ExtensionEngine, PluginCalls, PluginOptions } from "./brand-plugins.ts";

/** Packages have up to 50 MB and ten times as much in them: none of that passes through the page. */
const main: WorkerMain = ({ messenger, options, http, onStop }) => {
  const client = new NodeHttpClient(http);
  const end = new AbortController();
  const plugins = new BrandPlugins(options as PluginOptions, {
    assets: { list: listAssets, read: readAsset },
    engine: remoteService<ExtensionEngine>(messenger, "engine"),
    http: client,
    clock: systemClock,
    signal: end.signal,
  });
  serveService<PluginCalls>(messenger, "plugins", plugins);
  // The abort comes before the close, so that whatever holds the signal is told to end before its
  // HTTP client goes.
  onStop(async () => {
    end.abort();
    await client.close();
  });
};

export default main;
