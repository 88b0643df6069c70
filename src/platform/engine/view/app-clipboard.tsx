import { reportError } from "../../../toolkit/error-reporter.ts";
import type { ClipboardContent } from "./view-messages.ts";

/** What a page, or the menu over it, has copied can be pasted everywhere. */
export async function writeClipboard({ text, html }: ClipboardContent): Promise<void> {
  try {
    const parts: Record<string, Blob> = { "text/plain": new Blob([text], { type: "text/plain" }) };
    if (html) parts["text/html"] = new Blob([html], { type: "text/html" });
    await navigator.clipboard.write([new ClipboardItem(parts)]);
  } catch (error) {
    reportError(error, "the clipboard can't be written");
  }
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
