import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "../page/page-frames.node.ts";
import type { PageTab } from "../page/page-tab.ts";
import { FindInPdf } from "../pdf/find-in-pdf.node.ts";
import { isPdfReader } from "../pdf/pdf-reader.node.ts";
import { type DocumentMatches, startFindAgent } from "./find-agent.injected.ts";

/** A frame may hang, such as an advertisement. What the others have found is shown after this time. */
const PATIENCE_MS = 1000;

type Found = ReadonlyMap<PageFrame, DocumentMatches>;

/** The matches of one document among all. */
interface Stretch {
  readonly frame: PageFrame;
  readonly first: number;
  readonly count: number;
}

/**
 * Finds text in a page: first in the page itself, then in one frame after the other.
 *
 * Chromium marks the matches and goes from one to the next. Marks of our own would stand in the document, where scripts
 * of the page and of advertisements could read what somebody types. But Chromium tells no numbers: so every document
 * counts for itself, and each step has them all count again, since pages change.
 */
export class FindInPage {
  readonly #target: PageTarget;
  readonly #frames: PageFrames;
  readonly #tab: Promise<PageTab>;
  /** By the frames of their readers. */
  readonly #pdfs = new WeakMap<PageFrame, FindInPdf>();
  #query = "";
  /** The active match, by its number in the document of its frame. */
  #active: { readonly frame: PageFrame; readonly index: number } | null = null;
  #run = 0;
  /** Searches and steps wait for each other: Chromium does one at a time. */
  #turn: Promise<void> = Promise.resolve();
  /** What Chromium is still busy with. A frame that hangs holds it up, and until then it can only begin anew. */
  #underWay: Promise<unknown> | null = null;
  /** The person has gone on while Chromium was held up: its active match is another one. */
  #isAhead = false;

  constructor(target: PageTarget, frames: PageFrames, tab: Promise<PageTab>) {
    this.#target = target;
    this.#frames = frames;
    this.#tab = tab;
    frames.addAgent("find", startFindAgent, () => {});
  }

  find(query: string): Promise<void> {
    this.#query = query;
    return this.#inTurn(0);
  }

  next(forward: boolean): Promise<void> {
    return this.#inTurn(forward ? 1 : -1);
  }

  async clear(): Promise<void> {
    this.#query = "";
    this.#stop();
    await Promise.all(
      [...this.#frames.all].map((frame) => this.#pdfIn(frame)?.clear() ?? this.#frames.ask(frame, "find.clear()")),
    );
  }

  #stop(): void {
    this.#run++;
    this.#active = null;
    this.#underWay = null;
    this.#isAhead = false;
    this.#target.session.post("FindInPage.stop");
  }

  /** Whether the page is a PDF document itself: then its reader marks what it is told. */
  get #isPdf(): boolean {
    const { all, top } = this.#frames;
    return [...all].some((frame) => isPdfReader(frame) && frame.parentId === top?.id);
  }

  #pdfIn(frame: PageFrame): FindInPdf | null {
    if (!isPdfReader(frame)) return null;
    // A document that has been read to its end has more text.
    const pdf = this.#pdfs.get(frame) ?? new FindInPdf(frame, () => void this.#inTurn(0));
    this.#pdfs.set(frame, pdf);
    return pdf;
  }

  #inTurn(steps: number): Promise<void> {
    const query = this.#query;
    // Another letter may be typed before it is this one's turn.
    const turn = this.#turn.then(() => (query && query === this.#query ? this.#search(query, steps) : undefined));
    this.#turn = turn.catch(() => {});
    return turn;
  }

  /** Makes the match active that is so many steps from the last active one. */
  async #search(query: string, steps: number): Promise<void> {
    const frames = this.#frames;
    const { top } = frames;
    const isAstray = !this.#underWay && (await this.#isAstray());
    const active = isAstray ? null : this.#active?.frame;
    // In a PDF document that is a part of a page Chromium begins each search anew.
    const isLost = !active || frames.get(active.id) !== active || (steps === 0 && isPdfReader(active) && !this.#isPdf);
    const last = isLost || (this.#underWay && steps === 0) ? null : active;
    /** Chromium begins anew where the active match was, and only then goes on. */
    const way = last || isAstray ? steps : 0;
    if (!last) {
      this.#stop();
      if (top) await isInTime(frames.ask(top, "find.begin()"));
    }
    // Another letter was typed meanwhile, or the search has ended.
    if (query !== this.#query) return;
    const run = ++this.#run;
    const found = new Map<PageFrame, DocumentMatches>();
    const expression = `find.search(${JSON.stringify(query)})`;
    const count = async (frame: PageFrame) => {
      const matches = await (this.#pdfIn(frame)?.search(query) ?? frames.ask(frame, expression));
      if (matches) found.set(frame, matches as DocumentMatches);
    };
    const counts = new Map([...frames.all].map((frame) => [frame, count(frame)]));
    const counting = Promise.all(counts.values());
    this.#isAhead = this.#underWay !== null;
    const marking = this.#isPdf || this.#isAhead ? this.#underWay : this.#mark(query, way, !last);
    const isDone = await isInTime(Promise.all([counting, marking]));
    // Nothing can be shown without the page itself. Frames may hang for ever.
    if (top) await counts.get(top);
    if (run !== this.#run) return;
    await this.#follow(found, last ?? top, way);
    await this.#tell(found, isDone);
    if (!isDone) void counting.then(() => (run === this.#run ? this.#tell(found, true) : undefined));
  }

  /** Whether Chromium would go on from another match than the active one. */
  async #isAstray(): Promise<boolean> {
    const frame = this.#active?.frame;
    if (this.#isAhead || !frame || isPdfReader(frame)) return this.#isAhead;
    const asked = this.#frames.ask(frame, "find.hasActive()");
    return (await within(systemClock, PATIENCE_MS, asked, () => null)) === false;
  }

  /** Has Chromium mark all matches, and go so many steps. */
  #mark(query: string, steps: number, isNew: boolean): Promise<unknown> {
    const { session } = this.#target;
    const run = this.#run;
    const mark = async () => {
      if (isNew || steps === 0) await session.send("FindInPage.findFirst", { query });
      if (steps !== 0 && run === this.#run)
        await session.send(steps > 0 ? "FindInPage.findNext" : "FindInPage.findPrev");
    };
    const underWay = mark()
      .catch(() => {})
      .then(() => {
        if (this.#underWay === underWay) this.#underWay = null;
      });
    this.#underWay = underWay;
    return underWay;
  }

  /** Notes which match is active after so many steps from the last one, which was in the frame `last`. */
  async #follow(found: Found, last: PageFrame | null, steps: number): Promise<void> {
    const stretches = stretchesOf(found);
    const count = countIn(stretches);
    const from = stretches.find(({ frame }) => frame === last);
    const next = from ? from.first + Math.max(found.get(from.frame)!.next, 0) : 0;
    const number = count === 0 ? -1 : (next + steps + count) % count;
    const active = stretches.find(({ first, count }) => first <= number && number < first + count);
    this.#active = active ? { frame: active.frame, index: number - active.first } : null;
    const showing = stretches.map(({ frame }) => {
      const index = frame === this.#active?.frame ? this.#active.index : -1;
      return this.#pdfIn(frame)?.show(index) ?? this.#frames.ask(frame, `find.show(${index})`);
    });
    await isInTime(Promise.all([...showing, active && this.#reveal(active.frame)]));
  }

  /** Chromium leaves frames of other sites where they are, even out of view. */
  async #reveal({ id, parentId }: PageFrame): Promise<void> {
    const parent = parentId === null ? null : this.#frames.get(parentId);
    if (!parent) return;
    try {
      const { backendNodeId } = await parent.session.send("DOM.getFrameOwner", { frameId: id });
      await parent.session.send("DOM.scrollIntoViewIfNeeded", { backendNodeId });
    } catch {
      // The frame has just gone.
    }
    await this.#reveal(parent);
  }

  async #tell(found: Found, isDone: boolean): Promise<void> {
    const { id, engineEvents } = await this.#tab;
    const stretches = stretchesOf(found);
    const stretch = stretches.find(({ frame }) => frame === this.#active?.frame);
    const number = stretch ? stretch.first + this.#active!.index + 1 : 0;
    engineEvents.onFindResult(id, number, countIn(stretches), isDone);
  }
}

function isInTime(work: Promise<unknown>): Promise<boolean> {
  return within(
    systemClock,
    PATIENCE_MS,
    work.then(() => true),
    () => false,
  );
}

/** In the order in which Chromium goes through the documents. */
function stretchesOf(found: Found): Stretch[] {
  let first = 0;
  return framesIn(null, found).map((frame) => {
    const { count } = found.get(frame)!;
    first += count;
    return { frame, first: first - count, count };
  });
}

function framesIn(parentId: string | null, found: Found): PageFrame[] {
  const inner = [...found.keys()].filter((frame) => frame.parentId === parentId);
  return inner
    .sort((a, b) => found.get(a)!.place - found.get(b)!.place)
    .flatMap((frame) => [frame, ...framesIn(frame.id, found)]);
}

function countIn(stretches: readonly Stretch[]): number {
  return stretches.reduce((sum, { count }) => sum + count, 0);
}
