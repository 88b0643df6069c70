import path from "node:path";

/** Where finished downloads lie, and what the person sees when asking for them. */
export function downloadsFolderIn(filesDirectory: string): string {
  return path.join(filesDirectory, "downloads");
}
