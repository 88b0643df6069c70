/**
 * Fits a file's document to a phone. Texts and drawings can't say themselves that they fit a small screen, and Chromium
 * would show them as on a large one.
 */
export function fitDocument(): void {
  const add = (name: string, attributes: Readonly<Record<string, string>>, text = "") => {
    // A drawing is no HTML document.
    const element = document.createElementNS("http://www.w3.org/1999/xhtml", name);
    for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value);
    element.textContent = text;
    (document.head ?? document.documentElement).append(element);
  };
  const observer = new MutationObserver(() => {
    observer.disconnect();
    // No menu shall offer the picture's address, which is of no use anywhere else.
    add("style", {}, "img { pointer-events: none } pre { margin: 16px; font-size: 14px }");
    if (/^text\/plain$|svg/.test(document.contentType)) {
      add("meta", { name: "viewport", content: "width=device-width" });
    }
  });
  observer.observe(document, { childList: true });
}
