/*
 * Puts the drive together for one cloud: shared services first, then the parts that use them, and
 * at last one table of all their routes. Tidying runs once at the start and then every ten minutes
 * until the cloud ends.
 */
import { systemClock } from "../../src/toolkit/clock.ts";
import { logFailure } from "../../src/toolkit/error-reporter.ts";
import type { Subject } from "../subject.node.ts";
import { browsingRoutes } from "./browsing.node.ts";
import { CloudDownloads } from "./cloud-downloads.node.ts";
import { driveListRoutes } from "./drive-lists.node.ts";
import { DriveServices } from "./drive-services.node.ts";
import { Jobs } from "./jobs.node.ts";
import { shareRoutes } from "./shares.node.ts";
import { Trash } from "./trash.node.ts";
import { Uploads } from "./uploads.node.ts";

const TIDY_MS = 10 * 60_000;

/** The cloud drive: each account's files, with their bytes on this machine's disk. */
export const drive: Subject = (cloud) => {
  const services = new DriveServices(cloud);
  const uploads = new Uploads(services);
  const trash = new Trash(services);
  const jobs = new Jobs(services);
  const downloads = new CloudDownloads(services, cloud);
  // The uploads need the services to be built, and the services need the uploads to count reserved
  // bytes, so this link can only be made once both exist.
  services.reservedBytes = (account) => uploads.reservedBytes(account);

  // The steps run one after another, so one that throws keeps the later ones from running until
  // the next round.
  const tidy = async () => {
    jobs.endExpired();
    downloads.endExpired();
    services.privateSpace.endUnused();
    await trash.endExpired();
    await uploads.endExpired();
  };
  const timer = systemClock.every(TIDY_MS, () => logFailure(tidy(), "drive not tidied: "));
  cloud.onEnd(() => timer.cancel());
  downloads.pump();
  // Nothing waits for this, so the routes are there at once. Unused contents are released only
  // after a round of tidying that succeeded.
  logFailure(
    tidy().then(() => services.contents.releaseUnused()),
    "drive not tidied: ",
  );

  // With equal keys the later spread wins, so no two parts may use the same route.
  return {
    ...services.contents.routes(),
    ...services.privateSpace.routes(),
    ...uploads.routes(),
    ...trash.routes(),
    ...jobs.routes(),
    ...downloads.routes(),
    ...shareRoutes(services, jobs),
    ...driveListRoutes(services),
    ...browsingRoutes(services),
  };
};
