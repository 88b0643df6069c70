import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { extensionOriginOf } from "./page-kinds.ts";

/** The address of the AI search; null while there is none. */
export const aiSearchPageUrl = new ValueNotifier<string | null>(null);

/** The names of the app's own extension pages, by their origins. */
export function aiSearchOrigins(): ReadonlyMap<string, string> {
  const origin = aiSearchPageUrl.value && extensionOriginOf(aiSearchPageUrl.value);
  return new Map(origin ? [[origin, "ai-search"]] : []);
}
