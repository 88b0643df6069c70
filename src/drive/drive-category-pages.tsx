import type { ReactNode } from "react";
import { DriveCategoryPage } from "./drive-category-page.tsx";
import type { DriveCategory } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";

/** The page for files of one kind. With another `run` it begins anew. */
export function driveCategoryPageFor(drive: DriveParts, category: DriveCategory, run = 0): ReactNode {
  return <DriveCategoryPage key={run} drive={drive} category={category} />;
}
