import type { UiContext } from "../toolkit/ui-context.ts";

/** Shows a section. It may hand back an address that the person has chosen there, which the current tab opens. */
export type AppSection = (context: UiContext) => Promise<string | undefined>;

/**
 * The sections of the app that have a screen, by the ids under which the menu, the address bar and the new-tab
 * page open them. The app hands them over when it is put together; what isn't among them isn't offered.
 */
export type AppSections = Readonly<Partial<Record<"bookmarks" | "history" | "downloads" | "settings", AppSection>>>;
