import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "../page/page-frames.node.ts";
import type { PageTab } from "../page/page-tab.ts";
import { FindInPdf } from "../pdf/find-in-pdf.node.ts";
import { isPdfReader } from "../pdf/pdf-reader.node.ts";
import { type DocumentMatches, startFindAgent } from "./find-agent.injected.ts";

/** A frame may hang, such as an advertisement. What the others have found is shown after this time. */
const PATIENCE_MS = 1000;
/** The same while a frame still owes its last answer. */
const SHORT_PATIENCE_MS = 100;

type Found = ReadonlyMap<PageFrame, DocumentMatches>;

interface Match {
  readonly frame: PageFrame;
  readonly index: number;
}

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
  /** What was searched for last. */
  #last = "";
  /** The active match, by its number in the document of its frame. */
  #active: Match | null = null;
  #run = 0;
  /** Searches and steps wait for each other: Chromium does one at a time. */
  #turn: Promise<void> = Promise.resolve();
  /** How many answers of frames are still to come. */
  #awaited = 0;
  #patience = PATIENCE_MS;
  /** What Chromium is still busy with. A frame that hangs holds it up for ever, unless it begins anew. */
  #underWay: Promise<void> | null = null;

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
    this.#run++;
    this.#query = this.#last = "";
    this.#active = null;
    this.#underWay = null;
    this.#target.session.post("FindInPage.stop");
    await Promise.all(
      [...this.#frames.all].map((frame) => this.#pdfIn(frame)?.clear() ?? this.#frames.ask(frame, "find.clear()")),
    );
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
    const active = this.#active;
    this.#patience = this.#awaited > 0 ? SHORT_PATIENCE_MS : PATIENCE_MS;
    const isNew = query !== this.#last || !active || frames.get(active.frame.id) !== active.frame;
    if (isNew && top) await this.#isInTime(frames.ask(top, "find.begin()"));
    // Another letter was typed meanwhile, or the search has ended.
    if (query !== this.#query) return;
    this.#last = query;
    const run = ++this.#run;

    const found = new Map<PageFrame, DocumentMatches>();
    const expression = `find.search(${JSON.stringify(query)})`;
    const count = async (frame: PageFrame) => {
      this.#awaited++;
      const matches = await (this.#pdfIn(frame)?.search(query) ?? frames.ask(frame, expression));
      this.#awaited--;
      if (matches) found.set(frame, matches as DocumentMatches);
    };
    const counts = new Map([...frames.all].map((frame) => [frame, count(frame)]));
    const counting = Promise.all(counts.values());
    if (isNew) this.#mark("findFirst");
    const isDone = await this.#isInTime(Promise.all([counting, isNew && this.#underWay]));
    // Nothing can be shown without the page itself. Frames may hang for ever.
    if (top) await counts.get(top);
    if (run !== this.#run) return;
    const last = isNew && !this.#isPdf ? top : active?.frame;
    const next = this.#choose(found, last ?? top, isNew ? 0 : steps);
    const reached = isNew || !next ? next : await this.#go(next, found, steps);
    if (run !== this.#run) return;
    this.#active = reached;
    await this.#show(found);
    await this.#tell(found, isDone);
    if (!isDone) void counting.then(() => (run === this.#run ? this.#tell(found, true) : undefined));
  }

  /** The match that is so many steps from the last one, which was in the frame `last`. */
  #choose(found: Found, last: PageFrame | null, steps: number): Match | null {
    const stretches = stretchesOf(found);
    const count = countIn(stretches);
    if (count === 0) return null;
    const from = stretches.find(({ frame }) => frame === last);
    const next = from ? found.get(from.frame)!.next : 0;
    const start = from ? from.first + (next < 0 ? from.count : next) : 0;
    const number = (start + steps + count) % count;
    const { frame, first } = stretches.findLast(({ first, count }) => first <= number && count > 0)!;
    return { frame, index: number - first };
  }

  /** Has Chromium go from the active match to this one. The answer is where it has gone. */
  async #go(match: Match, found: Found, steps: number): Promise<Match> {
    const { frame, index } = match;
    const last = this.#active!.frame;
    if (isPdfReader(last) || isPdfReader(frame) || (!this.#underWay && steps !== 0 && found.get(last)?.isAtActive)) {
      if (steps !== 0) await this.#isInTime(this.#mark(steps > 0 ? "findNext" : "findPrev"));
      return match;
    }
    const begun = this.#frames.ask(frame, `find.beginWith(${index})`);
    const reached = await within(systemClock, this.#patience, begun, () => null);
    await this.#isInTime(this.#mark("findFirst"));
    return { frame, index: Number(reached ?? index) };
  }

  /** Has Chromium mark all matches and go to the first one from the caret on, or to the next. */
  #mark(command: "findFirst" | "findNext" | "findPrev"): Promise<void> {
    const query = this.#query;
    // The search may have ended meanwhile.
    if (this.#isPdf || !query) return Promise.resolve();
    const { session } = this.#target;
    // Frames would go on from where they were in the last search.
    if (command === "findFirst") session.post("FindInPage.stop");
    const marking =
      command === "findFirst" ? session.send("FindInPage.findFirst", { query }) : session.send(`FindInPage.${command}`);
    const underWay = marking
      .catch(() => {})
      .then(() => {
        if (this.#underWay === underWay) this.#underWay = null;
      });
    this.#underWay = underWay;
    return underWay;
  }

  /** Brings the active match into view. */
  async #show(found: Found): Promise<void> {
    const active = this.#active;
    const showing = [...found.keys()].map((frame) => {
      const index = frame === active?.frame ? active.index : -1;
      return this.#pdfIn(frame)?.show(index) ?? this.#frames.ask(frame, `find.show(${index})`);
    });
    await this.#isInTime(Promise.all([...showing, active && this.#reveal(active.frame)]));
  }

  #isInTime(work: Promise<unknown>): Promise<boolean> {
    const done = work.then(() => true);
    return within(systemClock, this.#patience, done, () => false);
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
