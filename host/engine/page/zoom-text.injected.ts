/** Enlarges text and nothing else, on pages that are laid out for a phone. */
export function zoomText() {
  const sheet = new CSSStyleSheet();
  return {
    zoom(percent: number) {
      sheet.replaceSync(percent === 100 ? "" : `* { text-size-adjust: ${percent}% !important }`);
      if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet);
    },
  };
}
