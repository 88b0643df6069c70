/*
 * Turns one untyped JSON ad into a typed item, or refuses it. The caller names the slot; the
 * parser reads the other fields, falls back to a default where a wrong value does no harm, and
 * checks the link target by its scheme before an item is built. The item can be written out as
 * JSON again, under the field names the parser reads plus the slot.
 */
import { recordOf } from "../../base/record.ts";
import { membersOf } from "../../formats/json.ts";
import { parseUri } from "../../formats/uri.ts";
import { readFeedInt, readFeedText } from "../feed-values.ts";

/**
 * The slot type is derived from this list, so a name added here is accepted by both the type and
 * readPlacementSlot.
 */
const slots = [
  ...(["newtab.sites", "newtab.feed", "member.center", "member.reward", "home.feed", "home.banner"] as const),
  ...(["ai.chat", "content.detail", "content.reader", "content.player"] as const),
];
const actionKinds = ["none", "url", "deeplink"] as const;
const mediaTypes = ["image", "video", "text"] as const;

/** A place where ads can stand. */
export type PlacementSlot = (typeof slots)[number];
export type PlacementActionKind = (typeof actionKinds)[number];
export type PlacementMediaType = (typeof mediaTypes)[number];

export function readPlacementSlot(value: unknown): PlacementSlot | null {
  return slots.find((slot) => slot === value) ?? null;
}

/** One ad. */
export class PlacementItem extends recordOf<{
  readonly id: string;
  readonly slot: PlacementSlot;
  readonly title: string;
  readonly description: string | null;
  readonly imageUrl: string | null;
  readonly width: number | null;
  readonly height: number | null;
  readonly actionKind: PlacementActionKind;
  readonly actionTarget: string | null;
  readonly mediaType: PlacementMediaType;
  readonly extra: Readonly<Record<string, unknown>>;
}>() {
  toJson(): Readonly<Record<string, unknown>> {
    const { id, slot, title, actionKind, mediaType, extra, ...optional } = this;
    // Only null is left out: a width of 0 stays.
    const present = Object.entries(optional).filter(([, value]) => value !== null);
    return { id, slot, title, ...Object.fromEntries(present), actionKind, mediaType, extra: { ...extra } };
  }
}

/** Null for what can't be shown, or would lead where an ad mustn't. */
export function parsePlacementItem(slot: PlacementSlot, json: unknown): PlacementItem | null {
  const fields = membersOf(json);
  const [id, title] = [readFeedText(fields?.id), readFeedText(fields?.title)];
  if (!fields || id === null || title === null) return null;
  const actionKind = actionKinds.find((kind) => kind === readFeedText(fields.actionKind)) ?? "none";
  const actionTarget = readFeedText(fields.actionTarget);
  // An unknown kind has become "none" and needs no target. With "url" or "deeplink", a missing or
  // empty target costs the whole ad.
  if (actionKind !== "none" && !(actionTarget && isAllowedPlacementTarget(actionKind, actionTarget))) return null;
  return new PlacementItem({
    id,
    slot,
    title,
    description: readFeedText(fields.description),
    imageUrl: readFeedText(fields.imageUrl),
    width: readFeedInt(fields.width),
    height: readFeedInt(fields.height),
    actionKind,
    actionTarget,
    mediaType: mediaTypes.find((type) => type === readFeedText(fields.mediaType)) ?? "image",
    extra: { ...membersOf(fields.extra) },
  });
}

const neverDeepLinks = ["javascript", "file", "data", "blob", "vbscript", "http", "https"];

export function isAllowedPlacementTarget(kind: PlacementActionKind, target: string): boolean {
  const scheme = parseUri(target)?.scheme.toLowerCase() ?? "";
  if (scheme === "") return false;
  return kind === "url" ? scheme === "http" || scheme === "https" : !neverDeepLinks.includes(scheme);
}
