import type { DocumentMatches } from "../find/find-agent.injected.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import { askPdfReader } from "./pdf-reader.node.ts";
import { PdfText } from "./pdf-text.ts";

/** Finds text in a PDF document, and has its reader go there. */
export class FindInPdf {
  readonly #frame: PageFrame;
  readonly #onLoaded: () => void;
  #text: Promise<PdfText | null> | null = null;
  #matches: ReturnType<PdfText["find"]> = [];
  /** Where the active match was, for the next query. */
  #anchor = 0;
  #isWaiting = false;

  /** `onLoaded` is called when something was searched for too early. */
  constructor(frame: PageFrame, onLoaded: () => void) {
    this.#frame = frame;
    this.#onLoaded = onLoaded;
  }

  async search(query: string): Promise<DocumentMatches> {
    this.#text ??= this.#read();
    const text = await this.#text;
    this.#matches = text?.find(query) ?? [];
    const next = this.#matches.findIndex(([start]) => start >= this.#anchor);
    return { count: this.#matches.length, next, isAtActive: true, place: -1 };
  }

  /** Goes to a match and marks it; -1 when the active one is elsewhere. */
  async show(index: number): Promise<void> {
    const match = this.#matches[index];
    if (match) this.#anchor = match[0];
    const fragments = match ? (await this.#text)!.fragmentsOf(match) : [];
    await askPdfReader(this.#frame, "highlight", fragments);
  }

  async clear(): Promise<void> {
    this.#text = null;
    this.#anchor = 0;
    await this.show(-1);
  }

  async #read(): Promise<PdfText | null> {
    const text = await askPdfReader(this.#frame, "text");
    if (text !== null) return new PdfText(text);
    this.#text = null;
    void this.#waitUntilLoaded();
    return null;
  }

  async #waitUntilLoaded(): Promise<void> {
    if (this.#isWaiting) return;
    this.#isWaiting = true;
    const isLoaded = await askPdfReader(this.#frame, "untilLoaded");
    this.#isWaiting = false;
    if (isLoaded) this.#onLoaded();
  }
}
