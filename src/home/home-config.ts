import type { BackendClient } from "../backend/backend-client.ts";
import { stringifyJson } from "../formats/json.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { HomeLayout } from "./home-layout.ts";

const SETTING = "home_config";
/** A layout takes some hundred bytes. */
const LONGEST = 64 * 1024;

/**
 * What the home page is made of, as the server says: asked for once at the start, and kept for the next one. Until the
 * server has said something, the built-in layout holds.
 */
export class HomeConfigService {
  readonly layout: ValueNotifier<HomeLayout>;
  readonly #client: BackendClient;
  readonly #builtIn: HomeLayout;
  readonly #table: SettingsTable;
  #stored = "";

  constructor(client: BackendClient, table: SettingsTable, builtIn: HomeLayout) {
    this.#client = client;
    this.#table = table;
    this.#builtIn = builtIn;
    this.layout = new ValueNotifier(builtIn);
  }

  /** Takes over the last answer. */
  async load(): Promise<void> {
    this.#stored = (await this.#table.getSetting(SETTING)) ?? "";
    try {
      if (this.#stored !== "") this.layout.value = HomeLayout.fromJson(JSON.parse(this.#stored)) ?? this.#builtIn;
    } catch {
      // The built-in layout stays when the stored answer can't be read.
    }
  }

  async fetch(): Promise<void> {
    try {
      const reply = await this.#client.get("/api/v1/home/config", { auth: false });
      const layout = reply === null ? this.#builtIn : HomeLayout.fromJson(reply);
      const text = reply === null ? "" : stringifyJson(reply);
      if (!layout || text.length > LONGEST) throw new Error("unexpected home configuration");
      if (text === this.#stored) return;
      this.#stored = text;
      this.layout.value = layout;
      await this.#table.setSetting(SETTING, text);
    } catch (error) {
      debugPrint(`home config: ${errorText(error)}`);
    }
  }
}
