import { mkdirSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { selfSignedCertificate } from "../src/platform/certificate.node.ts";
import { addressFileIn, announceCloud, readServerNames } from "../src/platform/cloud-place.node.ts";
import { reportError } from "../src/toolkit/error-reporter.ts";
import { Sessions } from "./accounts/sessions.node.ts";
import { CloudDatabase } from "./cloud-database.node.ts";
import { CloudServer, type CloudServerOptions } from "./cloud-server.node.ts";
import { Lifeline } from "./lifeline.node.ts";
import type { CloudServices } from "./subject.node.ts";
import { subjects } from "./subjects.node.ts";

export interface CloudOptions extends Pick<CloudServerOptions, "interfere"> {
  readonly now?: () => number;
  /** Hears what is printed on the terminals of the app. */
  readonly onLine?: (line: string) => void;
}

/** The servers of the app, played by one process of this machine for all copies of it. */
export class Cloud implements CloudServices {
  readonly database: CloudDatabase;
  readonly now: () => number;
  readonly sessions: Sessions;
  readonly #folder: string;
  readonly #names = readServerNames();
  readonly #lifeline: Lifeline;
  readonly #onLine: (line: string) => void;
  readonly #finishers: (() => void | Promise<void>)[] = [];
  readonly #server: CloudServer;

  /** Everything it keeps is in `folder`; only one cloud can have it. */
  static async start(folder: string, options: CloudOptions = {}): Promise<Cloud> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const database = new CloudDatabase(folder);
    // Requests wait for the new address instead of trying one that an ended cloud has left.
    await rm(addressFileIn(folder), { force: true });
    const certificate = selfSignedCertificate(Object.values(readServerNames()).flat());
    const cloud = new Cloud(folder, database, await Lifeline.open(folder), certificate, options);
    await announceCloud(folder, { port: await cloud.#server.listen(), certificate: certificate.cert });
    return cloud;
  }

  private constructor(
    folder: string,
    database: CloudDatabase,
    lifeline: Lifeline,
    certificate: CloudServerOptions["certificate"],
    { now = Date.now, onLine = () => {}, interfere }: CloudOptions,
  ) {
    this.#folder = folder;
    this.database = database;
    this.#lifeline = lifeline;
    this.now = now;
    this.sessions = new Sessions(database, now);
    this.#onLine = onLine;
    this.#server = new CloudServer({
      certificate,
      names: this.#names,
      routes: subjects.map((subject) => subject(this)),
      findSession: (token) => this.sessions.find(token),
      now,
      ...(interfere && { interfere }),
    });
  }

  folder(name: string): string {
    const folder = path.join(this.#folder, name);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return folder;
  }

  tell(line: string): void {
    this.#onLine(line);
    this.#lifeline.tell(line);
  }

  mediaAddress(path: string): string {
    return `https://${this.#names.media}${path}`;
  }

  onEnd(finish: () => void | Promise<void>): void {
    this.#finishers.push(finish);
  }

  /** Settles when no copy of the app needs it any more. */
  unused(patienceMs: number): Promise<void> {
    return this.#lifeline.unused(patienceMs);
  }

  async stop(): Promise<void> {
    // Copies that start now must find nobody here.
    this.#lifeline.close();
    await rm(addressFileIn(this.#folder), { force: true });
    await this.#server.stop();
    for (const finish of this.#finishers) {
      await Promise.try(finish).catch((error: unknown) => reportError(error, "end of the cloud"));
    }
    this.database.close();
  }
}
