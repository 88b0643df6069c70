/** What every member may have; -1 is as much as they like. */
export const entitlements: Readonly<Record<"drive.storage_bytes", number>> = {
  "drive.storage_bytes": 100 * 1024 ** 3,
};
