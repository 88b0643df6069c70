import { unexpectedReply } from "../../backend/api-exception.ts";
import type { BackendClient } from "../../backend/backend-client.ts";
import { expectObject } from "../../backend/reply.ts";
import { appHidden } from "../../base/app-foreground.ts";
import { APP_VERSION } from "../../base/app-version.ts";
import { membersOf } from "../../formats/json.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../../toolkit/clock.ts";
import { debugPrint, errorName } from "../../toolkit/error-reporter.ts";
import { readFeedInt } from "../feed-values.ts";
import { type PlacementSlot, readPlacementSlot } from "./placement.ts";

const REFRESH_MS = 30_000;
const origins = ["own", "brand", "none"] as const;

/** Who fills a slot: nobody does `own` in this app, partners of the brand do `brand`. */
export type PlacementOrigin = (typeof origins)[number];

export interface PlacementEntry {
  readonly source: PlacementOrigin;
  readonly enabled: boolean;
  /** How many ads a day may be shown there; null for any number. */
  readonly dailyCap: number | null;
}

export function isActiveEntry({ enabled, source }: PlacementEntry): boolean {
  return enabled && source !== "none";
}

/** Which slots have ads. One that isn't listed has none. */
export interface PlacementConfig {
  readonly revision: number;
  readonly placements: ReadonlyMap<PlacementSlot, PlacementEntry>;
}

/** Slots and sources that the app doesn't know are left out; without a list and its number it fails. */
export function parsePlacementConfig(json: unknown): PlacementConfig {
  const { revision, placements } = membersOf(json) ?? {};
  const number = readFeedInt(revision);
  if (number === null || !Array.isArray(placements)) throw unexpectedReply("unexpected placements");
  const entries = new Map<PlacementSlot, PlacementEntry>();
  for (const element of placements) {
    const fields = membersOf(element);
    const slot = readPlacementSlot(fields?.slot);
    const source = origins.find((origin) => origin === fields?.source);
    if (!fields || !slot || !source) continue;
    entries.set(slot, { source, enabled: fields.enabled === true, dailyCap: readFeedInt(fields.daily_cap) });
  }
  return { revision: number, placements: entries };
}

/** Asks again and again where ads may stand. After a failure the last answer holds. */
export class PlacementConfigService {
  /** Null until the first answer. */
  readonly config = new ValueNotifier<PlacementConfig | null>(null);
  readonly #client: BackendClient;
  readonly #platform: string;
  readonly #clock: Clock;
  #timer: Timer | null = null;
  #running: Promise<void> | null = null;

  constructor(client: BackendClient, platform: string, clock: Clock) {
    this.#client = client;
    this.#platform = platform;
    this.#clock = clock;
  }

  start(): void {
    // An app that is out of sight shows no ads, perhaps for days.
    this.#timer ??= this.#clock.every(REFRESH_MS, () => {
      if (!appHidden.value) void this.refresh();
    });
    void this.refresh();
  }

  refresh(): Promise<void> {
    this.#running ??= this.#fetch().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  async #fetch(): Promise<void> {
    try {
      const reply = await this.#client.get("/api/v1/ads/placements", {
        auth: false,
        query: { platform: this.#platform, app_version: APP_VERSION },
        headers: { "Cache-Control": "no-cache" },
      });
      this.config.value = parsePlacementConfig(expectObject(reply));
    } catch (error) {
      debugPrint(`placement config fetch failed: ${errorName(error)}`);
    }
  }
}
