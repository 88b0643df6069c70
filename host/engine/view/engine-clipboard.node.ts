import type { ClipboardContent } from "../../../src/platform/engine/view/view-messages.ts";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { holdClipboard } from "./hold-clipboard.injected.ts";

/**
 * The document in which the engine copies and pastes, a short text of Chromium's own. It is secure, as only such
 * documents may write pictures, and unlike those of sites no extension can look into it.
 */
const ADDRESS = "chrome://terms/";
const PIECE = 1024 * 1024;
/** On a busy machine large pictures take many seconds. */
const LONGEST_MS = 30_000;

/**
 * The clipboard that all pages share.
 *
 * Chromium gives it away only by copying and pasting, so that happens in an empty page of the engine's own: pasted
 * into a web page, however briefly, it would tell that page what the person has copied elsewhere.
 */
export class EngineClipboard {
  readonly #openPage: () => Promise<TabPage>;
  #page: Promise<TabPage> | null = null;

  constructor(openPage: () => Promise<TabPage>) {
    this.#openPage = openPage;
  }

  write(content: ClipboardContent): Promise<void> {
    return this.#inTime(this.#write(content));
  }

  /** Null when it is too large for the app. */
  read(): Promise<ClipboardContent | null> {
    return this.#inTime(this.#read());
  }

  async close(): Promise<void> {
    const opened = this.#page;
    this.#page = null;
    const page = await opened?.catch(() => null);
    await page?.target.close();
  }

  /** Whoever pastes waits for it. One that doesn't answer is given up, and the next copy has a new one. */
  #inTime<T>(work: Promise<T>): Promise<T> {
    return within(systemClock, LONGEST_MS, work, () => {
      void this.close();
      throw new Error("the clipboard doesn't answer");
    });
  }

  async #write({ text, html, picture }: ClipboardContent): Promise<void> {
    const session = await this.#session();
    // Empties the clipboard for a picture: if it is none, the earlier content must not be pasted in its place.
    await run(session, `held = ${JSON.stringify({ text, html })}; document.execCommand("copy")`);
    if (picture) await run(session, `writePicture("${picture.toBase64()}")`);
  }

  async #read(): Promise<ClipboardContent | null> {
    const session = await this.#session();
    await run(session, `held = { text: "", html: "" }`);
    await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: ["paste"] });
    const texts = (await run(session, "held")) as ClipboardContent;
    if (texts.text || texts.html) return texts;
    const { result } = await session.send("Runtime.evaluate", { expression: "findPicture()", awaitPromise: true });
    if (result.value === "tooLarge") return null;
    return result.objectId ? { ...texts, picture: await readFile(session, result.objectId) } : texts;
  }

  async #session(): Promise<CdpSession> {
    const known = await this.#page?.catch(() => null);
    if (known && !known.target.session.ended && !known.target.session.isCrashed) return known.target.session;
    void known?.target.close();
    this.#page = this.#openPage().then(openDocument);
    const { session } = (await this.#page).target;
    session.post("Emulation.setFocusEmulationEnabled", { enabled: true });
    await run(session, `(${holdClipboard})()`);
    return session;
  }
}

async function openDocument(page: TabPage): Promise<TabPage> {
  const { session } = page.target;
  const arrived = new Promise<void>((resolve) => {
    session.on("Page.frameNavigated", () => resolve());
    session.on("Inspector.targetCrashed", () => resolve());
    session.onEnd(resolve);
  });
  await session.send("Page.navigate", { url: ADDRESS });
  await arrived;
  return page;
}

/** Reads a file in pieces, so that nobody else waits for it. */
async function readFile(session: CdpSession, objectId: string): Promise<Uint8Array<ArrayBuffer>> {
  const { uuid } = await session.send("IO.resolveBlob", { objectId });
  const handle = `blob:${uuid}`;
  const pieces: Buffer[] = [];
  for (let isRead = false; !isRead; ) {
    const { data, eof } = await session.send("IO.read", { handle, size: PIECE });
    pieces.push(Buffer.from(data, "base64"));
    isRead = eof;
  }
  session.post("IO.close", { handle });
  return Buffer.concat(pieces);
}

async function run(session: CdpSession, expression: string): Promise<unknown> {
  const { result } = await session.send("Runtime.evaluate", {
    expression,
    returnByValue: true,
    awaitPromise: true,
    userGesture: true,
  });
  return result.value;
}
