/** No list and no part of the subtitles is longer. */
const MAX_LENGTH = 4 * 1024 * 1024;

/**
 * Reads a text that belongs to a stream. Only the server of the stream itself is asked: it knows what may be had, and a
 * stream may name anything.
 */
export async function readStreamText(stream: string, reference: string): Promise<string> {
  const url = new URL(reference, stream);
  if (url.origin !== new URL(stream).origin) throw new Error(`not a part of the stream: ${url.origin}`);
  // The server tells players from others by this name.
  const response = await fetch(url, { headers: { "user-agent": "libmpv" }, redirect: "error" });
  if (!response.ok || !response.body) throw new Error(`HTTP status ${response.status}`);
  const decoder = new TextDecoder();
  let text = "";
  for await (const piece of response.body) {
    text += decoder.decode(piece, { stream: true });
    if (text.length > MAX_LENGTH) throw new Error("an endless text");
  }
  return text;
}
