import { readFileSync } from "node:fs";
import { readFile, rename, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { parseUri } from "../formats/uri.ts";
import { PlatformCallError } from "./platform-call-error.ts";
import { socketPathIn } from "./socket-path.node.ts";

/**
 * Where to find the cloud: the program of this machine that plays the app's servers.
 *
 * The cloud writes its port and its certificate into a file of its folder. So clients can be made before it runs, and
 * they find it again after a restart.
 */
export interface CloudPlace {
  readonly folder: string;
  /** The names of the servers that it plays, all of them on the usual port of HTTPS. */
  readonly names: readonly string[];
}

export interface CloudAddress {
  readonly port: number;
  /** The only certificate (PEM) that clients accept for the cloud's names. */
  readonly certificate: string;
  /** The id under which apps report, and the key to their configuration. */
  readonly reports: { readonly appId: string; readonly configKey: string };
}

/** How long a request waits for a cloud that is still starting. */
const START_LIMIT_MS = 5000;

export function cloudPlaceIn(folder: string): CloudPlace {
  const { services, media } = readServerNames();
  return { folder, names: [...services, ...media] };
}

/**
 * The names of the servers in the brand pack. Files that players and web pages may load come from the `media` servers,
 * so that they never learn the names of the services.
 */
export function readServerNames(): { services: readonly string[]; media: readonly string[] } {
  const { servers = {}, search, feed } = readBrandPack();
  const hosts = (addresses: readonly (string | undefined)[]) => [
    ...new Set(addresses.flatMap((address) => parseUri(address ?? "")?.host.toLowerCase() || [])),
  ];
  const all = Object.values(servers);
  return {
    services: hosts([...all.map(({ api }) => api), search?.hot_url, feed?.endpoint]),
    media: hosts(all.map(({ download }) => download)),
  };
}

interface BrandServers {
  readonly servers?: Readonly<Record<string, { api?: string; download?: string }>>;
  readonly search?: { readonly hot_url?: string };
  readonly feed?: { readonly endpoint?: string };
}

function readBrandPack(): BrandServers {
  try {
    const file = path.resolve(import.meta.dirname, "../../assets/brand/brand.json");
    return JSON.parse(readFileSync(file, "utf8")) as BrandServers;
  } catch {
    // The app itself reports what is wrong with its pack.
    return {};
  }
}

export async function findCloud({ folder }: CloudPlace): Promise<CloudAddress> {
  const giveUpAt = performance.now() + START_LIMIT_MS;
  for (;;) {
    try {
      return JSON.parse(await readFile(addressFileIn(folder), "utf8")) as CloudAddress;
    } catch {
      if (performance.now() > giveUpAt) throw new PlatformCallError("unreachable", "the cloud doesn't run");
      await wait(50);
    }
  }
}

export async function announceCloud(folder: string, address: CloudAddress): Promise<void> {
  const file = addressFileIn(folder);
  // Moved into its place as a whole, so that nobody reads half a file.
  await writeFile(`${file}.new`, JSON.stringify(address));
  await rename(`${file}.new`, file);
}

export function addressFileIn(folder: string): string {
  return path.join(folder, "address.json");
}

/** The socket on which copies of the app tell the cloud that they need it, and hear what it has to say. */
export function lifelineIn(folder: string): string {
  return socketPathIn(folder, "cloud.sock", "NIMBREL_CLOUD");
}
