import { deviceFacts } from "../../../toolkit/device-facts.ts";
import { reportError } from "../../../toolkit/error-reporter.ts";
import type { Files } from "../../files.ts";
import type { FrameSocket } from "../../frame-socket.ts";
import type { AppDirectories } from "../../platform.ts";
import { publishPageViewSize } from "./page-view-size.ts";
import {
  type ClipboardContent,
  decodeViewMessage,
  encodeViewMessage,
  type FieldSuggestions,
  type PageField,
  type PagePicture,
  type PageSelection,
  type Picker,
  type PickerAnswer,
  type Refusal,
  readPicture,
  type ViewBox,
  type ViewNews,
  type ViewRequest,
} from "./view-messages.ts";

/** What the view needs of the machine. */
export interface ViewPlatform {
  readonly frames: FrameSocket;
  readonly files: Files;
  readonly directories: AppDirectories;
}

let platform: ViewPlatform | null = null;

/** Names the connection to the engine: once at the start of the app, before a view is drawn. */
export function connectPageView(connected: ViewPlatform): void {
  platform = connected;
  const { width, height, pixelRatio } = deviceFacts.value;
  connected.frames.send(encodeViewMessage({ type: "screen", width, height, pixelRatio }));
}

export function connectedViewPlatform(): ViewPlatform {
  if (!platform) throw new Error("the page view isn't connected");
  return platform;
}

export interface Cursor {
  /** The name of a shape, never an address. */
  readonly cursor: string;
  readonly title: string;
}

/** What the engine tells of the shown page. */
export interface ViewListener {
  /** Null when there is no page to show. */
  showPicture(picture: PagePicture | null): void;
  followField(field: PageField | null): void;
  /** Null when the line in which the person writes isn't in sight. */
  followCaret(line: ViewBox | null): void;
  followCursor(cursor: Cursor): void;
  /** Null when nothing is selected any more, or the page moves. */
  followSelection(selection: PageSelection | null): void;
  /** Null when there are none any more, or the page moves. */
  followSuggestions(suggestions: FieldSuggestions | null): void;
  /** Null when the person has chosen nothing. The page may withdraw its question. */
  ask(picker: Picker, withdrawn: AbortSignal): Promise<PickerAnswer | null>;
  copy(content: ClipboardContent): void;
  refuse(refusal: Refusal): void;
  leave(backwards: boolean): void;
  /** See `NativePageViewProps`. */
  currentChanged(isCurrent: boolean): void;
}

/** How many texts for fields the app's page has sent, from whichever view. The engine counts them, too. */
let textsSent = 0;

/** The links of all views, the newest last. Only that one hears from the engine and speaks to it. */
const links: ViewLink[] = [];

/** The app's end of the view. */
export class ViewLink {
  readonly #frames: FrameSocket;
  /** Where and how the view shows pages, for when it becomes the current one again. */
  #view: ViewRequest | null = null;
  readonly #listener: ViewListener;
  readonly #questions = new Map<number, AbortController>();
  readonly #endListening: () => void;

  constructor(frames: FrameSocket, listener: ViewListener) {
    this.#frames = frames;
    this.#listener = listener;
    this.#endListening = frames.listen((message) => this.#isCurrent && this.#receive(message));
    const before = links.at(-1);
    if (before) before.#stepBack();
    links.push(this);
    listener.currentChanged(true);
  }

  get #isCurrent(): boolean {
    return links.at(-1) === this;
  }

  send(request: ViewRequest): void {
    if (request.type === "view") this.#view = request;
    if (!this.#isCurrent) return;
    if (request.type === "text") textsSent++;
    if (request.type === "view") publishPageViewSize(request.width, request.height);
    this.#frames.send(encodeViewMessage(request));
  }

  dispose(): void {
    this.#endListening();
    const wasCurrent = this.#isCurrent;
    links.splice(links.indexOf(this), 1);
    for (const question of this.#questions.values()) question.abort();
    const next = links.at(-1);
    if (wasCurrent && next) next.#comeBack();
  }

  #stepBack(): void {
    for (const question of this.#questions.values()) question.abort();
    this.#listener.currentChanged(false);
  }

  #comeBack(): void {
    if (this.#view) this.send(this.#view);
    this.#listener.currentChanged(true);
  }

  #receive(message: Uint8Array): void {
    const picture = readPicture(message);
    if (picture) {
      this.send({ type: "taken", picture: picture.number });
      this.#listener.showPicture(picture);
    } else this.#hear(decodeViewMessage<ViewNews>(message));
  }

  #hear(news: ViewNews): void {
    switch (news.type) {
      case "blank":
        this.#listener.showPicture(null);
        break;
      case "field":
        // Until all edits have reached the page, the field's text is out of date.
        if (news.edits >= textsSent) this.#listener.followField(news.field);
        break;
      case "caret":
        this.#listener.followCaret(news.line);
        break;
      case "cursor":
        this.#listener.followCursor({
          cursor: /^[a-z-]+$/.test(news.cursor) ? news.cursor : "default",
          title: news.title,
        });
        break;
      case "selection":
        this.#listener.followSelection(news.selection);
        break;
      case "suggestions":
        this.#listener.followSuggestions(news.suggestions);
        break;
      case "ask":
        void this.#ask(news.request, news.question);
        break;
      case "withdraw":
        this.#questions.get(news.request)?.abort();
        break;
      case "copied":
        this.#listener.copy(news.content);
        break;
      case "refused":
        this.#listener.refuse(news.refusal);
        break;
      case "leave":
        this.#listener.leave(news.backwards);
    }
  }

  async #ask(request: number, picker: Picker): Promise<void> {
    const question = new AbortController();
    this.#questions.set(request, question);
    const answer = await this.#listener.ask(picker, question.signal).catch((error: unknown) => {
      // Without an answer the page's field would wait for ever.
      reportError(error, "page picker");
      return null;
    });
    this.#questions.delete(request);
    if (!question.signal.aborted) this.send({ type: "answer", request, answer });
  }
}
