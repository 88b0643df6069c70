import { stringifyJson } from "../formats/json.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { FeedChannel } from "./feed-channel.ts";
import { readFeedObject } from "./feed-values.ts";

const SETTING = "home_channels";

/**
 * Which channels a person sees, and in which order.
 *
 * The first one that isn't for adults always leads. Channels that the service adds later are shown at the end until
 * the person has arranged theirs again; those that they have left out stay away.
 */
export class HomeChannels extends ChangeNotifier {
  /** That of this process. */
  static readonly shared = new HomeChannels();

  #table: SettingsTable | null = null;
  /** The chosen ids; null until somebody has chosen. */
  #mine: readonly string[] | null = null;
  /** All that have ever been offered for choosing. */
  #known: ReadonlySet<string> = new Set();

  async load(table: SettingsTable): Promise<void> {
    this.#table = table;
    const text = await table.getSetting(SETTING);
    if (text !== null && this.#mine === null) this.#read(text);
    this.notify();
  }

  /** The channels after the leading one. */
  orderedChannels(channels: readonly FeedChannel[]): readonly FeedChannel[] {
    const lead = leadChannelOf(channels);
    const others = channels.filter(({ id }) => id !== lead?.id);
    const mine = this.#mine;
    if (mine === null) return others.filter(({ adult }) => !adult);
    const byId = new Map(others.map((channel) => [channel.id, channel]));
    const chosen = new Set(mine);
    return [
      ...[...chosen].map((id) => byId.get(id)).filter((channel) => channel !== undefined),
      ...others.filter(({ id, adult }) => !adult && !this.#known.has(id) && !chosen.has(id)),
    ];
  }

  visibleChannels(channels: readonly FeedChannel[], adultAllowed: boolean): readonly FeedChannel[] {
    const lead = leadChannelOf(channels);
    const ordered = this.orderedChannels(channels).filter(({ adult }) => adultAllowed || !adult);
    return lead ? [lead, ...ordered] : ordered;
  }

  /** Keeps a person's choice from what was offered to them. */
  setChannels(offered: readonly FeedChannel[], chosen: readonly string[]): void {
    this.#mine = [...chosen];
    this.#known = new Set([...this.#known, ...offered.map(({ id }) => id)]);
    this.notify();
    const text = stringifyJson({ mine: this.#mine, known: [...this.#known] });
    if (this.#table) logFailure(this.#table.setSetting(SETTING, text), "channels not stored: ");
  }

  #read(text: string): void {
    try {
      const { mine, known } = readFeedObject(JSON.parse(text)) ?? {};
      if (Array.isArray(known)) this.#known = new Set(known.filter(isText));
      if (Array.isArray(mine)) this.#mine = mine.filter(isText);
    } catch {
      // As if nothing had been chosen.
    }
  }
}

/** The first channel that isn't for adults. */
export function leadChannelOf(channels: readonly FeedChannel[]): FeedChannel | null {
  return channels.find(({ adult }) => !adult) ?? null;
}

/** The channels that the home page's configuration names, in its order; those for adults always follow. */
export function filterConfiguredChannels(
  channels: readonly FeedChannel[],
  configured: readonly string[],
): readonly FeedChannel[] {
  if (configured.length === 0) return channels;
  const named = configured.map((id) => channels.find((channel) => channel.id === id && !channel.adult));
  return [...named.filter((channel) => channel !== undefined), ...channels.filter(({ adult }) => adult)];
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}
