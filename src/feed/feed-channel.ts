/*
 * Reads channels and their filter groups from JSON of unknown shape and writes them back. A
 * channel needs a non-empty id and a readable title, a group just its non-empty id; without these
 * fromJson gives null, while other fields fall back to a default. A channel hands its filters to
 * the group's own fromJson and toJson, so the two written forms change together.
 */
import { recordOf } from "../base/record.ts";
import { listOf, membersOf } from "../formats/json.ts";
import type { FeedPage } from "./feed-page.ts";
import { readFeedText } from "./feed-values.ts";

export interface FeedFilterOption {
  readonly id: string;
  readonly title: string;
}

/** A choice that a channel offers, such as the genre. */
export class FeedFilterGroup extends recordOf<{
  readonly group: string;
  readonly title: string;
  readonly options: readonly FeedFilterOption[];
}>() {
  static fromJson(json: unknown): FeedFilterGroup | null {
    const { group, title, options } = membersOf(json) ?? {};
    if (typeof group !== "string" || group === "") return null;
    return new FeedFilterGroup({
      group,
      title: readFeedText(title) ?? group,
      options: listOf(options, (option) => {
        const fields = membersOf(option);
        if (typeof fields?.id !== "string") return null;
        // An option or group without a readable title shows its id: {id: "drama"} gets the title
        // "drama".
        return { id: fields.id, title: readFeedText(fields.title) ?? fields.id };
      }),
    });
  }

  toJson(): unknown {
    return { group: this.group, title: this.title, options: this.options.map(({ id, title }) => ({ id, title })) };
  }
}

interface FeedChannelFields {
  readonly id: string;
  readonly title: string;
  readonly icon: string | null;
  readonly layout: string | null;
  readonly filters: readonly FeedFilterGroup[];
  /** Came along with the list of channels. It isn't part of the written form. */
  readonly firstPage: FeedPage | null;
  readonly adult: boolean;
}

/** One subject of the feed, with an endless list of titles. */
export class FeedChannel extends recordOf<FeedChannelFields>() {
  static fromJson(json: unknown): FeedChannel | null {
    const fields = membersOf(json);
    const title = readFeedText(fields?.title);
    if (!fields || typeof fields.id !== "string" || fields.id === "" || !title) return null;
    return new FeedChannel({
      id: fields.id,
      title,
      icon: readFeedText(fields.icon),
      layout: readFeedText(fields.layout),
      filters: listOf(fields.filters, FeedFilterGroup.fromJson),
      firstPage: null,
      adult: fields.adult === true,
    });
  }

  copyWith(changes: Partial<FeedChannelFields>): FeedChannel {
    // The later spread wins, so a field named in the changes replaces the old one even when its
    // value is null.
    return new FeedChannel({ ...this, ...changes });
  }

  toJson(): unknown {
    // Null and false become undefined, which JSON.stringify leaves out; fromJson reads the absent
    // field as null or false again.
    return {
      id: this.id,
      title: this.title,
      layout: this.layout ?? undefined,
      icon: this.icon ?? undefined,
      filters: this.filters.map((filter) => filter.toJson()),
      adult: this.adult || undefined,
    };
  }
}
