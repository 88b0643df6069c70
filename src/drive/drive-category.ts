/*
 * Names each category in Chinese and English.
 */
import type { NimbrelDriveLocalizations } from "../base/localizations.ts";
import type { DriveCategory } from "./drive-file.ts";

/**
 * The `Record` type makes this table fail to compile when a category has no pair.
 */
const labels: Readonly<Record<DriveCategory, readonly [string, string]>> = {
  image: ["相册", "Photos"],
  video: ["视频", "Videos"],
  audio: ["音乐", "Music"],
  document: ["文档", "Documents"],
  other: ["其他", "Other"],
};

export function driveCategoryLabel(texts: NimbrelDriveLocalizations, category: DriveCategory): string {
  return texts.pick(...labels[category]);
}
