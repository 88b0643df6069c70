import { rmSync } from "node:fs";
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import {
  type ClipboardContent,
  decodeViewMessage,
  type EditCommand,
  encodeViewMessage,
  type PageMenu,
  type Picker,
  type PickerAnswer,
  type SelectInput,
  type TextInput,
  type ViewBox,
  type ViewNews,
  type ViewRequest,
} from "../../../src/platform/engine/view/view-messages.ts";
import type { FrameSocket } from "../../../src/platform/frame-socket.ts";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import { logFailure, reportError } from "../../../src/toolkit/error-reporter.ts";
import { CdpError, type CdpEvent, type CdpSession } from "../chromium/cdp-connection.node.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { PdfSelection } from "../pdf/pdf-selection.node.ts";
import type { EngineRun } from "../tabs/engine-run.node.ts";
import type { AgentNews } from "./agent-news.ts";
import { EngineClipboard } from "./engine-clipboard.node.ts";
import { PageInput } from "./page-input.node.ts";
import type { AskAgent } from "./page-surface.node.ts";
import { placeInView } from "./place-in-view.node.ts";
import { Screencast } from "./screencast.node.ts";
import { SuggestionsPlace } from "./suggestions-place.node.ts";

/** No field names more types of files. */
const LONGEST_ACCEPT = 10_000;

/** For how long whatever comes next waits for an answer of a document, which may hang. */
const LONGEST_ANSWER_MS = 3000;

/** What the person was asked, and where the answer goes. */
interface OpenQuestion {
  readonly kind: Picker["kind"];
  /** The document that asks. */
  readonly place: PageFrame;
  answer(answer: PickerAnswer | null): unknown;
}

/** The engine's end of the view in the app's page: it shows one page after the other and hands them all input. */
export class PageView {
  readonly #run: EngineRun;
  readonly #frames: FrameSocket;
  readonly #uploads: string;
  readonly #screencast: Screencast;
  readonly #releases: (() => void)[] = [];
  #page: TabPage | null = null;
  #input: PageInput | null = null;
  #leavePage: () => void = () => {};

  /** The documents that matter: the one last touched, and the one whose field has the focus. */
  #touched: PageFrame | null = null;
  #fieldAt: PageFrame | null = null;

  readonly #suggestions = new SuggestionsPlace((suggestions) => this.#tell({ type: "suggestions", suggestions }));
  readonly #pdfSelection = new PdfSelection((selection) => this.#tell({ type: "selection", selection }));
  readonly #questions = new Map<number, OpenQuestion>();
  #lastQuestion = 0;

  /** What the person does runs here, one after the other, where something of it has to wait. */
  #turn: Promise<unknown> | null = null;
  /** The texts that the app has sent for fields: how many have come, and how many of them are no longer under way. */
  #textsReceived = 0;
  #textsDone = 0;
  /** The clipboard of the page's Chromium, since each has its own; `storage` tells which Chromium that is. */
  #clipboard: { readonly storage: string; readonly content: EngineClipboard };
  /** The text that the app and the pages both have copied last; null before the first one. */
  #copied: ClipboardContent | null = null;
  #isClipboardRead = false;
  /** Settles when all that was to be read from the clipboard, or written there, is done. Only pasting waits for it. */
  #clipboardTurn: Promise<unknown> = Promise.resolve();
  /** What was copied in the page is on its way to the device's clipboard, which still has what was there before. */
  #isCopying = false;

  /** `uploads` is the folder in which the app puts the files that a person chooses for a page. */
  constructor(run: EngineRun, frames: FrameSocket, uploads: string) {
    this.#run = run;
    this.#frames = frames;
    this.#uploads = uploads;
    this.#screencast = new Screencast(frames);
    this.#clipboard = this.#openClipboard("");
    // An earlier run may have ended before it could remove its files.
    rmSync(uploads, { recursive: true, force: true });
    this.#releases.push(
      frames.listen((message) => this.#receive(message)),
      run.onShownPage((page) => this.#show(page)),
    );
  }

  async end(): Promise<void> {
    for (const release of this.#releases.splice(0)) release();
    this.#show(null);
    rmSync(this.#uploads, { recursive: true, force: true });
    await this.#clipboard.content.close();
  }

  readonly #ask: AskAgent = async (frame, ...question) => this.#page?.surface.ask(frame, ...question) ?? null;

  #tell(news: ViewNews): void {
    this.#frames.send(encodeViewMessage(news));
  }

  #show(page: TabPage | null): void {
    this.#leavePage();
    this.#page = page;
    this.#input?.end();
    this.#input = page && new PageInput(page.surface);
    // What still waits for the last page must not hold up this one.
    this.#turn = null;
    this.#textsDone = this.#textsReceived;
    this.#isClipboardRead = false;
    if (page) this.#findClipboard();
    this.#startDocument();
    if (!page?.surface.lastPicture) this.#tell({ type: "blank" });
    this.#screencast.show(page?.surface ?? null);
    if (!page) {
      this.#leavePage = () => {};
      return;
    }
    this.#leavePage = page.surface.listen({
      news: (news, place) => this.#hear(news, place),
      // The field may be gone again.
      fileChooser: (event, session) => logFailure(this.#askForFiles(event, session, page), "no file chooser: "),
      refused: (refusal) => this.#tell({ type: "refused", refusal }),
      gone: () => {
        this.#withdraw(({ place }) => !this.#isThere(place));
        if (!this.#fieldAt || !this.#isThere(this.#fieldAt)) this.#input?.endWriting();
      },
    });
  }

  /** Nothing that was asked or told of the last document counts any more. */
  #startDocument(): void {
    this.#touched = this.#page?.frames.get(this.#page.target.id) ?? null;
    this.#fieldAt = null;
    this.#suggestions.clear();
    this.#pdfSelection.forget();
    this.#withdraw(() => true);
    this.#tell({ type: "field", field: null, edits: this.#textsDone });
    this.#tell({ type: "selection", selection: null });
  }

  // ---- What the app's page asks ------------------------------------------------------------------------------

  #receive(message: Uint8Array): void {
    try {
      this.#take(decodeViewMessage<ViewRequest>(message));
    } catch (error) {
      reportError(error, "page view");
    }
  }

  #take(request: ViewRequest): void {
    const input = this.#input;
    switch (request.type) {
      case "screen":
        void this.#run.expectScreen(request);
        break;
      case "view":
        this.#screencast.setView(request);
        // A view that has gone took along what it was told.
        this.#isCopying = false;
        // A phone's keyboard may have taken the room of the field that it is for.
        if (this.#fieldAt) void this.#ask(this.#fieldAt, "field", "reveal");
        break;
      case "taken":
        this.#screencast.taken(request.picture);
        break;
      case "touch":
        input?.touch(request);
        break;
      case "hold":
        void this.#hold(request.x, request.y);
        break;
      case "select":
        this.#inTurn(() => inTime(this.#select(request)));
        break;
      case "edit":
        if (request.command === "paste") this.#inTurn(() => this.#clipboardTurn);
        this.#inPlace(() => inTime(this.#edit(request.command, input)));
        break;
      case "mouse":
        input?.mouse(request);
        break;
      case "wheel":
        input?.wheel(request);
        break;
      case "key":
        this.#inPlace(() => input?.key(request));
        break;
      case "text": {
        const number = ++this.#textsReceived;
        this.#inPlace(() => this.#type(request, number, input));
        break;
      }
      case "suggestion":
        this.#inTurn(() => inTime(this.#suggested(request.value, input)));
        break;
      case "copyTaken":
        this.#isCopying = false;
        break;
      case "clipboard":
        this.#findClipboard();
        this.#atClipboard(() => this.#fillClipboard(request.content));
        this.#inTurn(() => this.#clipboardTurn);
        break;
      case "answer":
        this.#inTurn(() => inTime(this.#answer(request.request, request.answer)));
    }
  }

  /** Runs `work` at once, or after the work that still waits for the page. */
  #inTurn(work: () => unknown): void {
    if (!this.#turn) {
      const result = work();
      if (!(result instanceof Promise)) return;
      this.#turn = result;
    } else this.#turn = this.#turn.then(work);
    const turn = this.#turn.catch(reportUnlessClosed);
    this.#turn = turn;
    void turn.then(() => {
      if (this.#turn === turn) this.#turn = null;
    });
  }

  /**
   * The same for what is meant for the document in which the person is. If it had to wait, and they have gone on to one
   * of another site meanwhile, that one must not get it.
   */
  #inPlace(work: () => unknown): void {
    const place = this.#place;
    this.#inTurn(() => (place && this.#place && place.session !== this.#place.session ? null : work()));
  }

  get #place(): PageFrame | null {
    return this.#fieldAt ?? this.#touched;
  }

  #atClipboard(work: () => Promise<unknown>): void {
    this.#clipboardTurn = this.#clipboardTurn.then(work).catch(reportUnlessClosed);
  }

  async #hold(x: number, y: number): Promise<void> {
    const input = this.#input;
    const pixel = 1 / (this.#page?.surface.size.inputScale ?? 1);
    const isTaken = this.#touched && (await this.#ask(this.#touched, "touch", "hold", x, y, pixel));
    // The finger that is lifted later must not click.
    if (isTaken) input?.cancelTouch();
    const outer = this.#page?.frames.get(this.#touched?.parentId ?? "") ?? null;
    await this.#pdfSelection.hold(outer, { x, y });
  }

  async #select({ edge, begins, x, y }: SelectInput): Promise<void> {
    if (this.#touched) await this.#ask(this.#touched, "selection", "extend", edge, begins, x, y);
  }

  async #edit(command: EditCommand, input: PageInput | null): Promise<void> {
    const touched = this.#touched;
    await input?.command(command);
    if (touched) await this.#ask(touched, "selection", "edited", command);
    this.#pdfSelection.edited(command);
  }

  async #suggested(value: string | null, input: PageInput | null): Promise<void> {
    const { frame } = this.#suggestions;
    if (!frame || input !== this.#input) return;
    this.#suggestions.clear();
    await input?.closeSuggestions();
    await this.#ask(frame, "suggestion", "suggested", value);
  }

  async #type(text: TextInput, number: number, input: PageInput | null): Promise<void> {
    // The text was meant for a page that isn't shown any more.
    if (!input || input !== this.#input) return;
    const { frames, navigation } = this.#page!;
    const document = frames.top;
    await navigation.untilArrived();
    // The next document must not get what was meant for this one.
    if (frames.top !== document) return this.#hasTyped(number);
    input.text(text);
    // The next text doesn't wait for this one: a busy page would fall further behind with each letter.
    void input.written.then(() => this.#hasTyped(number));
  }

  #hasTyped(number: number): void {
    this.#textsDone = Math.max(this.#textsDone, number);
    if (this.#fieldAt) void this.#ask(this.#fieldAt, "field", "tellField");
  }

  async #fillClipboard(content: ClipboardContent): Promise<void> {
    // Who pastes right after copying wants what they have copied.
    if (this.#isCopying) return;
    // What the device's clipboard can't take is nowhere but in the engine's own, and stays there.
    if (!hasText(content) && !content.picture && !hasText(this.#copied)) return;
    this.#copied = content;
    await this.#clipboard.content.write(content);
  }

  #openClipboard(storage: string) {
    return { storage, content: new EngineClipboard(() => this.#run.openPage(storage)) };
  }

  /** Goes over to the clipboard of the shown page's Chromium, and takes along what was copied last. */
  #findClipboard(): void {
    const storage = this.#page?.target.browser.storage ?? this.#run.storageOf(false);
    if (storage === this.#clipboard.storage) return;
    void this.#clipboard.content.close();
    this.#clipboard = this.#openClipboard(storage);
    const copied = this.#copied;
    if (copied) this.#atClipboard(() => this.#clipboard.content.write(copied));
  }

  // ---- What the page tells -----------------------------------------------------------------------------------

  #hear(news: AgentNews, place: PageFrame): void {
    switch (news.type) {
      case "begin":
        if (place.parentId === null) this.#startDocument();
        break;
      case "touched":
        this.#touched = place;
        this.#pdfSelection.forget();
        break;
      case "field":
        // The document that loses the focus may tell so after the one that has got it.
        if (!news.field && this.#fieldAt && this.#fieldAt !== place) break;
        // The last field's page may hang, with texts that it never gets.
        if (news.field && this.#fieldAt && this.#fieldAt.session !== place.session)
          this.#textsDone = this.#textsReceived;
        this.#fieldAt = news.field && place;
        this.#tell({ ...news, edits: this.#textsDone });
        break;
      case "caret":
        void this.#placeCaret(news.line, place);
        break;
      case "suggestions":
        if (this.#page) void this.#suggestions.follow(news.suggestions, place, this.#page);
        break;
      case "options":
        this.#askForOptions(news, place);
        break;
      case "date":
        this.#askForValue(news.picker, news.native, place);
        break;
      case "color": {
        const { label, value, suggestions, native } = news;
        this.#askForValue({ kind: "color", label, value, suggestions }, native, place);
        break;
      }
      case "closed":
        this.#withdraw(({ kind }) => kind !== "files" && kind !== "menu");
        break;
      case "menu":
        this.#askPerson(
          news.menu,
          place,
          (answer) => answer?.kind === "menu" && this.#act(answer.action, news.menu, place),
        );
        break;
      case "selection":
      case "cursor":
        this.#tell(news);
        break;
      case "copied":
        // Several signs can tell of the same copy.
        if (this.#isClipboardRead) break;
        this.#isClipboardRead = true;
        this.#atClipboard(() => {
          this.#isClipboardRead = false;
          return this.#readClipboard();
        });
        break;
      case "leave":
        void this.#leave(news.backwards);
    }
  }

  async #placeCaret(line: ViewBox, place: PageFrame): Promise<void> {
    const page = this.#page;
    const seen = page && (await placeInView(line, place, page));
    if (place === this.#fieldAt) this.#tell({ type: "caret", line: seen });
  }

  #askForOptions(news: Extract<AgentNews, { type: "options" }>, place: PageFrame): void {
    const { label, multiple, options, native } = news;
    const input = this.#input;
    this.#askPerson({ kind: "options", label, multiple, options }, place, async (answer) => {
      if (native) await this.#closePicker(place);
      if (answer?.kind !== "options") await this.#ask(place, "picker", "dismiss");
      else if (multiple) await this.#ask(place, "picker", "choose", [...answer.chosen]);
      else if (await this.#ask(place, "picker", "aimAt", answer.chosen[0] ?? -1)) await input?.stepDown();
    });
  }

  /** Closes the picker that Chromium has opened itself. If it is closed already, the page would get the key. */
  async #closePicker(place: PageFrame): Promise<void> {
    const input = this.#input;
    if (await this.#ask(place, "picker", "answered")) await input?.escape();
  }

  #askForValue(picker: Extract<Picker, { label: string }>, native: boolean, place: PageFrame): void {
    this.#askPerson(picker, place, async (answer) => {
      if (native) await this.#closePicker(place);
      if (answer?.kind === "value") await this.#ask(place, "picker", "setValue", answer.value);
      else await this.#ask(place, "picker", "dismiss");
    });
  }

  async #askForFiles(
    { frameId, backendNodeId, mode }: CdpEvent<"Page.fileChooserOpened">,
    session: CdpSession,
    page: TabPage,
  ): Promise<void> {
    const place = page.frames.get(frameId);
    if (backendNodeId === undefined || !place) return;
    const { node } = await session.send("DOM.describeNode", { backendNodeId });
    // Each name stands before its value.
    const attribute = (name: string) => node.attributes?.find((_, at, all) => at % 2 === 1 && all[at - 1] === name);
    this.#askPerson(
      {
        kind: "files",
        multiple: mode === "selectMultiple",
        directory: attribute("webkitdirectory") !== undefined,
        accept: attribute("accept")?.slice(0, LONGEST_ACCEPT) ?? "",
      },
      place,
      async (answer) => {
        if (answer?.kind !== "files") return;
        const names = [answer.folder, ...answer.names];
        if (names.some((name) => name !== path.basename(name) || name === ".."))
          throw new Error("no name of an upload");
        const folder = path.join(this.#uploads, answer.folder);
        // The page may read them as long as it lives.
        page.target.session.onEnd(() => rmSync(folder, { recursive: true, force: true }));
        const files = answer.names.map((name) => path.join(folder, name));
        await session.send("DOM.setFileInputFiles", { backendNodeId, files });
      },
    );
  }

  #answer(request: number, answer: PickerAnswer | null): unknown {
    const question = this.#questions.get(request);
    this.#questions.delete(request);
    return question?.answer(answer);
  }

  /** Else its frame may show another site by now, whose fields can have the same numbers. */
  #isThere(place: PageFrame): boolean {
    return this.#page?.frames.get(place.id) === place;
  }

  #askPerson(question: Picker, place: PageFrame, answer: OpenQuestion["answer"]): void {
    if (!this.#isThere(place)) return;
    // A page asks for one thing at a time; whatever came before is forgotten.
    this.#withdraw(() => true);
    const request = ++this.#lastQuestion;
    this.#questions.set(request, { kind: question.kind, place, answer });
    this.#tell({ type: "ask", request, question });
  }

  #withdraw(isMeant: (question: OpenQuestion) => boolean): void {
    for (const [request, question] of this.#questions) {
      if (!isMeant(question)) continue;
      this.#questions.delete(request);
      this.#tell({ type: "withdraw", request });
    }
  }

  async #act(
    action: Extract<PickerAnswer, { kind: "menu" }>["action"],
    menu: PageMenu,
    place: PageFrame,
  ): Promise<void> {
    const page = this.#page;
    const input = this.#input;
    const tab = await page?.tab;
    if (!page || !tab) return;
    // The page itself opens them: else a server would take the request for the person's own.
    const open = (url: string) => page.frames.ask(place, `open(${JSON.stringify(url)}, "_blank", "noopener")`, true);
    if (action === "openLink") await open(menu.link);
    else if (action === "openPicture") await open(menu.picture);
    else if (action === "saveLink") await this.#run.offerDownload(menu.link, page, place);
    else if (action === "savePicture") await this.#run.offerDownload(menu.picture, page, place);
    else await input?.command(action);
  }

  async #readClipboard(): Promise<void> {
    const read = await this.#clipboard.content.read();
    const content = read ?? { text: "", html: "" };
    if (isDeepStrictEqual(content, this.#copied)) return;
    this.#copied = content;
    this.#isCopying = true;
    this.#tell({ type: "copied", content });
    if (!read) this.#tell({ type: "refused", refusal: "largeCopy" });
  }

  async #leave(backwards: boolean): Promise<void> {
    const top = this.#page?.frames.get(this.#page.target.id);
    if (top && (await this.#ask(top, "field", "isUnfocused"))) this.#tell({ type: "leave", backwards });
  }
}

function inTime(work: unknown): Promise<unknown> {
  return within(systemClock, LONGEST_ANSWER_MS, Promise.resolve(work), () => null);
}

function reportUnlessClosed(error: unknown): void {
  if (!(error instanceof CdpError && error.kind === "closed")) reportError(error, "page view");
}

function hasText(content: ClipboardContent | null): boolean {
  return content !== null && (content.text !== "" || content.html !== "");
}
