/** Has the page copy what is `held`, and hold what is pasted. */
export function holdClipboard(): void {
  const page = globalThis as unknown as {
    held: { text: string; html: string };
    writePicture(base64: string): Promise<void>;
    /** The picture in what was pasted last; "tooLarge" when the app can't take it, or the texts. */
    findPicture(): Promise<File | "tooLarge" | null>;
  };
  addEventListener("copy", (event) => {
    event.preventDefault();
    event.clipboardData!.setData("text/plain", page.held.text);
    if (page.held.html) event.clipboardData!.setData("text/html", page.held.html);
  });
  /** Larger content would hold up the app. Pages can paste it all the same. */
  const LONGEST_TEXT = 10_000_000;
  const LARGEST_PICTURE = 50_000_000;
  /** A small file can hold a picture that fills the memory. */
  const MOST_PIXELS = 64_000_000;
  let isTooLong = false;
  let picture: File | undefined;
  addEventListener("paste", ({ clipboardData }) => {
    const [text, html] = [clipboardData!.getData("text/plain"), clipboardData!.getData("text/html")];
    isTooLong = text.length + html.length > LONGEST_TEXT;
    if (!isTooLong) page.held = { text, html };
    picture = [...clipboardData!.files].find(({ type }) => type === "image/png");
  });
  page.findPicture = async () => {
    if (isTooLong || (picture && picture.size > LARGEST_PICTURE)) return "tooLarge";
    if (!picture) return null;
    // Width and height stand at the beginning of every PNG file.
    const size = new DataView(await picture.slice(16, 24).arrayBuffer());
    return size.getUint32(0) * size.getUint32(4) > MOST_PIXELS ? "tooLarge" : picture;
  };
  page.writePicture = (base64) => {
    const png = new Blob([Uint8Array.fromBase64(base64)], { type: "image/png" });
    return navigator.clipboard.write([new ClipboardItem({ [png.type]: png })]);
  };
}
