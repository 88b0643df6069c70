/** Chromium's own names: another version may change them, and the tests then fail. */
interface PdfViewer extends Element {
  readonly loadState_: "loading" | "success" | "failed";
  readonly currentController?: {
    selectAll(): void;
    getSelectedText(): Promise<{ readonly selectedText: string }>;
    setPresentationMode(isOn: boolean): void;
    highlightTextFragments(fragments: readonly string[]): void;
  };
}

/** Runs in the page in which Chromium shows a PDF document, and asks what draws the document there. */
export function openPdfReader() {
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
    async hasSelection(): Promise<boolean> {
      return plugin !== null && (await plugin.getSelectedText()).selectedText !== "";
    },
    /** Marks the places that text fragments, as in addresses, stand for, and goes to the first one. */
    highlight(fragments: readonly string[]): void {
      plugin?.highlightTextFragments(fragments);
    },
  };
}
