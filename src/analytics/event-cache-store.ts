import { fileInDir } from "../base/file-in-dir.ts";
import type { Files } from "../platform/files.ts";
import { type Clock, delay, type Timer } from "../toolkit/clock.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import { type QueuedEvent, readQueuedEvent } from "./queued-event.ts";

const FLUSH_AT = 10;
const FLUSH_AFTER_MS = 5_000;
const MAX_BYTES = 2 * 1024 * 1024;
const COMPACT_AT = 200;
const MAX_RESTORED = 2_000;
const READ_TOGETHER = 200;

/**
 * Keeps events on disk until the server has them, one a line. The ids of those that it has taken are noted in a second
 * file, and their lines are removed from time to time.
 *
 * Appended lines go to the host at once, which writes them even when the app has ended by then. So appending never
 * waits for other work on the file: whoever rewrites that adds the lines that were on their way meanwhile.
 */
export class EventCacheStore {
  readonly #files: Files;
  readonly #clock: Clock;
  readonly #cache: string;
  readonly #tombstones: string;
  #pending: QueuedEvent[] = [];
  #flushTimer: Timer | null = null;
  /** The file may end in half a line. The next write then begins with a line break, so that only the half is lost. */
  #mayBeTorn = true;
  /** The texts that are on their way to the disk. */
  readonly #underway = new Set<string>();
  /** While the file is rewritten: the lines that it may have lacked when it was read. Null at all other times. */
  #meanwhile: string[] | null = null;
  #flushed: Promise<unknown> = Promise.resolve();
  readonly #jobs = new JobLimit(1);

  constructor(files: Files, clock: Clock, directory: string) {
    this.#files = files;
    this.#clock = clock;
    this.#cache = fileInDir(directory, "vexel_events_cache.jsonl");
    this.#tombstones = fileInDir(directory, "vexel_events_tombstone.txt");
  }

  /** Writes the event soon, together with its neighbours. */
  append(event: QueuedEvent): void {
    this.#pending.push(event);
    if (this.#pending.length >= FLUSH_AT) void this.flush();
    else this.#flushTimer ??= this.#clock.after(FLUSH_AFTER_MS, () => void this.flush());
  }

  /** Writes the event at once: it is on its way before this returns. */
  async appendSync(event: QueuedEvent): Promise<void> {
    await this.#write([event], (text) => this.#files.appendDurable(this.#cache, text));
  }

  /** Writes what still waits. Settles, always without an error, when everything until now is written. */
  async flush(): Promise<void> {
    this.#flushTimer?.cancel();
    this.#flushTimer = null;
    const events = this.#pending.splice(0);
    if (events.length > 0) {
      const written = this.#write(events, (text) => this.#files.append(this.#cache, text));
      this.#flushed = Promise.all([this.#flushed, written.then(() => this.#trim())]);
    }
    await this.#flushed;
  }

  async #write(events: readonly QueuedEvent[], append: (text: string) => Promise<void>): Promise<void> {
    const text = events.map((event) => `${event.text}\n`).join("");
    this.#underway.add(text);
    this.#meanwhile?.push(text);
    const start = this.#mayBeTorn ? "\n" : "";
    this.#mayBeTorn = false;
    try {
      await append(start + text);
    } catch {
      this.#mayBeTorn = true;
    } finally {
      this.#underway.delete(text);
    }
  }

  /** Remembers which events the server has. */
  async addTombstones(ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    await this.#inTurn(async () => {
      await this.#files.append(this.#tombstones, `${ids.join("\n")}\n`);
      const known = await this.#readTombstones();
      if (known.size < COMPACT_AT) return;
      await this.#rewrite((lines) => lines.filter((line) => !known.has(fieldOf(line, "event_id"))));
      await this.#files.remove(this.#tombstones);
    }).catch(() => {});
  }

  /** The events of earlier runs that the server doesn't have yet, the oldest first. */
  async load(isEnabled: (name: string) => boolean): Promise<readonly QueuedEvent[]> {
    try {
      return await this.#inTurn(async () => {
        const [text, sent] = await Promise.all([this.#files.readText(this.#cache), this.#readTombstones()]);
        const events = new Map<string, QueuedEvent>();
        for (const [i, line] of linesOf(text).slice(-MAX_RESTORED).entries()) {
          // Pauses: the app has just started, and somebody may be using it already.
          if (i % READ_TOGETHER === READ_TOGETHER - 1) await delay(this.#clock, 0);
          const event = readQueuedEvent(line);
          if (event && !sent.has(event.id) && isEnabled(event.name)) events.set(event.id, event);
        }
        return [...events.values()];
      });
    } catch {
      // What can't be read now may well be later.
      return [];
    }
  }

  /** Takes out all events of these names, sent ones included; fails when they may still be there. */
  async forget(names: ReadonlySet<string>): Promise<void> {
    this.#pending = this.#pending.filter(({ name }) => !names.has(name));
    await this.#inTurn(() => this.#rewrite((lines) => lines.filter((line) => !names.has(fieldOf(line, "event")))));
  }

  /** Drops the oldest events of a file that has become too long. Once it has, this happens every few events. */
  async #trim(): Promise<void> {
    await this.#inTurn(() => this.#files.keepLastLines(this.#cache, MAX_BYTES)).catch(() => {});
  }

  async #rewrite(choose: (lines: string[]) => string[]): Promise<void> {
    this.#meanwhile = [...this.#underway];
    try {
      const known = linesOf(await this.#files.readText(this.#cache));
      // Without doubles: some of these lines may have been in the file already.
      const lines = [...new Set([...known, ...this.#meanwhile.flatMap(linesOf)])];
      const chosen = choose(lines);
      if (chosen.length === lines.length) return;
      const text = chosen.map((line) => `${line}\n`).join("");
      await (text === "" ? this.#files.remove(this.#cache) : this.#files.writeAtomic(this.#cache, text));
    } finally {
      this.#meanwhile = null;
    }
  }

  async #readTombstones(): Promise<ReadonlySet<string>> {
    return new Set(linesOf(await this.#files.readText(this.#tombstones)));
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.#jobs.run(work);
  }
}

function linesOf(text: string | null): string[] {
  return (text ?? "").split("\n").filter((line) => line.trim() !== "");
}

/** Reads a field that stands before the payload. Parsing thousands of whole lines would take too long. */
function fieldOf(line: string, key: "event" | "event_id"): string {
  const start = line.indexOf(`"${key}":"`) + key.length + 4;
  return line.slice(start, line.indexOf('"', start));
}
