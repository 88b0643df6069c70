/*
 * Turns the log of identity changes into JSON for storage and back. Reading is lenient: a
 * malformed entry is dropped alone, so the rest of its list and the other identities survive.
 */
import { formatIsoDate, parseIsoDate } from "../formats/dates.ts";
import { membersOf } from "../formats/json.ts";
import { type ArmorChangeKind, armorChangeKinds } from "./armor-vocabulary.ts";

export const MOST_CHANGES = 30;

/** A change of an identity. `a` is its old name or seed, `b` the new one. */
export interface ArmorChange {
  readonly kind: ArmorChangeKind;
  readonly at: number;
  readonly a: string;
  readonly b: string;
}

/** The changes of each identity by its id, the newest first. */
export type ChangeLog = Map<string, readonly ArmorChange[]>;

export function parseChangeLog(json: unknown): ChangeLog {
  const log: ChangeLog = new Map();
  for (const [id, list] of Object.entries(membersOf(membersOf(json)?.changes) ?? {})) {
    // Malformed entries are dropped before the cut, so they don't use up any of the 30 places. The
    // cut takes from the end, where the oldest changes are.
    const changes = (Array.isArray(list) ? list : []).flatMap(readChange).slice(0, MOST_CHANGES);
    if (changes.length > 0) log.set(id, changes);
  }
  return log;
}

export function changeLogToJson(log: ChangeLog): Record<string, unknown> {
  const toJson = ({ at, kind, a, b }: ArmorChange) => ({ at: formatIsoDate(at, "local"), kind, a, b });
  return { schema: 1, changes: new Map([...log].map(([id, changes]) => [id, changes.map(toJson)])) };
}

function readChange(json: unknown): ArmorChange[] {
  const { at, kind, a, b } = membersOf(json) ?? {};
  const time = typeof at === "string" ? parseIsoDate(at) : null;
  // Without a readable time and a known kind an entry is dropped; a missing name or seed only
  // becomes an empty string.
  if (time === null || !armorChangeKinds.includes(kind as ArmorChangeKind)) return [];
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  return [{ kind: kind as ArmorChangeKind, at: time, a: text(a), b: text(b) }];
}
