import type { UiContext } from "../../../toolkit/ui-context.ts";
import { followCopies, readForPage, writeClipboard } from "./app-clipboard.tsx";
import { leaveElement } from "./leave-element.tsx";
import { PageKeyboard } from "./page-keyboard.tsx";
import { pageTexts } from "./page-language.tsx";
import { askPerson } from "./pickers/ask-person.tsx";
import { showNotice } from "./pickers/notice.tsx";
import type { AskContext } from "./pickers/open-picker.tsx";
import type { Place } from "./pickers/picker-place.tsx";
import { PictureCanvas } from "./picture-canvas.tsx";
import { followPointers } from "./pointer-input.tsx";
import { type Cursor, connectedViewPlatform, ViewLink } from "./view-link.ts";
import type {
  EditCommand,
  FieldSuggestions,
  KeyInput,
  PageSelection,
  Picker,
  PickerAnswer,
  SelectInput,
  ViewRequest,
} from "./view-messages.ts";
import type { ViewTexts } from "./view-texts.ts";

/** A finger that has moved this far scrolls and doesn't tap. */
const TAP_SLOP = 10;

/** What the view consists of. */
export interface SurfaceElements {
  /** Takes all touches; the others lie in it. */
  readonly surface: HTMLElement;
  readonly canvas: HTMLCanvasElement;
  readonly lines: HTMLTextAreaElement;
  readonly secret: HTMLInputElement;
}

/** Hears what the view has to show besides the page's picture. */
export interface ShownOver {
  cursor(cursor: Cursor): void;
  selection(selection: PageSelection | null): void;
  suggestions(suggestions: FieldSuggestions | null): void;
  readonly dress: AskContext["dress"];
  current(isCurrent: boolean): void;
}

/** Joins the elements of the view with the engine. */
export class SurfaceController {
  readonly #surface: HTMLElement;
  readonly #platform = connectedViewPlatform();
  readonly #context: () => UiContext;
  readonly #link: ViewLink;
  readonly #keyboard: PageKeyboard;
  readonly #releases: (() => void)[];
  readonly #dress: AskContext["dress"];
  /** Where the mouse was pressed last; null after a finger. */
  #mouse: Place | null = null;
  /** Where a finger came down last. */
  #finger: Place = { x: 0, y: 0 };
  #usesKeys = false;
  /** What is open over the page sees each key first, and keeps those that are meant for it. */
  #wantsKey: (key: KeyInput) => boolean = () => false;
  readonly #takenKeys = new Set<string>();
  /** Whether the last copy was made here, as far as that can be told without looking at the clipboard. */
  #isCopiedHere = false;

  constructor(elements: SurfaceElements, context: () => UiContext, shown: ShownOver) {
    const { surface, canvas, lines, secret } = elements;
    this.#surface = surface;
    this.#context = context;
    const send = (request: ViewRequest) => this.#link.send(request);
    const leave = (backwards: boolean) => leaveElement(surface, backwards);
    const pictures = new PictureCanvas(canvas);
    const type = (request: ViewRequest) => {
      if (request.type === "key") {
        this.#usesKeys = true;
        if (this.#isTaken(request)) return;
      }
      send(request);
    };
    this.#dress = shown.dress;
    this.#keyboard = new PageKeyboard(lines, secret, { send: type, leave });
    this.#link = new ViewLink(this.#platform.frames, {
      showPicture: (picture) => void (picture ? pictures.show(picture) : pictures.clear()),
      followField: (field) => this.#keyboard.follow(field),
      followCaret: (line) => this.#keyboard.place(line),
      followCursor: shown.cursor,
      followSelection: shown.selection,
      followSuggestions: shown.suggestions,
      copy: (content) => {
        this.#isCopiedHere = true;
        void writeClipboard(content).finally(() => send({ type: "copyTaken" }));
      },
      refuse: (refusal) => this.#say(refusal),
      ask: (picker, withdrawn) => this.#ask(picker, withdrawn),
      leave,
      currentChanged: shown.current,
    });
    this.#releases = [
      () => this.#link.dispose(),
      () => this.#keyboard.dispose(),
      followPointers(surface, (request) => this.#point(request)),
      followCopies(surface, (content) => {
        this.#isCopiedHere = true;
        send({ type: "clipboard", content });
      }),
      () => removeEventListener("blur", lookAway),
    ];
    const lookAway = () => {
      this.#isCopiedHere = false;
    };
    addEventListener("blur", lookAway);
  }

  /** Tells the engine how large its pages are to be. */
  place(pixelRatio: number, isInSight: boolean): void {
    const { clientWidth: width, clientHeight: height } = this.#surface;
    const visible = isInSight && width > 0 && height > 0;
    this.#link.send({ type: "view", width, height, pixelRatio, visible });
  }

  select(input: SelectInput): void {
    this.#link.send(input);
  }

  /** Writes a suggestion into the page's field, or takes them all away. */
  suggest(value: string | null): void {
    this.#keyboard.endComposition();
    this.#link.send({ type: "suggestion", value });
  }

  /**
   * Lets something over the page see each key first; `wants` answers whether it keeps the key. Only one listens at a
   * time.
   */
  takeKeys(wants: (key: KeyInput) => boolean): () => void {
    this.#wantsKey = wants;
    return () => {
      if (this.#wantsKey === wants) this.#wantsKey = () => false;
    };
  }

  #isTaken(key: KeyInput): boolean {
    // The page hears nothing of such a key, its end included.
    if (key.phase === "up") return this.#takenKeys.delete(key.code);
    if (!this.#wantsKey(key)) return false;
    this.#takenKeys.add(key.code);
    return true;
  }

  async edit(command: EditCommand): Promise<void> {
    if (command === "paste" && !(await this.#sendClipboard())) return;
    this.#link.send({ type: "edit", command });
  }

  dispose(): void {
    this.place(1, false);
    for (const release of this.#releases.splice(0).reverse()) release();
  }

  /** Whether it may take the person to another field, or another place in the same one. */
  #movesCaret(request: ViewRequest): boolean {
    if (request.type === "mouse") return request.phase === "down";
    if (request.type !== "touch") return request.type === "hold";
    if (request.phase !== "start" && request.phase !== "end") return false;
    const { x, y } = request.points[0]!;
    if (request.phase === "start") this.#finger = { x, y };
    return request.phase === "end" && Math.hypot(x - this.#finger.x, y - this.#finger.y) < TAP_SLOP;
  }

  #point(request: ViewRequest): void {
    // Else what is being composed would go on, and be written once more, where the person is then.
    if (this.#movesCaret(request)) this.#keyboard.endComposition();
    this.#link.send(request);
    if ("phase" in request && request.phase !== "move") this.#usesKeys = false;
    if (request.type === "mouse" && request.phase === "down") {
      const { left, top } = this.#surface.getBoundingClientRect();
      this.#mouse = { x: left + request.x, y: top + request.y };
      this.#keyboard.touched(request.x, request.y);
    } else if (request.type === "touch" && request.phase === "end") {
      const { x, y } = request.points[0]!;
      this.#mouse = null;
      this.#keyboard.touched(x, y);
    }
  }

  async #ask(picker: Picker, withdrawn: AbortSignal): Promise<PickerAnswer | null> {
    const answer = await askPerson(this.#askContext, picker, withdrawn);
    const isPaste = answer?.kind === "menu" && answer.action === "paste";
    return isPaste && !(await this.#sendClipboard()) ? null : answer;
  }

  get #askContext(): AskContext {
    const below = innerHeight - this.#surface.getBoundingClientRect().bottom;
    const place = { near: this.#mouse, usesKeys: this.#usesKeys, dress: this.#dress, below };
    return { ui: this.#context(), platform: this.#platform, ...place };
  }

  #say(text: keyof ViewTexts): void {
    void showNotice(this.#askContext, pageTexts()[text]);
  }

  /**
   * Sends the engine what is in the device's clipboard, since another program may have copied something. False when the
   * clipboard can't be read, and the engine's text may be old.
   */
  async #sendClipboard(): Promise<boolean> {
    const isCopiedHere = this.#isCopiedHere;
    const request = await readForPage();
    if (request) this.#link.send(request);
    else if (!isCopiedHere) this.#say("clipboardClosed");
    return request !== null || isCopiedHere;
  }
}
