import { membersOf, stringifyJson } from "../formats/json.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { StoredValue } from "../settings/stored-value.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { FeedChannel } from "./feed-channel.ts";

interface ChannelChoice {
  /** The chosen ids; null until somebody has chosen. */
  readonly mine: readonly string[] | null;
  /** All that have ever been offered for choosing. */
  readonly known: readonly string[];
}

/**
 * Which channels a person sees, and in which order.
 *
 * The first one that isn't for adults always leads. Channels that the service adds later are shown at the end until
 * the person has arranged theirs again; those that they have left out stay away.
 */
export class HomeChannels extends ChangeNotifier {
  /** The choice for all home pages. */
  static readonly shared = new HomeChannels();

  readonly #choice = new StoredValue<ChannelChoice>({
    key: "home_channels",
    empty: { mine: null, known: [] },
    read: readChoice,
    write: stringifyJson,
    join: (kept) => kept,
  });

  constructor() {
    super();
    this.onDispose(this.#choice.subscribe(() => this.notify()));
  }

  load(table: SettingsTable): Promise<void> {
    return this.#choice.load(table);
  }

  /** The channels after the leading one. */
  orderedChannels(channels: readonly FeedChannel[]): readonly FeedChannel[] {
    const lead = leadChannelOf(channels);
    const others = channels.filter(({ id }) => id !== lead?.id);
    const { mine, known } = this.#choice.value;
    if (mine === null) return others.filter(({ adult }) => !adult);
    const byId = new Map(others.map((channel) => [channel.id, channel]));
    const chosen = new Set(mine);
    return [
      ...[...chosen].map((id) => byId.get(id)).filter((channel) => channel !== undefined),
      ...others.filter(({ id, adult }) => !adult && !known.includes(id) && !chosen.has(id)),
    ];
  }

  visibleChannels(channels: readonly FeedChannel[], adultAllowed: boolean): readonly FeedChannel[] {
    const lead = leadChannelOf(channels);
    const ordered = this.orderedChannels(channels).filter(({ adult }) => adultAllowed || !adult);
    return lead ? [lead, ...ordered] : ordered;
  }

  /**
   * Keeps a person's choice from what was offered to them. What they have chosen before and can't see now stays chosen.
   * The leading channel belongs to the choice: another one may lead later.
   */
  setChannels(offered: readonly FeedChannel[], chosen: readonly string[]): Promise<void> {
    const { mine, known } = this.#choice.value;
    const ids = offered.map(({ id }) => id);
    const unseen = (mine ?? []).filter((id) => !ids.includes(id));
    return this.#choice.replace({ mine: [...chosen, ...unseen], known: [...new Set([...known, ...ids])] });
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

function readChoice(text: string): ChannelChoice {
  const { mine, known } = membersOf(JSON.parse(text)) ?? {};
  const idsIn = (list: unknown) => (Array.isArray(list) ? list.filter(isText) : null);
  return { mine: idsIn(mine), known: idsIn(known) ?? [] };
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}
