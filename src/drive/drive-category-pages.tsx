/*
 * Picks the page by category: pictures and videos have pages of their own, the other kinds share
 * the plain list.
 */
import type { ReactNode } from "react";
import { DriveCategoryPage } from "./drive-category-page.tsx";
import type { DriveCategory } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";
import { DrivePhotosPage } from "./photos/photos-page.tsx";
import { DriveVideosPage } from "./videos/videos-page.tsx";

/** The page for files of one kind. With another `run` it begins anew. */
export function driveCategoryPageFor(drive: DriveParts, category: DriveCategory, run = 0): ReactNode {
  // `run` is the React key: going from 0 to 1 unmounts the page and mounts a fresh one.
  if (category === "image") return <DrivePhotosPage key={run} drive={drive} />;
  if (category === "video") return <DriveVideosPage key={run} drive={drive} />;
  return <DriveCategoryPage key={run} drive={drive} category={category} />;
}
