/*
 * Puts the whole cloud together in one folder and takes it apart again. `start` is the only way to
 * a `Cloud`, and its steps have an order: the database's lock comes first, and the address is
 * announced last, once the server listens. The `Cloud` itself is what each subject gets, so they
 * all share its database, clock and limits. `stop` withdraws the address first and closes the
 * database last.
 */
import { mkdirSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { type ServerCertificate, selfSignedCertificate } from "../src/platform/certificate.node.ts";
import {
  addressFileIn,
  announceCloud,
  type CloudPlace,
  cloudPlaceIn,
  readServerNames,
} from "../src/platform/cloud-place.node.ts";
import { reportError } from "../src/toolkit/error-reporter.ts";
import { Entitlements } from "./accounts/entitlements.node.ts";
import { Sessions } from "./accounts/sessions.node.ts";
import { reportKeysOf } from "./analytics/report-keys.node.ts";
import { CloudDatabase } from "./cloud-database.node.ts";
import { CloudServer, type CloudServerOptions } from "./cloud-server.node.ts";
import type { CloudServices } from "./subject.node.ts";
import { subjects } from "./subjects.node.ts";

export interface CloudOptions extends Pick<CloudServerOptions, "interfere"> {
  readonly now?: () => number;
  /** Prints a line on the terminals of the app. */
  readonly tell: (line: string) => void;
  /** In place of the subjects' own limits of the same names. */
  readonly limits?: Readonly<Record<string, number>>;
}

/** The servers of the app, played by one process of this machine for all copies of it. */
export class Cloud implements CloudServices {
  readonly database: CloudDatabase;
  readonly now: () => number;
  readonly sessions: Sessions;
  readonly entitlements: Entitlements;
  readonly place: CloudPlace;
  readonly #folder: string;
  /**
   * Filled through `onEnd` and run by `stop` one after the other, in the order in which they came.
   */
  readonly #finishers: (() => void | Promise<void>)[] = [];
  readonly #server: CloudServer;

  readonly folder: CloudServices["folder"];
  readonly limits: CloudServices["limits"];
  readonly tell: CloudServices["tell"];
  readonly mediaAddress: CloudServices["mediaAddress"];
  readonly onEnd: CloudServices["onEnd"];

  /** Everything it keeps is in `folder`; only one cloud can have it. */
  static async start(folder: string, options: CloudOptions): Promise<Cloud> {
    const { services, media } = readServerNames();
    // The server gives the media name nothing but "/media/" paths, so a service of the same name
    // would lose all its routes.
    if (media.length !== 1 || services.includes(media[0]!)) {
      throw new Error("The brand pack must name one server for downloads, apart from the others.");
    }
    await mkdir(folder, { recursive: true, mode: 0o700 });
    // Must come before the address file is removed: a second cloud fails here on the lock and
    // leaves the running one's address alone.
    const database = new CloudDatabase(folder);
    // Requests wait for the new address instead of trying one that an ended cloud has left.
    await rm(addressFileIn(folder), { force: true });
    const certificate = selfSignedCertificate([...services, ...media]);
    const cloud = new Cloud(folder, database, { services, media: media[0]! }, certificate, options);
    const { appId, configKey } = reportKeysOf(database);
    const port = await cloud.#server.listen();
    await announceCloud(folder, { port, certificate: certificate.cert, reports: { appId, configKey } });
    return cloud;
  }

  private constructor(
    folder: string,
    database: CloudDatabase,
    names: CloudServerOptions["names"],
    certificate: ServerCertificate,
    { now = Date.now, tell, interfere, limits = {} }: CloudOptions,
  ) {
    this.#folder = folder;
    this.database = database;
    this.now = now;
    this.sessions = new Sessions(database, now);
    this.place = cloudPlaceIn(folder);
    this.folder = (name) => {
      const subfolder = path.join(folder, name);
      mkdirSync(subfolder, { recursive: true, mode: 0o700 });
      return subfolder;
    };
    // The options win: `{ a: 3, b: 5 }` with limits of `{ a: 1 }` gives `{ a: 1, b: 5 }`.
    this.limits = (usual) => ({ ...usual, ...limits });
    // Gets the cloud before `tell`, `mediaAddress` and `onEnd` are set, so its constructor can't
    // use these.
    this.entitlements = new Entitlements(this);
    this.tell = tell;
    this.mediaAddress = (path) => `https://${names.media}${path}`;
    this.onEnd = (finish) => this.#finishers.push(finish);
    // Creating the routes hands `this` to the subjects, so the fields they may use at once have to
    // be set above.
    this.#server = new CloudServer({
      certificate,
      names,
      routes: subjects.map((subject) => subject(this)),
      findSession: (token) => this.sessions.find(token),
      now,
      ...(interfere && { interfere }),
    });
  }

  async stop(): Promise<void> {
    await rm(addressFileIn(this.#folder), { force: true });
    await this.#server.stop();
    for (const finish of this.#finishers) {
      // `Promise.try` also catches what a finisher throws at once. One that fails is reported and
      // keeps neither the others from running nor the database from being closed.
      await Promise.try(finish).catch((error: unknown) => reportError(error, "end of the cloud"));
    }
    this.database.close();
  }
}
