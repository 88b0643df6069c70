import { useEffect, useState } from "react";
import type { ValueNotifier } from "../../../toolkit/change-notifier.ts";

/** What is wrong with the texts of a form, until one of them changes. `fields` must be the same list each time. */
export function useProblem(fields: readonly ValueNotifier<string>[]) {
  const [problem, setProblem] = useState<string | null>(null);
  useEffect(() => {
    const stops = fields.map((field) => field.subscribe(() => setProblem(null)));
    return () => {
      for (const stop of stops) stop();
    };
  }, [fields]);
  return [problem, setProblem] as const;
}
