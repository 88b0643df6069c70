const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

/** What the drive allows, beside the room that each account has. Tests start their cloud with smaller numbers. */
export const driveLimits = {
  entries: 100_000,
  depth: 32,
  fileBytes: 20 * GIB,
  /** What may enter or leave the private space. */
  privateMoveBytes: 5 * GIB,
  uploads: 100,
  partBytes: 16 * MIB,
  uploadLifeMs: DAY_MS,
  completeUploadLifeMs: 30 * DAY_MS,
  linkLifeMs: DAY_MS,
  trashLifeMs: 30 * DAY_MS,
  jobLifeMs: DAY_MS,
  vaultSessionMs: 4 * 60 * MINUTE_MS,
  /** Some files keep a program busy for ever. */
  thumbnailMs: 20_000,
  cloudDownloads: 20,
  cloudDownloadBytes: 5 * GIB,
  cloudDownloadTries: 4,
  cloudDownloadRetryMs: 15_000,
  cloudDownloadLifeMs: 7 * DAY_MS,
  /** 1 lets cloud downloads reach this machine and its network. */
  cloudDownloadsFromHere: 0,
} satisfies Readonly<Record<string, number>>;

export type DriveLimits = Readonly<typeof driveLimits>;
