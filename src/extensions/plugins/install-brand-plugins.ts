import { BrandPack } from "../../brand/brand-pack.ts";
import type { BackgroundWorkers } from "../../platform/background-workers.ts";
import { remoteService, serveService } from "../../platform/remote-service.ts";
import { debugPrint, errorText, logFailure } from "../../toolkit/error-reporter.ts";
import { pluginBrandOf } from "../packages/plugin-brand.ts";
import type { ExtensionEngine, InstalledPlugins, PluginCalls, PluginOptions } from "./brand-plugins.ts";

/** Has a worker bring the brand's plugins up to date. It goes on to fetch newer ones, for which nobody waits. */
export async function installBrandPlugins(
  workers: BackgroundWorkers,
  engine: ExtensionEngine,
  appDirectory: string | null,
): Promise<InstalledPlugins> {
  try {
    if (appDirectory === null) throw new Error("the app has no folder");
    const options: PluginOptions = { appDirectory, brand: pluginBrandOf(BrandPack.current) };
    const worker = await workers.start("brand-plugins", options);
    serveService<ExtensionEngine>(worker.messenger, "engine", {
      scanExtensions: () => engine.scanExtensions(),
      clearExtensionStorage: (id) => engine.clearExtensionStorage(id),
    });
    const plugins = remoteService<PluginCalls>(worker.messenger, "plugins");
    const installing = plugins.install();
    const updating = installing.then(
      () => plugins.fetchUpdates(),
      // Whoever waits for the installation hears of that.
      () => {},
    );
    logFailure(
      updating.finally(() => worker.stop()),
      "plugin updates: ",
    );
    return await installing;
  } catch (error) {
    debugPrint(`brand plugins install failed: ${errorText(error)}`);
    // The person's other extensions aren't to blame.
    await engine.scanExtensions();
    return { trustedIds: [], aiSearchPageUrl: null };
  }
}
