import type { EngineApi } from "../../platform/engine/engine-api.ts";
import type { PluginBrand } from "../packages/plugin-brand.ts";

/** What the worker is started with. */
export interface PluginOptions {
  /** The app's folder, in which all of it lies. */
  readonly appDirectory: string;
  readonly brand: PluginBrand;
}

export interface InstalledPlugins {
  readonly trustedIds: readonly string[];
  readonly aiSearchPageUrl: string | null;
}

/** What the worker does. */
export interface PluginCalls {
  /** Brings the page engine's extensions up to date. */
  install(): Promise<InstalledPlugins>;
  /** Fetches newer versions for the next start. */
  fetchUpdates(): Promise<void>;
}

/** What the worker asks of the page engine. */
export type ExtensionEngine = Pick<EngineApi, "scanExtensions" | "clearExtensionStorage">;
