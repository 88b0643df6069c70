import { StandardCodec } from "../../standard-codec.ts";

/**
 * What the page view and the engine tell each other over the `FrameSocket`.
 *
 * Places are in CSS pixels from the view's upper left corner. Whatever a web page has a say in (texts, addresses,
 * names) arrives as plain text and is never more than that.
 */
export type ViewRequest =
  /** The app has begun, on a screen like this one. */
  | { type: "screen"; width: number; height: number; pixelRatio: number }
  /** Where and how the view shows pages; nothing is drawn while it can't be seen. */
  | { type: "view"; width: number; height: number; pixelRatio: number; visible: boolean }
  /** This picture has arrived: another one may come. */
  | { type: "taken"; picture: number }
  | TouchInput
  /** A finger rests on the page. */
  | { type: "hold"; x: number; y: number }
  | SelectInput
  | { type: "edit"; command: EditCommand }
  | MouseInput
  | WheelInput
  | KeyInput
  | TextInput
  /** One of the field's suggestions was chosen; null when the person wants none. */
  | { type: "suggestion"; value: string | null }
  /** A picker or a menu was closed, with a choice or without one. */
  | { type: "answer"; request: number; answer: PickerAnswer | null }
  /** What the app or another program has copied; without anything in it when the device's clipboard is empty. */
  | { type: "clipboard"; content: ClipboardContent }
  /** The device's clipboard has what was copied in the page, as far as it takes that. */
  | { type: "copyTaken" };

export type ViewNews =
  /** There is no page to show. */
  | { type: "blank" }
  | { type: "cursor"; cursor: string; title: string }
  | { type: "selection"; selection: PageSelection | null }
  | { type: "field"; field: PageField | null; edits: number }
  /** The line in which the person writes; null when it isn't in sight. */
  | { type: "caret"; line: ViewBox | null }
  /** Null when there are none any more, or the page moves. */
  | { type: "suggestions"; suggestions: FieldSuggestions | null }
  | { type: "ask"; request: number; question: Picker }
  /** The page doesn't wait for this answer any more. */
  | { type: "withdraw"; request: number }
  | { type: "copied"; content: ClipboardContent }
  /** After a press: this can't be had here. */
  | { type: "refused"; refusal: Refusal }
  /** The Tab key has left the page at its end, or at its beginning. */
  | { type: "leave"; backwards: boolean };

export interface TouchInput {
  readonly type: "touch";
  readonly phase: "start" | "move" | "end" | "cancel";
  /** All fingers that are on the page; at the end only those that were lifted. */
  readonly points: readonly TouchPoint[];
  readonly modifiers: number;
  /** Milliseconds since 1970, with fractions: the speed of a scroll is measured by it. */
  readonly time: number;
}

export interface TouchPoint {
  readonly id: number;
  readonly x: number;
  readonly y: number;
  readonly radiusX: number;
  readonly radiusY: number;
  readonly force: number;
}

/** One end of the selection is moved. */
export interface SelectInput {
  readonly type: "select";
  readonly edge: "start" | "end";
  /** Whether a new movement begins: the other end then stays where it is. */
  readonly begins: boolean;
  readonly x: number;
  readonly y: number;
}

export type EditCommand = "cut" | "copy" | "paste" | "selectAll";

export interface MouseInput {
  readonly type: "mouse";
  readonly phase: "move" | "down" | "up";
  readonly x: number;
  readonly y: number;
  readonly button: "none" | "left" | "middle" | "right" | "back" | "forward";
  /** The buttons that are held, as the DOM counts them. */
  readonly buttons: number;
  readonly clickCount: number;
  readonly modifiers: number;
}

export interface WheelInput {
  readonly type: "wheel";
  readonly x: number;
  readonly y: number;
  readonly deltaX: number;
  readonly deltaY: number;
  readonly modifiers: number;
}

export interface KeyInput {
  readonly type: "key";
  readonly phase: "down" | "up";
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  readonly location: number;
  readonly repeat: boolean;
  readonly modifiers: number;
  /** What the key types; "" for none. */
  readonly text: string;
}

/** Text that comes from an input method, not from a key. */
export interface TextInput {
  readonly type: "text";
  /**
   * How many characters before and after the selection are replaced as well; negative when the change lies elsewhere.
   */
  readonly before: number;
  readonly after: number;
  readonly text: string;
  /** Where in `text` the caret stands while it is still being composed; null when it is final. */
  readonly composing: number | null;
}

/** The modifier keys as Chromium counts them. */
export const modifierKeys = { alt: 1, control: 2, meta: 4, shift: 8 } as const;

/** The field of a page that has the focus, for the keyboard of a phone and for input methods. */
export interface PageField {
  readonly kind: "line" | "lines" | "password";
  readonly inputMode: string;
  readonly enterKeyHint: string;
  readonly autocapitalize: string;
  readonly autocorrect: boolean;
  readonly label: string;
  /** The text around the caret, and what is selected in it. */
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

export interface ViewBox {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** What a page suggests for the field that has the focus, and where that lies. */
export interface FieldSuggestions {
  readonly field: ViewBox;
  readonly options: readonly Suggestion[];
}

export interface Suggestion {
  readonly value: string;
  /** What the page says of it; "" for nothing more. */
  readonly label: string;
}

export type Picker =
  | { readonly kind: "options"; readonly label: string; readonly multiple: boolean; readonly options: PickerOption[] }
  | DatePicker
  | { readonly kind: "color"; readonly label: string; readonly value: string; readonly suggestions: string[] }
  | { readonly kind: "files"; readonly multiple: boolean; readonly directory: boolean; readonly accept: string }
  | PageMenu;

export interface PickerOption {
  readonly text: string;
  /** The headline of a group can't be chosen. */
  readonly isGroup: boolean;
  readonly inGroup: boolean;
  readonly disabled: boolean;
  readonly selected: boolean;
}

export interface DatePicker {
  readonly kind: "date" | "datetime-local" | "month" | "week" | "time";
  readonly label: string;
  /** As in the HTML standard; "" for none. So are the limits. */
  readonly value: string;
  readonly min: string;
  readonly max: string;
  /** The value that the page came with: without a `min`, steps are counted from it. */
  readonly initial: string;
  /** In the unit of the kind (days, months, weeks, seconds); 0 for any. */
  readonly step: number;
  readonly required: boolean;
}

/** What a long press or a right click has found. */
export interface PageMenu {
  readonly kind: "menu";
  readonly link: string;
  readonly linkText: string;
  readonly picture: string;
  readonly selection: string;
  readonly editable: boolean;
}

/** Text that was selected with a finger. */
export interface PageSelection {
  /** The lower ends of its first and last line; null inside a field, where they can't be seen. */
  readonly start: SelectionEdge | null;
  readonly end: SelectionEdge | null;
  /** The commands for the selection open above this place. */
  readonly place: { readonly x: number; readonly y: number };
  readonly hasText: boolean;
  readonly editable: boolean;
}

export interface SelectionEdge {
  readonly x: number;
  readonly y: number;
  /** The height of the line. */
  readonly height: number;
}

export type PageMenuAction =
  "openLink" | "openPicture" | "savePicture" | "saveLink" | "cut" | "copy" | "paste" | "selectAll";

export type PickerAnswer =
  | { readonly kind: "options"; readonly chosen: readonly number[] }
  /** For dates and colours: in the form of the HTML standard, "" to empty the field. */
  | { readonly kind: "value"; readonly value: string }
  /** The folder among the uploads that holds the chosen files, and their names. */
  | { readonly kind: "files"; readonly folder: string; readonly names: readonly string[] }
  | { readonly kind: "menu"; readonly action: PageMenuAction };

/**
 * What can't be had here: a link that opens another app, as for phone calls and mails, a print of the page, or a copy too
 * large for the device's clipboard.
 */
export type Refusal = "otherApp" | "printing" | "largeCopy";

export interface ClipboardContent {
  readonly text: string;
  /** "" when there is only text. */
  readonly html: string;
  /** A PNG file. Never beside a text, as programs that copy one may add a picture of it. */
  readonly picture?: Uint8Array<ArrayBuffer>;
}

/** A picture of the page. */
export interface PagePicture {
  readonly number: number;
  /** The size that it has in the view. */
  readonly width: number;
  readonly height: number;
  readonly format: "jpeg" | "png" | "webp";
  readonly bytes: Uint8Array<ArrayBuffer>;
}

const codec = new StandardCodec({ maps: "objects" });

export function encodeViewMessage(message: ViewRequest | ViewNews): Uint8Array {
  return codec.encode(message)!;
}

export function decodeViewMessage<T extends ViewRequest | ViewNews>(bytes: Uint8Array): T {
  return codec.decode(bytes) as T;
}

/** The first byte of a picture; no other message begins with it. */
const PICTURE = 0xff;
const formats = ["jpeg", "png", "webp"] as const;

/** What stands before a picture's bytes: the mark, the format, two spare bytes, the number and the size. */
export const PICTURE_HEAD = 16;

/** Writes the head into the first bytes of `message`; the picture's own bytes follow it. */
export function writePictureHead(message: Uint8Array, picture: Omit<PagePicture, "bytes">): void {
  const view = new DataView(message.buffer, message.byteOffset, PICTURE_HEAD);
  view.setUint8(0, PICTURE);
  view.setUint8(1, formats.indexOf(picture.format));
  view.setUint32(4, picture.number, true);
  view.setFloat32(8, picture.width, true);
  view.setFloat32(12, picture.height, true);
}

/** Null when the message is no picture. */
export function readPicture(message: Uint8Array): PagePicture | null {
  if (message[0] !== PICTURE) return null;
  const view = new DataView(message.buffer, message.byteOffset, PICTURE_HEAD);
  return {
    format: formats[view.getUint8(1)] ?? "jpeg",
    number: view.getUint32(4, true),
    width: view.getFloat32(8, true),
    height: view.getFloat32(12, true),
    bytes: message.subarray(PICTURE_HEAD) as Uint8Array<ArrayBuffer>,
  };
}
