import { reportError } from "../../../src/toolkit/error-reporter.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import { openPdfReader } from "./open-pdf-reader.injected.ts";

/** Chromium's own extension that shows PDF documents. Browsers let no web page pass for it. */
export const READER = "chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai";

type PdfReaderPage = ReturnType<typeof openPdfReader>;

/**
 * Whether a frame holds Chromium's reader of PDF documents. Its parent is the document's own frame, which is empty, and
 * the frame inside of it draws the pages, where no script finds their text.
 */
export function isPdfReader(frame: PageFrame | null): frame is PageFrame {
  return frame?.origin === READER;
}

/** Asks the reader in a frame. Null when it has gone. */
export async function askPdfReader<M extends keyof PdfReaderPage>(
  frame: PageFrame,
  method: M,
  ...args: Parameters<PdfReaderPage[M]>
): Promise<Awaited<ReturnType<PdfReaderPage[M]>> | null> {
  // The agents' world doesn't see what the reader's own scripts have made of its elements.
  const expression = `(${openPdfReader})().${method}(...${JSON.stringify(args)})`;
  const options = { expression, returnByValue: true, awaitPromise: true };
  const answer = await frame.session.send("Runtime.evaluate", options).catch(() => null);
  const failure = answer?.exceptionDetails;
  if (failure) reportError(failure.exception?.description ?? failure.text, "PDF reader");
  return answer?.result.value ?? null;
}
