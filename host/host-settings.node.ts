import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { type AnalyticsKeys, readAnalyticsKeys } from "../src/platform/analytics-settings.node.ts";
import { cloudPlaceIn } from "../src/platform/cloud-place.node.ts";
import type { NodeHttpOptions } from "../src/platform/http.node.ts";
import { errorText } from "../src/toolkit/error-reporter.ts";
import { hasDisplay } from "./app-shell/system-opener.node.ts";

/** Everything that can be set from outside, so that several copies run side by side. */
export interface HostSettings {
  /** 0 takes any free port, null the usual one or, when that is taken, any free one. */
  readonly port: number | null;
  /** Holds all that the app keeps. */
  readonly dataFolder: string;
  /** Holds the keys of the secure store, apart from what they protect. */
  readonly keyFolder: string;
  /** The page engine's profile: cookies, caches, site data. */
  readonly engineProfile: string;
  /** The addresses of some host names, and certificates to trust, beside those that this machine knows. */
  readonly http: NodeHttpOptions;
  /** Who gets the app's reports of its use; null for the cloud. */
  readonly analytics: AnalyticsKeys | null;
  /** Whether the app opens in a window of its own. */
  readonly window: boolean;
}

/**
 * Reads NIMBREL_PORT, NIMBREL_DATA, NIMBREL_KEYS, NIMBREL_ENGINE_PROFILE, NIMBREL_WINDOW ("off"),
 * NIMBREL_CLOUD (a folder or "off"), NIMBREL_ANALYTICS (a JSON file), NIMBREL_NAMES ("api.test=127.0.0.1:8000,…") and
 * NIMBREL_CERTIFICATES (a PEM file).
 */
export function readHostSettings(environment: NodeJS.ProcessEnv): HostSettings {
  const port = environment.NIMBREL_PORT ? Number(environment.NIMBREL_PORT) : null;
  if (port !== null && !(Number.isInteger(port) && port >= 0 && port <= 65535)) {
    throw new Error(`NIMBREL_PORT must be a port number, not "${environment.NIMBREL_PORT}"`);
  }
  const folder = (name: string, fallback: string) => path.resolve(environment[name] || fallback);
  const dataHome = xdgFolder(environment, "XDG_DATA_HOME", ".local/share");
  const dataFolder = folder("NIMBREL_DATA", path.join(dataHome, "nimbrel"));
  // All copies of the app share one cloud, whatever their data folders are.
  const cloudFolder = folder("NIMBREL_CLOUD", path.join(dataHome, "nimbrel-cloud"));
  return {
    port,
    dataFolder,
    keyFolder: folder("NIMBREL_KEYS", path.join(xdgFolder(environment, "XDG_CONFIG_HOME", ".config"), "nimbrel")),
    engineProfile: folder("NIMBREL_ENGINE_PROFILE", path.join(dataFolder, "engine")),
    http: {
      names: Object.fromEntries((environment.NIMBREL_NAMES || "").split(",").filter(Boolean).map(readName)),
      certificateAuthorities: environment.NIMBREL_CERTIFICATES
        ? [readFileSync(environment.NIMBREL_CERTIFICATES, "utf8")]
        : [],
      cloud: environment.NIMBREL_CLOUD === "off" ? null : cloudPlaceIn(cloudFolder),
    },
    analytics: environment.NIMBREL_ANALYTICS ? readAnalyticsFile(environment.NIMBREL_ANALYTICS) : null,
    window: environment.NIMBREL_WINDOW !== "off" && hasDisplay(environment),
  };
}

function readAnalyticsFile(file: string): AnalyticsKeys {
  try {
    return readAnalyticsKeys(readFileSync(file, "utf8"));
  } catch (error) {
    throw new Error(`NIMBREL_ANALYTICS must name a file of settings: ${errorText(error)}`);
  }
}

function readName(entry: string): [name: string, address: string] {
  const [name, address] = entry.split("=");
  if (!name || !address) throw new Error(`NIMBREL_NAMES must list names as "name=address", not "${entry}"`);
  return [name, address];
}

function xdgFolder(environment: NodeJS.ProcessEnv, name: string, fallback: string): string {
  const value = environment[name];
  // The XDG standard says to ignore relative paths.
  return value && path.isAbsolute(value) ? value : path.join(homedir(), fallback);
}
