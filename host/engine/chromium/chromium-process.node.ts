import { execFile, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { promisify } from "node:util";
import type { RegionSpec } from "../../../src/platform/engine/regions.ts";
import { endInTime } from "../../end-in-time.node.ts";
import { userAgentOf } from "../headers/user-agent.ts";
import { CdpConnection } from "./cdp-connection.node.ts";
import { chromiumEnvironment, chromiumFlags, forgetPages, setPreferences } from "./chromium-settings.node.ts";

export interface ChromiumOptions {
  /** The folder of cookies, caches and site data. Two processes can't share one. */
  readonly profile: string;
  /** The program; without one the setting NIMBREL_CHROMIUM, then "chromium" on the PATH. */
  readonly program?: string | undefined;
  readonly flags?: readonly string[] | undefined;
  /** Where the device seems to be; null for where it really is. */
  readonly region?: RegionSpec | null;
  /** Pages never learn the device's address in the local network, and can't reach others there directly. */
  readonly hidesAddresses?: boolean;
}

/** One run of Chromium, reached through a pipe that no page and no other process can open. */
export class ChromiumProcess {
  readonly connection: CdpConnection;
  /** Settles when the process has ended, whatever the reason. */
  readonly ended: Promise<void>;
  /** "156.0.8078.159" */
  readonly version: string;
  /** See `endInTime`. */
  readonly #end: () => void;

  private constructor(version: string, connection: CdpConnection, ended: Promise<void>, end: () => void) {
    this.version = version;
    this.#end = end;
    this.connection = connection;
    this.ended = ended;
  }

  static async start(options: ChromiumOptions): Promise<ChromiumProcess> {
    const program = options.program || process.env.NIMBREL_CHROMIUM || "chromium";
    const version = await versionOf(program);
    const { region = null, hidesAddresses = false } = options;
    setPreferences(options.profile, region?.languages ?? [], hidesAddresses);
    const flags = [
      ...chromiumFlags,
      // Some requests belong to no page, such as those of service workers. They must name the same browser as the pages
      // do.
      `--user-agent=${userAgentOf(version, false).userAgent}`,
      `--user-data-dir=${options.profile}`,
      ...(region?.languages[0] ? [`--lang=${region.languages[0]}`] : []),
      ...(options.flags ?? []),
    ];
    const env = { ...chromiumEnvironment(options.profile), ...(region?.tz && { TZ: region.tz }) };
    // Detached, since Ctrl+C is for the host alone: the app still saves what its tabs show.
    const child = spawn(program, flags, { env, stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"], detached: true });
    const end = endInTime(child);
    let complaints = "";
    child.stderr!.setEncoding("utf8").on("data", (text: string) => {
      complaints = (complaints + text).slice(-4000);
    });
    const [, , , input, output] = child.stdio as unknown as [null, null, Readable, Writable, Readable];
    const connection = new CdpConnection(input, output);
    const ended = new Promise<void>((resolve) => {
      child.on("exit", () => {
        try {
          forgetPages(options.profile);
        } catch {
          // A process of its own may still be writing there. The next start does it.
        }
        resolve();
      });
      child.on("error", () => resolve());
    });
    const failure = new Promise<never>((_, reject) => {
      child.on("error", (error: NodeJS.ErrnoException) => reject(startError(program, error.code ?? error.message)));
      child.on("close", (code) => reject(startError(program, `it ended with ${code}\n${complaints.trim()}`)));
    });
    // Later ends are told through `ended`.
    failure.catch(() => {});
    try {
      await Promise.race([connection.browser.send("Browser.getVersion"), failure]);
    } catch (error) {
      // The pipe closes a moment before the process ends, and only its end tells the reason.
      child.kill();
      await failure;
      throw error;
    }
    // Without its pipe Chromium is of no use, and it must let go of the profile.
    connection.browser.onEnd(end);
    return new ChromiumProcess(version, connection, ended, end);
  }

  /** Lets Chromium write its cookies and site data, then ends it. */
  async stop(): Promise<void> {
    this.connection.browser.send("Browser.close").catch(() => {});
    this.#end();
    await this.ended;
  }
}

async function versionOf(program: string): Promise<string> {
  const { stdout } = await promisify(execFile)(program, ["--version"]).catch((error: NodeJS.ErrnoException) => {
    throw startError(program, error.code === "ENOENT" ? "ENOENT" : error.message);
  });
  const version = /\d+(\.\d+)+/.exec(stdout)?.[0];
  if (!version) throw startError(program, `it calls itself "${stdout.trim()}"`);
  return version;
}

function startError(program: string, reason: string): Error {
  const advice = "Install Debian's package chromium, or name the program in the setting NIMBREL_CHROMIUM.";
  if (reason === "ENOENT") return new Error(`The page engine needs Chromium, but "${program}" wasn't found. ${advice}`);
  return new Error(`The page engine couldn't start "${program}": ${reason}`);
}
