/*
 * Runs a real engine against small PDF documents from a local server, and checks that their text
 * is found, that they name their tab, and that a word can be copied by touch. The engine and the
 * server are started once and shared, while each test opens an app of its own and closes it
 * afterwards. The documents are written by `pdfOf`, so the expected counts and titles follow from
 * the lines given to it. Since the reader appears some time after its page, tests first search
 * until something is found.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import {
  decodeViewMessage,
  encodeViewMessage,
  readPicture,
  type ViewNews,
  type ViewRequest,
} from "../../../src/platform/engine/view/view-messages.ts";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

let engine: TestEngine;
let site: Awaited<ReturnType<typeof servePages>>;
/** Lets the slow document come to its end. */
const rest = Promise.withResolvers<void>();
before(async () => {
  engine = await TestEngine.start();
  const document = pdfOf(["A fox runs", "The second fox", "No more foxes"]);
  site = await servePages({
    "/document": (_, response) => response.writeHead(200, { "content-type": "application/pdf" }).end(document),
    "/slow": async (_, response) => {
      // The length counts characters, which equals bytes only because the document is plain ASCII.
      response.writeHead(200, { "content-type": "application/pdf", "content-length": document.length });
      // The table that locates the objects stands at the end of the file, so these 300 characters
      // are no complete document.
      response.write(document.slice(0, 300));
      await rest.promise;
      response.end(document.slice(300));
    },
    "/ticket.pdf": (_, response) => response.writeHead(200, { "content-type": "application/pdf" }).end(document),
    "/named": (_, response) => {
      // The name is percent-encoded UTF-8: `%C3%BC` is "ü", which gives "München.pdf".
      const disposition = "inline; filename*=UTF-8''M%C3%BCnchen.pdf";
      const headers = { "content-type": "application/pdf", "content-disposition": disposition };
      response.writeHead(200, headers).end(document);
    },
    "/titled.pdf": (_, response) => {
      // The file gets a backslash and a "t", which PDF reads as a tab. The 9000 marks make the
      // title longer than the reader's limit of 4096.
      const titled = pdfOf(["A fox"], `The \\t yearly report${"!".repeat(9000)}`);
      response.writeHead(200, { "content-type": "application/pdf" }).end(titled);
    },
    "/embedding": `<!doctype html><title>A page</title><embed src="/ticket.pdf" type="application/pdf">`,
    "/around": `<!doctype html><p>One fox</p><iframe src="/document"></iframe><p>Last fox</p>`,
  });
});
after(async () => {
  site.close();
  await engine.stop();
});

/** Searches until the reader is there, which comes after its page, and finds something. */
async function findFirst(app: TestApp, tab: TestTab, query: string): Promise<void> {
  // A result holds its name, the active match and the count, so index 2 is the count.
  do {
    // A page without a document answers at once, and would never get one.
    await new Promise((resolve) => setTimeout(resolve, 10));
    await tab.api.find(query);
  } while ((await app.next("onFindResult"))[2] === 0);
}

test("text is found in PDF documents, also inside of a web page and in one that is still loading", async (t) => {
  const app = engine.openApp();
  t.after(() => app.close());
  const tab = await app.openTab();
  /** What was searched for too early is searched for again, so that further results may come in between. */
  const result = async (active: number, count: number) => {
    // Passes over results until the expected one comes; a wrong count therefore shows as a test
    // that doesn't end, not as a failed comparison.
    for (;;) {
      const [, ...found] = await app.next("onFindResult");
      if (found[0] === active && found[1] === count) return;
    }
  };
  await tab.load(`${site.origin}/document`);
  await findFirst(app, tab, "fox");
  await tab.api.findNext(true);
  // "fox" is also found inside "foxes", which makes three matches, one on each page. One step
  // forward leads to the second.
  await result(2, 3);
  await tab.api.find("FOXES");
  await result(1, 1);
  await tab.api.find("wolf");
  await result(0, 0);

  await tab.load(`${site.origin}/around`);
  // "second" stands only in the PDF document. "fox" would be found in the page around it even
  // before the reader is there.
  await findFirst(app, tab, "second");
  await tab.api.find("fox");
  // Three matches in the frame and one in each paragraph beside it make five, counted in the order
  // of the page.
  await result(1, 5);

  // The response stays open until `rest` is resolved, so only the address is awaited here.
  await tab.api.loadUrl(`${site.origin}/slow`);
  await tab.until(({ state }) => state.url.endsWith("/slow"));
  const found = findFirst(app, tab, "second");
  rest.resolve();
  await found;
});

test("a PDF document gives its tab its title, else the name of its file", async (t) => {
  const app = engine.openApp();
  t.after(() => app.close());
  const tab = await app.openTab();
  const until = (title: string) => tab.until(({ state }) => state.title === title && !state.loading);
  await tab.load(`${site.origin}/ticket.pdf`);
  await until("ticket.pdf");
  await tab.load(`${site.origin}/named`);
  await until("München.pdf");
  await tab.load(`${site.origin}/titled.pdf`);
  // The cut at 4096 comes before white space is joined. The words with their tab take 19
  // characters, which leaves some 4077 marks.
  await tab.until(({ state }) => /^The yearly report!{4000,4096}$/.test(state.title));
  await tab.load(`${site.origin}/embedding`);
  // Once the text is found the embedded reader is there, so the title is checked when it could
  // have been replaced.
  await findFirst(app, tab, "fox");
  assert.equal(tab.state.title, "A page");
  await tab.api.goBack();
  await tab.until(({ state }) => state.title.startsWith("The yearly report!"));
});

test("a word in a PDF document that a finger rests on can be copied", async (t) => {
  const app = engine.openApp();
  t.after(() => app.close());
  const send = (request: ViewRequest) => app.frames.send(encodeViewMessage(request));
  // Shared by the calls of `next`, so that each message is handled once and the next call goes on
  // behind the last one returned.
  let read = 0;
  /** The next news of a kind; pictures are taken meanwhile, so that others come. */
  const next = async <T extends ViewNews["type"]>(type: T, isMeant: (news: ViewNews & { type: T }) => boolean) => {
    for (;;) {
      for (const message of app.frames.sent.slice(read)) {
        read++;
        const picture = readPicture(message);
        if (picture) send({ type: "taken", picture: picture.number });
        const news = picture ? null : decodeViewMessage<ViewNews>(message);
        if (news?.type === type && isMeant(news as ViewNews & { type: T })) return news as ViewNews & { type: T };
      }
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  };
  send({ type: "view", width: 400, height: 800, pixelRatio: 1, visible: true });
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(`${site.origin}/document`);
  await findFirst(app, tab, "fox");
  // The search was only needed to know that the reader is there; its marks should not be mistaken
  // for a selection.
  await tab.api.clearFind();

  // Has to lie on "fox" in the first line, the word that is expected at the end.
  const point = { id: 1, x: 60, y: 140, radiusX: 1, radiusY: 1, force: 1 };
  const touch = { type: "touch", points: [point], modifiers: 0 } as const;
  send({ ...touch, phase: "start", time: Date.now() });
  await new Promise((resolve) => setTimeout(resolve, 500));
  // Sent while the finger is still down; the touch ends only after the selection has been
  // reported.
  send({ type: "hold", x: point.x, y: point.y });
  const { selection } = await next("selection", (news) => news.selection !== null);
  assert.deepEqual(selection, {
    start: null,
    end: null,
    place: { x: point.x, y: point.y },
    hasText: true,
    editable: false,
  });
  send({ ...touch, phase: "end", time: Date.now() });
  send({ type: "edit", command: "copy" });
  // News passed over here is gone for later calls, so the selection has to vanish before the
  // copied text arrives.
  await next("selection", (news) => news.selection === null);
  const { content } = await next("copied", (news) => news.content.text !== "");
  assert.equal(content.text, "fox");
});

/** A document with one large line on each page. */
function pdfOf(lines: readonly string[], title = ""): string {
  const pages = lines.flatMap((line, index) => {
    const drawing = `BT /F 99 Tf 20 600 Td (${line}) Tj ET`;
    return [
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 900 800]/Contents ${index * 2 + 5} 0 R/Resources<</Font<</F 3 0 R>>>>>>`,
      `<</Length ${drawing.length}>>stream\n${drawing}\nendstream`,
    ];
  });
  const kids = lines.map((_, index) => `${index * 2 + 4} 0 R`).join(" ");
  // An object's number is its position here plus one, and the references rely on this order. The
  // title comes last: with three lines it is object 10.
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    `<</Type/Pages/Kids[${kids}]/Count ${lines.length}>>`,
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    ...pages,
    `<</Title(${title})>>`,
  ];
  let file = "%PDF-1.4\n";
  const places = objects.map((object, index) => {
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    // Each entry must be exactly 20 bytes long, which is why a space stands before the line break.
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  // One more than the objects, for the free entry 0 that begins the table.
  const table = `xref\n0 ${places.length + 1}\n0000000000 65535 f \n${places.join("")}`;
  // The table isn't part of `file` yet, so its length is the place where the table begins.
  return `${file}${table}trailer<</Size ${places.length + 1}/Root 1 0 R/Info ${places.length} 0 R>>\nstartxref\n${file.length}\n%%EOF`;
}
