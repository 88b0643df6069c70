/** Chromium's own names: another version may change them, and the tests then fail. */
interface PdfViewer extends Element {
  readonly loadState_: "loading" | "success" | "failed";
  readonly title_: string;
  readonly currentController?: {
    selectAll(): void;
    getSelectedText(): Promise<{ readonly selectedText: string }>;
    setPresentationMode(isOn: boolean): void;
    highlightTextFragments(fragments: readonly string[]): void;
  };
}

/** Runs in the page in which Chromium shows a PDF document, and asks what draws the document there. */
export function openPdfReader() {
  const LONGEST_TITLE = 4096;
  /** Null while the document loads, which may be for ever. */
  const findPlugin = () => {
    const viewer = document.querySelector<PdfViewer>("pdf-viewer");
    return viewer?.loadState_ === "loading" ? null : (viewer?.currentController ?? null);
  };
  const plugin = findPlugin();

  /** Presentations have neither a selection nor a focus in a form, and both stay away afterwards. */
  function unselect(): void {
    plugin?.setPresentationMode(true);
    plugin?.setPresentationMode(false);
  }

  return {
    unselect,
    /** The text of all pages; null while they load. */
    async text(): Promise<string | null> {
      if (!plugin) return null;
      // With the focus in a form, only the text of its field would be selected.
      unselect();
      plugin.selectAll();
      const reply = plugin.getSelectedText();
      // At once, before anybody sees the selection.
      unselect();
      return (await reply).selectedText;
    },
    async untilLoaded(): Promise<true> {
      while (!findPlugin()) await new Promise((resolve) => setTimeout(resolve, 200));
      return true;
    },
    /** As soon as there is one, or when the whole document has come. It is cut as Chromium cuts those of web pages. */
    async title(isWhole: boolean): Promise<string> {
      for (;;) {
        const viewer = document.querySelector<PdfViewer>("pdf-viewer");
        const title = (viewer?.title_ ?? "")
          .slice(0, LONGEST_TITLE)
          .replace(/[\s\p{Cc}]+/gu, " ")
          .trim();
        const isOver = viewer?.loadState_ === "success" || viewer?.loadState_ === "failed";
        if (isOver || (title && !isWhole)) return title;
        await new Promise((resolve) => setTimeout(resolve, 200));
      }
    },
    async hasSelection(): Promise<boolean> {
      return plugin !== null && (await plugin.getSelectedText()).selectedText !== "";
    },
    /** Marks the places that text fragments, as in addresses, stand for, and goes to the first one. */
    highlight(fragments: readonly string[]): void {
      plugin?.highlightTextFragments(fragments);
    },
  };
}
