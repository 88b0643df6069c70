import { allowedSkinIds, resolveSkinId, skinStyleFor } from "../theme/skin-id.ts";
import {
  customEnginesJson,
  mergeCustomEngineLists,
  parseCustomEngines,
  parseEngineIdList,
} from "./search-engine-storage.ts";
import type { SettingsStore, SettingsSync, SettingsSyncName, ThemeMode } from "./settings-store.ts";

/** How one setting travels with the account: JSON values, not the texts of the settings table. */
export interface SettingsSyncKey {
  readonly name: SettingsSyncName;
  read(): unknown;
  /** Takes a value from the account; one of the wrong shape changes as little as it can. */
  write(value: unknown): Promise<void>;
  /** For a value that changed on both sides; without it the local one wins. */
  merge?(local: unknown, server: unknown): unknown;
}

/** Lets the settings follow the signed-in account from now on. */
export function registerSyncedSettingKeys(
  store: SettingsStore,
  service: SettingsSync & { register(key: SettingsSyncKey): void },
): void {
  store.attachSettingsSync(service);
  for (const key of syncedSettings(store)) service.register(key);
}

function syncedSettings(store: SettingsStore): readonly SettingsSyncKey[] {
  return [
    {
      name: "locale",
      read: () => store.uiLanguage ?? "",
      write: (value) => store.applyLanguage(typeof value === "string" && value !== "" ? value : null),
    },
    {
      name: "appearance",
      read: () => {
        const skin = resolveSkinId(store.skin);
        return { theme: store.themeMode, skin, style: skinStyleFor(skin) };
      },
      write: async (value) => {
        const { theme, skin, style } = (value ?? {}) as Record<string, unknown>;
        if (["system", "light", "dark"].includes(theme as string)) await store.applyThemeMode(theme as ThemeMode);
        const wanted = skin ?? style;
        if (typeof wanted === "string" && allowedSkinIds().includes(wanted)) await store.applySkin(wanted);
      },
    },
    {
      name: "search.custom_engines",
      read: () => customEnginesJson(store.searchConfig.customEngines),
      write: (value) =>
        store.applySearchConfig(store.searchConfig.copyWith({ customEngines: parseCustomEngines(value) })),
      merge: (local, server) =>
        customEnginesJson(mergeCustomEngineLists(parseCustomEngines(local), parseCustomEngines(server))),
    },
    {
      name: "search.hidden_engines",
      read: () => store.searchConfig.hiddenIds,
      write: (value) => store.applySearchConfig(store.searchConfig.copyWith({ hiddenIds: parseEngineIdList(value) })),
    },
    {
      name: "search.engine_order",
      read: () => store.searchConfig.order,
      write: (value) => store.applySearchConfig(store.searchConfig.copyWith({ order: parseEngineIdList(value) })),
    },
  ];
}
