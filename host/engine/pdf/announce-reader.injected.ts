/** Tells when a document is Chromium's reader of PDF documents, whose address is given. */
export function announceReader(tell: (text: string) => void, reader: string) {
  if (location.origin === reader) tell("");
}
