import type {
  DatePicker,
  FieldSuggestions,
  PageField,
  PageMenu,
  PageSelection,
  PickerOption,
  ViewBox,
} from "../../../src/platform/engine/view/view-messages.ts";

/**
 * What the agents in a page's documents tell. A `ViewBox` is counted in the document's own pixels, from the corner of what
 * is seen of it.
 */
export type AgentNews =
  /** A document has begun. */
  | { type: "begin" }
  /** This document now has the person's finger or mouse. */
  | { type: "touched" }
  | { type: "field"; field: PageField | null }
  /** The line of the field with the focus in which the caret is. */
  | { type: "caret"; line: ViewBox }
  /** The person has written something into a field of this document. */
  | { type: "written" }
  | { type: "suggestions"; suggestions: FieldSuggestions | null }
  /** `native` tells that Chromium has opened a picker of its own, which nobody sees. */
  | { type: "options"; native: boolean; label: string; multiple: boolean; options: PickerOption[] }
  | { type: "date"; native: boolean; picker: DatePicker }
  | { type: "color"; native: boolean; label: string; value: string; suggestions: string[] }
  /** The field whose picker was asked for has closed it, or is gone. */
  | { type: "closed" }
  | { type: "menu"; menu: PageMenu }
  /** What a finger has selected; null when there is nothing to show. */
  | { type: "selection"; selection: PageSelection | null }
  | { type: "cursor"; cursor: string; title: string }
  /** A film plays, of a size to be watched. */
  | { type: "film" }
  /** The clipboard has other contents. */
  | { type: "copied" }
  | { type: "leave"; backwards: boolean };

/** Stands for an example that may also be null. */
class OrNull {
  readonly example: object;

  constructor(example: object) {
    this.example = example;
  }
}

const box = { x: 0, y: 0, width: 0, height: 0 };
const edge = new OrNull({ x: 0, y: 0, height: 0 });

/** An example of each kind of news: `like` takes from a stranger's value what has the example's shape. */
const shapes: Record<AgentNews["type"], object> = {
  begin: {},
  touched: {},
  field: {
    field: new OrNull({
      kind: "",
      inputMode: "",
      enterKeyHint: "",
      autocapitalize: "",
      autocorrect: false,
      label: "",
      text: "",
      start: 0,
      end: 0,
    }),
  },
  caret: { line: box },
  written: {},
  suggestions: {
    suggestions: new OrNull({ field: box, options: [{ value: "", label: "" }] }),
  },
  options: {
    native: false,
    label: "",
    multiple: false,
    options: [{ text: "", isGroup: false, inGroup: false, disabled: false, selected: false }],
  },
  date: {
    native: false,
    picker: { kind: "", label: "", value: "", min: "", max: "", initial: "", step: 0, required: false },
  },
  color: { native: false, label: "", value: "", suggestions: [""] },
  closed: {},
  menu: { menu: { kind: "", link: "", linkText: "", picture: "", selection: "", editable: false } },
  selection: {
    selection: new OrNull({ start: edge, end: edge, place: { x: 0, y: 0 }, hasText: false, editable: false }),
  },
  cursor: { cursor: "", title: "" },
  film: {},
  copied: {},
  leave: { backwards: false },
};

/**
 * Reads what came from a page's process. Web pages can't write such messages, but one that has taken over its process
 * can, so everything is checked; null for anything that no agent tells.
 */
export function readAgentNews(text: string): AgentNews | null {
  try {
    const news = JSON.parse(text) as AgentNews;
    if (!Object.hasOwn(shapes, news.type)) return null;
    return { type: news.type, ...(like(shapes[news.type], news) as object) } as AgentNews;
  } catch {
    return null;
  }
}

function like(example: unknown, value: unknown): unknown {
  if (example instanceof OrNull) return value === null ? null : like(example.example, value);
  if (Array.isArray(example)) return (value as unknown[]).map((item) => like(example[0], item));
  if (typeof example === "object" && example !== null) {
    const record = value as Record<string, unknown>;
    return Object.fromEntries(Object.entries(example).map(([key, part]) => [key, like(part, record[key])]));
  }
  if (typeof value !== typeof example) throw new TypeError("unexpected value");
  return value;
}
