/*
 * Turns figures into the dashboard's wording in the user's language: a greeting for the hour, the
 * parts that fill the space and a warning about the quota. The functions keep no state and depend
 * only on their arguments.
 */
import type { NimbrelDriveLocalizations } from "../base/localizations.ts";
import type { DriveCategoryUsage, DriveQuota } from "./drive-api.ts";
import { driveCategoryLabel } from "./drive-category.ts";
import { type DriveCategory, driveSizeLabel } from "./drive-file.ts";

export function driveGreeting(texts: NimbrelDriveLocalizations, now: Date): string {
  // The hour in the device's time zone. Evening covers 18:00 to 4:59, across midnight.
  const hour = now.getHours();
  if (hour >= 5 && hour < 11) return texts.pick("上午好", "Good morning");
  return hour >= 11 && hour < 18 ? texts.pick("下午好", "Good afternoon") : texts.pick("晚上好", "Good evening");
}

const told: readonly DriveCategory[] = ["video", "image", "audio", "document"];

/** What fills the space: "Videos 86.4 GB", "Photos 21.7 GB" … */
export function usageParts(
  texts: NimbrelDriveLocalizations,
  { usedBytes }: DriveQuota,
  usage: readonly DriveCategoryUsage[],
): readonly string[] {
  const bytesOf = (category: DriveCategory) => usage.find((entry) => entry.category === category)?.bytes ?? 0;
  // Whatever the four categories leave over: with 100 bytes used, 60 of videos and 30 of images,
  // 10 remain as "other".
  const rest = usedBytes - told.reduce((sum, category) => sum + bytesOf(category), 0);
  // Empty parts are dropped, as is a negative rest, which arises when the categories add up to
  // more than `usedBytes`.
  return [...told.map((category) => [category, bytesOf(category)] as const), ["other", rest] as const]
    .filter(([, bytes]) => bytes > 0)
    .map(([category, bytes]) => `${driveCategoryLabel(texts, category)} ${driveSizeLabel(bytes)}`);
}

export function fullnessWarning(texts: NimbrelDriveLocalizations, { usedBytes, limitBytes }: DriveQuota): string {
  if (limitBytes >= usedBytes) {
    return texts.pick(
      "快满了，清一下回收站或删掉不用的文件",
      "Almost full. Empty the trash or delete files you no longer need.",
    );
  }
  // Positive here, since equal figures have already returned above.
  const excess = driveSizeLabel(usedBytes - limitBytes);
  return texts.pick(
    `已超出 ${excess}。文件都还在，可以看、下载、删除；删掉一些并清空回收站，回到容量以内才能再上传`,
    `Over by ${excess}. Your files are safe and can be viewed, downloaded or deleted. Delete some and empty the trash to upload again.`,
  );
}
