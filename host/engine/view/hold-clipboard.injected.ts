import type { ClipboardContent } from "../../../src/platform/engine/view/view-messages.ts";

/** Has the page copy what is `held`, and hold what is pasted. */
export function holdClipboard(): void {
  const page = globalThis as unknown as {
    held: ClipboardContent;
    writePicture(base64: string): Promise<void>;
  };
  addEventListener("copy", (event) => {
    event.preventDefault();
    event.clipboardData!.setData("text/plain", page.held.text);
    if (page.held.html) event.clipboardData!.setData("text/html", page.held.html);
  });
  /** Longer content would hold up the app. Pages can paste it all the same. */
  const LONGEST = 10_000_000;
  addEventListener("paste", ({ clipboardData }) => {
    const [text, html] = [clipboardData!.getData("text/plain"), clipboardData!.getData("text/html")];
    if (text.length + html.length <= LONGEST) page.held = { text, html };
  });
  page.writePicture = (base64) => {
    const png = new Blob([Uint8Array.fromBase64(base64)], { type: "image/png" });
    return navigator.clipboard.write([new ClipboardItem({ [png.type]: png })]);
  };
}
