import { pastedForPage } from "./app-clipboard.tsx";
import { modifiersOf } from "./pointer-input.tsx";
import { TextMirror } from "./text-mirror.ts";
import type { KeyInput, PageField, ViewBox, ViewRequest } from "./view-messages.ts";

type Field = HTMLTextAreaElement | HTMLInputElement;

/** Where the keyboard's input goes. */
export interface KeyboardWay {
  send(request: ViewRequest): void;
  /** The person leaves the page for what comes after it in the app, or before it. */
  leave(backwards: boolean): void;
}

/** How long after a touch the keyboard may open for a field that has got the focus. */
const TOUCH_COUNTS_MS = 1500;
/** This key leaves the page even if the page keeps the Tab key for itself, as in other browsers. */
const WAY_OUT = "F6";
/** The key code of this letter, wherever the keyboard has it. */
const V = 86;
/** The height of the hidden field, and about that of a line, in pixels. */
const LINE = 20;
/** The key code of whatever an input method has taken for itself. */
const TAKEN = 229;

/**
 * Holds the app's focus for the page: keys go straight to it, and what input methods write comes by way of a
 * hidden field that has the same text as the page's own.
 *
 * Without a field in the page it asks for no keyboard, so a phone's keyboard opens and closes with the page's focus.
 */
export class PageKeyboard {
  readonly #lines: HTMLTextAreaElement;
  readonly #secret: HTMLInputElement;
  readonly #way: KeyboardWay;
  readonly #mirror = new TextMirror();
  readonly #end = new AbortController();
  readonly #held = new Map<string, KeyInput>();
  #field: PageField | null = null;
  #touchedAt = Number.NEGATIVE_INFINITY;
  #touchedPlace = { x: 0, y: 0 };
  #line: ViewBox | null = null;
  /** The key that pastes waits for what is pasted. */
  #pasteKey: KeyInput | null = null;
  /** Runs while a picture is read that is being pasted: whatever follows it waits. */
  #turn: Promise<void> | null = null;

  /** `lines` and `secret` lie in the view unseen; the second one takes passwords, which keyboards don't learn. */
  constructor(lines: HTMLTextAreaElement, secret: HTMLInputElement, way: KeyboardWay) {
    this.#lines = lines;
    this.#secret = secret;
    this.#way = way;
    for (const element of [lines, secret]) this.#listen(element);
  }

  dispose(): void {
    this.#end.abort();
  }

  /** A finger or the mouse was on the page at this place: keys are meant for it from now on. */
  touched(x: number, y: number): void {
    this.#touchedAt = performance.now();
    this.#touchedPlace = { x, y };
    this.place(this.#line);
    if (!this.#hasFocus) this.#target.focus({ preventScroll: true });
  }

  /** Ends what an input method is composing: the text stays, and reaches the page before anything that comes now. */
  endComposition(): void {
    if (!this.#mirror.isComposing) return;
    const target = this.#target;
    target.blur();
    target.focus({ preventScroll: true });
  }

  /** Takes over the page's focused field and its text; null when no field has the focus. */
  follow(field: PageField | null): void {
    const before = this.#field;
    this.#field = field;
    if (!this.#mirror.isComposing || !field) this.#fill(field);
    const isMeant = this.#hasFocus || performance.now() - this.#touchedAt < TOUCH_COUNTS_MS;
    const isOther = before?.kind !== field?.kind || before?.inputMode !== field?.inputMode;
    if (!isMeant || (!isOther && this.#hasFocus)) return;
    // Phones look at the kind of keyboard only when a field gets the focus.
    if (this.#hasFocus) (document.activeElement as Field).blur();
    this.#target.focus({ preventScroll: true });
  }

  /**
   * Input methods show their suggestions below the hidden field, so that it lies at the end of this line: where the person
   * was, if the line is a whole element whose caret nobody knows, or isn't in sight.
   */
  place(line: ViewBox | null): void {
    this.#line = line;
    const { x, y } = this.#touchedPlace;
    const { x: left, y: top, width, height } = line ?? { x, y, width: 0, height: LINE };
    const bottom = Math.min(Math.max(y + LINE, top + LINE), top + height);
    for (const { style } of [this.#lines, this.#secret]) {
      // Beyond the view's edge it would move the page's picture.
      style.left = `clamp(0px, ${Math.min(Math.max(x, left), left + width)}px, 100% - 1px)`;
      style.top = `clamp(0px, ${bottom - LINE}px, 100% - ${LINE}px)`;
    }
  }

  get #target(): Field {
    return this.#field?.kind === "password" ? this.#secret : this.#lines;
  }

  get #hasFocus(): boolean {
    return document.activeElement === this.#lines || document.activeElement === this.#secret;
  }

  #fill(field: PageField | null): void {
    const { text, start, end } = this.#mirror.follow(field);
    const target = this.#target;
    // A password goes with its field.
    if (target !== this.#secret) this.#secret.value = "";
    target.inputMode = field?.inputMode ?? "none";
    target.enterKeyHint = field?.enterKeyHint ?? "";
    target.autocapitalize = field?.autocapitalize ?? "";
    target.spellcheck = field?.autocorrect ?? false;
    target.setAttribute("autocorrect", field?.autocorrect ? "on" : "off");
    // Sets only what differs, since each change confuses some keyboards.
    if (target.value !== text) target.value = text;
    if (target.selectionStart !== start || target.selectionEnd !== end) target.setSelectionRange(start, end);
  }

  #listen(element: Field): void {
    const options = { signal: this.#end.signal };
    element.addEventListener("keydown", (event) => this.#keyDown(event as KeyboardEvent), options);
    element.addEventListener("keyup", (event) => this.#keyUp(event as KeyboardEvent), options);
    element.addEventListener("beforeinput", (event) => this.#beforeInput(event as InputEvent), options);
    element.addEventListener("input", (event) => this.#input(event as InputEvent, element), options);
    element.addEventListener("compositionend", (event) => this.#compositionEnd(event as CompositionEvent), options);
    element.addEventListener("paste", (event) => this.#paste(event as ClipboardEvent), options);
    element.addEventListener("blur", () => this.#releaseKeys(), options);
  }

  #send(request: ViewRequest | Promise<ViewRequest>): void {
    if (!this.#turn && !(request instanceof Promise)) {
      this.#way.send(request);
      return;
    }
    const turn = Promise.all([request, this.#turn]).then(([ready]) => {
      this.#way.send(ready);
      if (this.#turn === turn) this.#turn = null;
    });
    this.#turn = turn;
  }

  #keyDown(event: KeyboardEvent): void {
    if (event.key === WAY_OUT) {
      event.preventDefault();
      this.#way.leave(event.shiftKey);
      return;
    }
    // Programs that type for the person press keys without a name: only the hidden field hears what those write.
    if (event.keyCode === 0 && event.code === "") return;
    const key = keyOf(event, "down");
    const isPaste = event.keyCode === V ? event.ctrlKey || event.metaKey : event.key === "Insert" && event.shiftKey;
    this.#held.set(event.code, key);
    if (isPaste && !event.altKey) {
      this.#pasteKey = key;
      return;
    }
    this.#send(key);
    // Dead keys and input methods go on in the hidden field.
    if (event.isComposing || event.keyCode === TAKEN || event.key === "Dead") return;
    event.preventDefault();
  }

  #keyUp(event: KeyboardEvent): void {
    // A key that went down elsewhere is none of the page's business.
    if (!this.#held.delete(event.code)) return;
    this.#send(keyOf(event, "up"));
  }

  /** Lets go of all held keys: the person has left the page, and will release them elsewhere. */
  #releaseKeys(): void {
    for (const key of this.#held.values()) this.#send({ ...key, phase: "up", text: "" });
    this.#held.clear();
  }

  #press(key: string, keyCode: number, text = ""): void {
    const event = { type: "key", key, code: key, keyCode, location: 0, repeat: false, modifiers: 0 } as const;
    this.#send({ ...event, phase: "down", text });
    this.#send({ ...event, phase: "up", text: "" });
  }

  #beforeInput(event: InputEvent): void {
    if (event.inputType !== "insertLineBreak" && event.inputType !== "insertParagraph") return;
    // A phone's keyboard writes the new line itself; in the page it may send a form.
    event.preventDefault();
    this.#press("Enter", 13, "\r");
  }

  #input(event: InputEvent, element: Field): void {
    const caret = element.selectionEnd ?? element.value.length;
    if (event.isComposing) {
      this.#send(this.#mirror.composing(element.value, caret, event.data ?? ""));
      return;
    }
    // The end of a composition is told by its own event.
    if (this.#mirror.isComposing) return;
    const change = this.#mirror.changed(element.value, caret);
    if (!change) return;
    const isOneStepBack =
      event.inputType === "deleteContentBackward" && change.text === "" && change.after === 0 && change.before > 0;
    // Pages know this key and may do more than delete.
    if (isOneStepBack && change.before <= 2) this.#press("Backspace", 8);
    else this.#send(change);
  }

  #compositionEnd(event: CompositionEvent): void {
    if (this.#mirror.isComposing) this.#send(this.#mirror.composed(event.data));
  }

  #paste(event: ClipboardEvent): void {
    event.preventDefault();
    const key =
      this.#pasteKey ??
      keyOf(new KeyboardEvent("keydown", { key: "v", code: "KeyV", keyCode: V, ctrlKey: true }), "down");
    this.#pasteKey = null;
    this.#send(pastedForPage(event));
    this.#send(key);
  }
}

function keyOf(event: KeyboardEvent, phase: KeyInput["phase"]): KeyInput {
  const { key, code, keyCode, location, repeat } = event;
  const text = phase === "down" ? textOf(event) : "";
  return { type: "key", phase, key, code, keyCode, location, repeat, modifiers: modifiersOf(event), text };
}

/** What a key types by itself; "" when it types nothing, or an input method writes instead. */
function textOf(event: KeyboardEvent): string {
  if (event.isComposing) return "";
  if (event.key === "Enter") return "\r";
  const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState("AltGraph");
  return [...event.key].length === 1 && event.keyCode !== TAKEN && !isCommand ? event.key : "";
}
