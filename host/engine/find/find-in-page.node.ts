import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { PageFrame, PageFrames } from "../page/page-frames.node.ts";
import type { PageTab } from "../page/page-tab.ts";
import { FindInPdf } from "../pdf/find-in-pdf.node.ts";
import { isPdfReader } from "../pdf/pdf-reader.node.ts";
import { type DocumentMatches, startFindAgent } from "./find-agent.injected.ts";

/** A frame may hang, such as an advertisement. What the others have found is shown after this time. */
const PATIENCE_MS = 1000;

/** Matches that follow each other without a frame between them. */
interface Stretch {
  readonly frame: PageFrame;
  /** The number of the first one in its document. */
  readonly first: number;
  readonly count: number;
}

/**
 * Finds text in a page, its frames included, in the order in which a person meets it.
 *
 * Every document searches for itself, and each step asks them all again: pages change, and so do their matches.
 */
export class FindInPage {
  readonly #frames: PageFrames;
  readonly #tab: Promise<PageTab>;
  /** By the frames of their readers. */
  readonly #pdfs = new WeakMap<PageFrame, FindInPdf>();
  #query = "";
  /** The frame with the active match, whose document knows the place; null for the page itself. */
  #activeId: string | null = null;
  #run = 0;
  /** Settles when the person's last search or step has been shown. */
  #asked: Promise<void> = Promise.resolve();

  constructor(frames: PageFrames, tab: Promise<PageTab>) {
    this.#frames = frames;
    this.#tab = tab;
    frames.addAgent("find", startFindAgent, () => {});
  }

  async find(query: string): Promise<void> {
    this.#query = query;
    this.#asked = this.#search(0);
    await this.#asked;
  }

  async next(forward: boolean): Promise<void> {
    if (this.#query) this.#asked = this.#search(forward ? 1 : -1);
    await this.#asked;
  }

  async clear(): Promise<void> {
    this.#run++;
    this.#query = "";
    this.#activeId = null;
    await Promise.all(
      [...this.#frames.all].map((frame) => this.#pdfIn(frame)?.clear() ?? this.#frames.ask(frame, "find.clear()")),
    );
  }

  #pdfIn(frame: PageFrame): FindInPdf | null {
    if (!isPdfReader(frame)) return null;
    const pdf = this.#pdfs.get(frame) ?? new FindInPdf(frame, () => void this.#searchAgain());
    this.#pdfs.set(frame, pdf);
    return pdf;
  }

  /** A document has more text by now. */
  async #searchAgain(): Promise<void> {
    // A step to the next match that is on its way would be lost.
    await within(
      systemClock,
      PATIENCE_MS,
      this.#asked.catch(() => {}),
      () => {},
    );
    if (this.#query) await this.#search(0);
  }

  /** Makes the match active that is so many steps from the last active one. */
  async #search(steps: number): Promise<void> {
    const run = ++this.#run;
    const frames = this.#frames;
    const expression = `find.search(${JSON.stringify(this.#query)})`;
    const found = new Map<PageFrame, DocumentMatches>();
    const lastId = this.#activeId;
    const searching = Promise.all(
      [...frames.all].map(async (frame) => {
        const matches = await (this.#pdfIn(frame)?.search(this.#query) ?? frames.ask(frame, expression));
        if (matches) found.set(frame, matches as DocumentMatches);
      }),
    );
    const show = (isDone: boolean) => this.#show(found, lastId, steps, run, isDone);
    const isLate = await within(
      systemClock,
      PATIENCE_MS,
      searching.then(() => false),
      () => true,
    );
    if (isLate && frames.top && found.has(frames.top)) await show(false);
    await searching;
    await show(true);
  }

  /** Goes so many steps from the last match, which was in the frame `lastId`. */
  async #show(
    found: ReadonlyMap<PageFrame, DocumentMatches>,
    lastId: string | null,
    steps: number,
    run: number,
    isDone: boolean,
  ): Promise<void> {
    // Another letter was typed meanwhile.
    if (run !== this.#run) return;

    const frames = this.#frames;
    const { top } = frames;
    const stretches = top && found.has(top) ? stretchesOf(top, found) : [];
    const count = stretches.reduce((sum, stretch) => sum + stretch.count, 0);
    const index = count === 0 ? -1 : (lastActive(stretches, found, lastId ?? top?.id) + steps + count) % count;
    const active = matchAt(stretches, index);
    this.#activeId = active?.frame.id ?? null;
    const mark = async () => {
      await Promise.all(
        [...found.keys()].map((frame) => {
          const shown = frame === active?.frame ? active.index : -1;
          return this.#pdfIn(frame)?.show(shown) ?? frames.ask(frame, `find.show(${shown})`);
        }),
      );
      for (let frame = active?.frame; frame?.parentId; frame = frames.get(frame.parentId) ?? undefined) {
        const parent = frames.get(frame.parentId);
        if (parent) await frames.ask(parent, `find.showFrame(${found.get(frame)?.place})`);
      }
    };
    // A frame may also hang after it has been searched.
    await within(systemClock, PATIENCE_MS, mark(), () => {});
    const tab = await this.#tab;
    if (run === this.#run) tab.engineEvents.onFindResult(tab.id, index + 1, count, isDone);
  }
}

/** The matches of a frame in order, with those of the frames in it where they stand. */
function stretchesOf(frame: PageFrame, found: ReadonlyMap<PageFrame, DocumentMatches>): Stretch[] {
  const { count, frames } = found.get(frame)!;
  const inner = [...found].filter(([child]) => child.parentId === frame.id);
  const placed = inner.map(([child, { place }]) => {
    return { child, before: frames.find(([other]) => other === place)?.[1] ?? count };
  });
  const stretches: Stretch[] = [];
  let first = 0;
  for (const { child, before } of placed.sort((a, b) => a.before - b.before)) {
    stretches.push({ frame, first, count: before - first }, ...stretchesOf(child, found));
    first = before;
  }
  return [...stretches, { frame, first, count: count - first }];
}

/** The number of the match at which the last step ended, or of the first one after that. */
function lastActive(
  stretches: readonly Stretch[],
  found: ReadonlyMap<PageFrame, DocumentMatches>,
  activeId: string | undefined,
): number {
  let passed = 0;
  let behind = 0;
  for (const { frame, first, count } of stretches) {
    if (frame.id === activeId) {
      const next = found.get(frame)!.next;
      if (next >= first && next < first + count) return passed + next - first;
      behind = passed + count;
    }
    passed += count;
  }
  return behind;
}

function matchAt(stretches: readonly Stretch[], index: number): { frame: PageFrame; index: number } | null {
  let passed = 0;
  for (const { frame, first, count } of stretches) {
    if (index >= passed && index < passed + count) return { frame, index: first + index - passed };
    passed += count;
  }
  return null;
}
