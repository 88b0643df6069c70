import { reportError } from "../../../toolkit/error-reporter.ts";
import type { ClipboardContent, ViewRequest } from "./view-messages.ts";

/** Browsers hand over all pictures that were copied in this form. */
const PICTURE = "image/png";

/** Puts what a page, or the menu over it, has copied into the device's clipboard. */
export async function writeClipboard({ text, html, picture }: ClipboardContent): Promise<void> {
  if (picture) {
    try {
      await navigator.clipboard.write([new ClipboardItem({ [PICTURE]: new Blob([picture], { type: PICTURE }) })]);
      return;
    } catch (error) {
      // What was copied before it must not be pasted in its place, so that the clipboard is emptied.
      reportError(error, "copying a picture");
    }
  }
  let isWritten = false;
  const fill = (event: ClipboardEvent) => {
    event.stopImmediatePropagation();
    event.preventDefault();
    event.clipboardData!.setData("text/plain", text);
    if (html) event.clipboardData!.setData("text/html", html);
    isWritten = true;
  };
  // `navigator.clipboard` would take the styles out of the HTML. This older way works only shortly after a press.
  addEventListener("copy", fill, { capture: true });
  document.execCommand("copy");
  removeEventListener("copy", fill, { capture: true });
  if (isWritten) return;
  const copied = html
    ? navigator.clipboard.write([new ClipboardItem({ "text/plain": text, "text/html": html })])
    : navigator.clipboard.writeText(text);
  await copied.catch((error: unknown) => reportError(error, "copying"));
}

/** Null when the person doesn't let the app look, or there is no text. */
export async function readClipboard(): Promise<ClipboardContent | null> {
  try {
    const text = await navigator.clipboard.readText();
    return text ? { text, html: "" } : null;
  } catch {
    return null;
  }
}

/** Reads the device's clipboard for a page that pastes. Null when the person doesn't let the app look. */
export async function readForPage(): Promise<ViewRequest | null> {
  try {
    const items = await navigator.clipboard.read();
    const get = async (type: string) => items.find(({ types }) => types.includes(type))?.getType(type);
    const [text, html, picture] = await Promise.all(["text/plain", "text/html", PICTURE].map(get));
    return clipboardRequest((await text?.text()) ?? "", (await html?.text()) ?? "", picture);
  } catch (error) {
    if (error instanceof DOMException && error.name === "DataError") return clipboardRequest("", "", undefined);
    return null;
  }
}

/** The same for what is being pasted just now. */
export function pastedForPage({ clipboardData }: ClipboardEvent): ViewRequest | Promise<ViewRequest> {
  const get = (type: string) => clipboardData?.getData(type) ?? "";
  const picture = [...(clipboardData?.files ?? [])].find(({ type }) => type === PICTURE);
  return clipboardRequest(get("text/plain"), get("text/html"), picture);
}

function clipboardRequest(text: string, html: string, picture: Blob | undefined): ViewRequest | Promise<ViewRequest> {
  const texts = { type: "clipboard", content: { text, html } } as const;
  if (text || !picture) return texts;
  return picture.arrayBuffer().then(
    (bytes) => ({ type: "clipboard", content: { text: "", html: "", picture: new Uint8Array(bytes) } }),
    (error: unknown) => {
      reportError(error, "pasting a picture");
      return texts;
    },
  );
}

/** Hears what is copied in the app itself, so that pages can paste it. */
export function followCopies(surface: HTMLElement, copied: (content: ClipboardContent) => void): () => void {
  const end = new AbortController();
  const follow = (event: ClipboardEvent) => {
    if (surface.contains(event.target as Node)) return;
    const field = event.target;
    const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
    const selected = isField
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : (getSelection()?.toString() ?? "");
    const text = event.defaultPrevented ? (event.clipboardData?.getData("text/plain") ?? "") : selected;
    if (text) copied({ text, html: "" });
  };
  for (const type of ["copy", "cut"] as const) addEventListener(type, follow, { signal: end.signal });
  // Buttons copy without an event: what they copied can be read only if the person has allowed it.
  const look = async () => {
    const permission = await navigator.permissions.query({ name: "clipboard-read" as PermissionName });
    const content = permission.state === "granted" ? await readClipboard() : null;
    if (content && !end.signal.aborted) copied(content);
  };
  navigator.clipboard?.addEventListener("clipboardchange", () => void look().catch(() => {}), { signal: end.signal });
  return () => end.abort();
}
