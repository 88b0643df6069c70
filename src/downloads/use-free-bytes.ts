import { useEffect, useState } from "react";
import { freeBytes } from "../platform/app-shell.ts";
import { useSelected } from "../toolkit/use-value.ts";
import type { DownloadManager } from "./download-manager.ts";

/** How much room is left for files, asked anew when one has come or gone. Null while nobody knows. */
export function useFreeBytes(manager: DownloadManager): number | null {
  const [free, setFree] = useState<number | null>(null);
  const stored = useSelected(manager, ({ taskViews }) => taskViews.filter(({ state }) => state === "completed").length);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the answer depends on what is stored.
  useEffect(() => {
    let isCurrent = true;
    const keep = (bytes: number | null) => isCurrent && setFree(bytes);
    freeBytes().then(keep, () => keep(null));
    return () => {
      isCurrent = false;
    };
  }, [stored]);
  return free;
}
