import { toastPresenterOf } from "../kit/overlays/toasts.tsx";
import { readClipboard, writeClipboard } from "../platform/engine/view/app-clipboard.tsx";
import { setImmersive } from "../toolkit/full-screen.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserScreen } from "./browser-page-state.ts";

/** The browser page's way to the screen and to the browser that it runs in. */
export class PageScreen implements BrowserScreen {
  readonly #context: () => UiContext;

  constructor(context: () => UiContext) {
    this.#context = context;
  }

  get context(): UiContext {
    return this.#context();
  }

  showToast(text: string, mood?: "proud"): () => void {
    return this.context.mounted ? toastPresenterOf(this.context).show(text, { mood }) : () => {};
  }

  dropFocus(): void {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  }

  async hasClipboardText(): Promise<boolean> {
    const { state } = await navigator.permissions.query({ name: "clipboard-read" as PermissionName });
    // Looking would ask the person for a permission: that can wait until they want to paste.
    if (state === "prompt") return true;
    return state === "granted" && (await readClipboard()) !== null;
  }

  async readClipboardText(): Promise<string> {
    return (await readClipboard())?.text ?? "";
  }

  copyText(text: string): Promise<void> {
    return writeClipboard({ text, html: "" });
  }

  setImmersive(on: boolean): void {
    setImmersive(on);
  }
}
