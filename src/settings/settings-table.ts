/** The text values that the database keeps by key. */
export interface SettingsTable {
  getSetting(key: string): Promise<string | null>;
  setSetting(key: string, value: string): Promise<void>;
}
