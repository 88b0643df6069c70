/** A page that a tab is to show: its address, and the title that stands for it until it has loaded. */
export interface SavedPage {
  readonly url: string;
  readonly title: string;
}

/** The open tabs as they are kept from one run of the app to the next. */
export interface SavedSession {
  /** The position of the tab that was in front. */
  readonly active: number;
  readonly tabs: readonly SavedPage[];
}

export function encodeSession({ active, tabs }: SavedSession): string {
  return JSON.stringify({ active, tabs: tabs.map(({ url, title }) => ({ url, title })) });
}

/** Null when any part of it is damaged: the next save would replace the whole session by the half that was restored. */
export function decodeSession(text: string): SavedSession | null {
  try {
    const { active = 0, tabs } = JSON.parse(text);
    if (!Number.isInteger(active) || !Array.isArray(tabs)) return null;
    const pages = tabs.map(({ url, title = "" }) => ({ url, title }));
    const isValid = pages.every(({ url, title }) => typeof url === "string" && typeof title === "string");
    return isValid ? { active, tabs: pages } : null;
  } catch {
    return null;
  }
}
