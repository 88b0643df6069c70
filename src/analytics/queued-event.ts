import { membersOf } from "../formats/json.ts";
import { encodeUtf8 } from "../formats/utf8.ts";
import type { EventJson } from "./library-event.ts";
import { eventIdPattern } from "./validate-event.ts";

/** An event on its way. It becomes text once: to be measured, kept on disk and sent. */
export interface QueuedEvent {
  readonly id: string;
  readonly name: string;
  readonly text: string;
  /** The length of `text` in UTF-8. */
  readonly bytes: number;
  readonly isSigned: boolean;
}

export function queuedEventOf(event: EventJson): QueuedEvent {
  return describe(event, JSON.stringify(event));
}

/** Null for a line that was cut off, or that is no event at all. */
export function readQueuedEvent(line: string): QueuedEvent | null {
  try {
    const event = membersOf(JSON.parse(line));
    if (typeof event?.event !== "string") return null;
    return typeof event.event_id === "string" && eventIdPattern.test(event.event_id) ? describe(event, line) : null;
  } catch {
    return null;
  }
}

function describe(event: EventJson, text: string): QueuedEvent {
  const { event: name, event_id: id, event_sig: signature } = event;
  return { id: String(id), name: String(name), text, bytes: encodeUtf8(text).length, isSigned: Boolean(signature) };
}
