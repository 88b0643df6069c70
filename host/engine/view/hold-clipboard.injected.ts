/** Has the page copy what is `held`, and hold what is pasted. */
export function holdClipboard(): void {
  const page = globalThis as unknown as {
    held: { text: string; html: string };
    writePicture(base64: string): Promise<void>;
    /** Answers "" when what was pasted last has no picture. */
    readPicture(): Promise<string>;
  };
  addEventListener("copy", (event) => {
    event.preventDefault();
    event.clipboardData!.setData("text/plain", page.held.text);
    if (page.held.html) event.clipboardData!.setData("text/html", page.held.html);
  });
  /** Longer content would hold up the app. Pages can paste it all the same. */
  const LONGEST = 10_000_000;
  let picture: File | undefined;
  addEventListener("paste", ({ clipboardData }) => {
    const [text, html] = [clipboardData!.getData("text/plain"), clipboardData!.getData("text/html")];
    if (text.length + html.length <= LONGEST) page.held = { text, html };
    picture = [...clipboardData!.files].find(({ type, size }) => type === "image/png" && size <= LONGEST);
  });
  page.readPicture = async () => (picture ? new Uint8Array(await picture.arrayBuffer()).toBase64() : "");
  page.writePicture = (base64) => {
    const png = new Blob([Uint8Array.fromBase64(base64)], { type: "image/png" });
    return navigator.clipboard.write([new ClipboardItem({ [png.type]: png })]);
  };
}
