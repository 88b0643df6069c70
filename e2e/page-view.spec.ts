/*
 * Checks how the app shows web pages and passes input on to them: touches, keys, input methods and
 * the clipboard, and the choosers and menus that the app puts over a page. ShownPage serves a page
 * with a script that posts the places and values of its elements to the test site whenever they
 * change. Tests aim with those places and poll the values, because a report comes a moment after
 * the input that caused it.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Locator, Page } from "@playwright/test";
import { type AppHost, expect, type FakeSite, pageViewOf, test } from "./app.ts";
import { tapTwice } from "./quick-taps.ts";

// The tests read and write the clipboard from the app's own document, which needs both
// permissions.
test.use({ hasTouch: true, permissions: ["clipboard-read", "clipboard-write"] });

/** A web page in the app's view: it tells where its elements are and what happens to them. */
class ShownPage {
  readonly #app: Page;
  readonly #site: FakeSite;
  readonly view: Locator;
  /**
   * The page's latest report, replaced as a whole by the next one and null until the first has
   * come. Places are relative to the page's viewport, not to the app's window.
   */
  #state: { places: Record<string, [number, number]>; values: Record<string, string>; top: number } | null = null;

  /**
   * Building the object waits for nothing; open does the waiting, and placeOf and scrolled rely on
   * a first report being there.
   */
  private constructor(app: Page, site: FakeSite) {
    this.#app = app;
    this.#site = site;
    this.view = pageViewOf(app);
  }

  /** Opens the app with an address that another program hands over. */
  static async open(app: Page, host: AppHost, site: FakeSite, body: string): Promise<ShownPage> {
    const shown = new ShownPage(app, site);
    // Registered before the app opens the page, so that the first report finds its handler. The
    // body arrives as a stream and is parsed when complete.
    site.page("/state", async (request, response) => {
      let text = "";
      for await (const piece of request) text += piece;
      shown.#state = JSON.parse(text);
      response.end();
    });
    // The function tellState is pasted in as source text and called there, so it can use nothing
    // from this module. Scripts and datalists are left out of the block rule, which would
    // otherwise make them visible.
    const address = site.page(
      "/",
      `<!doctype html><meta name="viewport" content="width=device-width"><title>A page</title>
      <style>body { font: 20px sans-serif } body > :not(script, datalist) { display: block; margin: 12px 0 }</style>
      ${body}<script>(${tellState})()</script>`,
    );
    await host.openElsewhere(address);
    await app.goto(host.address);
    // A report and a visible view are both needed before placeOf can work out a point.
    await expect.poll(() => shown.#state).not.toBeNull();
    await expect(shown.view).toBeVisible();
    return shown;
  }

  /**
   * Adds the view's corner to the place within the page: a view at 0, 100 and an element's point
   * at 60, 30 give 60, 130. This holds while a page pixel is as large as one of the app's. An id
   * that the page doesn't have makes it throw.
   */
  async placeOf(id: string): Promise<{ x: number; y: number }> {
    const { x, y } = (await this.view.boundingBox())!;
    const [left, top] = this.#state!.places[id]!;
    return { x: x + left, y: y + top };
  }

  /**
   * Aims at the place last reported, so a layout change must have been reported before the tap.
   */
  async tap(id: string): Promise<void> {
    const { x, y } = await this.placeOf(id);
    await this.#app.touchscreen.tap(x, y);
  }

  /**
   * Undefined when the page has no element with this id, which lets a poll go on instead of
   * throwing.
   */
  valueOf(id: string): string | undefined {
    return this.#state?.values[id];
  }

  get scrolled(): number {
    return this.#state!.top;
  }

  /**
   * This is the site's own list, not a copy: emptying it there empties it here.
   */
  get requests(): readonly string[] {
    return this.#site.requests;
  }
}

/** Runs in the web page. */
function tellState(): void {
  // The last report as text; comparing with it keeps an unchanged page from posting every 50
  // milliseconds.
  let last = "";
  setInterval(() => {
    // Elements without an id are not reported. For those that have no value property, such as a
    // paragraph, the text content is told instead; an empty field still reports its empty value.
    const elements = [...document.querySelectorAll<HTMLInputElement>("[id]")];
    const state = JSON.stringify({
      places: Object.fromEntries(
        elements.map((element) => {
          const box = element.getBoundingClientRect();
          // The point lies at most 60 pixels from the left edge, because a block is as wide as the
          // page while its words may be short: a box 400 wide gives 60, one 40 wide gives 20.
          return [element.id, [box.left + Math.min(box.width / 2, 60), box.top + box.height / 2]];
        }),
      ),
      values: Object.fromEntries(elements.map((element) => [element.id, element.value ?? element.textContent])),
      top: scrollY,
    });
    if (state !== last) void fetch("/state", { method: "POST", body: state });
    last = state;
  }, 50);
}

test.describe("on a phone's fine screen", () => {
  test.use({ deviceScaleFactor: 2 });

  test("every start on the same data shows its page", async ({ page: app, host, site }) => {
    // The colour in the middle of the view.
    const seen = () =>
      pageViewOf(app).evaluate((view: HTMLCanvasElement) => {
        const context = new OffscreenCanvas(1, 1).getContext("2d")!;
        // The whole view is scaled into a single pixel, which is enough for a page of one colour.
        context.drawImage(view, 0, 0, 1, 1);
        // Dividing by 51 turns each channel into a digit from 0 to 5, so 255, 0, 0 becomes "500".
        // Rounding absorbs small deviations in the colour.
        return [...context.getImageData(0, 0, 1, 1).data.subarray(0, 3)].map((part) => Math.round(part / 51)).join("");
      });
    // Neighbours in this list differ, so a picture left over from the start before can't pass for
    // the new one.
    for (const color of ["500", "050", "005", "550", "055"]) {
      const parts = [...color].map((part) => Number(part) * 51);
      await host.stop();
      await host.startAgain([site.page(`/${color}`, `<body style="background: rgb(${parts.join()})">`)]);
      await app.goto(host.address);
      await expect.poll(seen).toBe(color);
    }
  });
});

test("the second of two quick taps on a command or a suggestion isn't for the page beneath", async ({
  page: app,
  host,
  site,
}) => {
  // A click in this page requests /on- with the target's id, or /on-page where the target has
  // none. The site's list of requests therefore tells which taps got through to the page.
  const page = await ShownPage.open(
    app,
    host,
    site,
    `<style>body { margin: 0; height: 100vh }</style><p id="words" style="margin-top: 200px">Some words</p>
    <input id="field" list="names" value="Ada"><datalist id="names"><option>Ada<option>Bea</datalist><b id="last">Last</b>
    <script>onclick = ({ target }) => fetch("/on-" + (target.id || "page"))</script>`,
  );
  const tapTwiceOver = async (target: Locator) => {
    // Emptied in place, since page.requests returns this same array.
    site.requests.length = 0;
    await tapTwice(target, () => expect(target).toBeHidden());
    // A test can be as quick as a second tap.
    await expect(async () => {
      // The tap is repeated until its click has arrived at the site.
      await page.tap("last");
      expect(page.requests).toContain("/on-last");
    }).toPass();
    // A stray second tap would have been sent before the one on "last", so its absence can be
    // judged now that the later one has come through.
    expect(page.requests).not.toContain("/on-page");
  };
  const copy = app.getByRole("button", { name: "Copy" });
  const input = await app.context().newCDPSession(app);
  const words = await page.placeOf("words");
  // The finger stays down until the button for copying appears, which makes this a long press on
  // the words.
  await input.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [words] });
  await expect(copy).toBeVisible();
  await input.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  await tapTwiceOver(copy);
  await page.tap("field");
  await tapTwiceOver(app.getByRole("option", { name: "Bea" }));
});

test("what is being composed stays in its field when the person taps another one", async ({
  page: app,
  host,
  site,
}) => {
  const page = await ShownPage.open(app, host, site, `<input id="first"><input id="second" inputmode="search">`);
  const input = await app.context().newCDPSession(app);
  // The app's field that takes the typing for the page. More than one can carry this label, so the
  // focused one is meant, and the locator finds it anew at each use.
  const keyboard = app.getByLabel("Web page").and(app.locator(":focus"));
  const compose = (text: string) =>
    input.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  await page.tap("first");
  // The input mode shows that the page's focus has reached the app; text composed earlier could
  // miss the field.
  await expect(keyboard).toHaveAttribute("inputmode", "text");
  await compose("ni");
  await expect.poll(() => page.valueOf("first")).toBe("ni");
  await page.tap("second");
  // The two fields have different input modes, so this can't be satisfied by the first field's
  // state.
  await expect(keyboard).toHaveAttribute("inputmode", "search");
  await compose("h");
  await expect.poll(() => page.valueOf("second")).toBe("h");
  // The unfinished "ni" is neither lost nor carried along: the second field holds exactly "h".
  expect(page.valueOf("first")).toBe("ni");
});

test("text reaches a field by keys, input methods, corrections and the clipboard", async ({
  page: app,
  host,
  site,
}) => {
  // The margin puts the second field well below the first, which the comparison of positions at
  // the end needs.
  const page = await ShownPage.open(
    app,
    host,
    site,
    `<input id="name"><input id="secret" type="password" style="margin-top: 300px">`,
  );
  const input = await app.context().newCDPSession(app);
  await page.tap("name");
  const keyboard = app.getByLabel("Web page").and(app.locator(":focus"));
  await expect(keyboard).toHaveAttribute("inputmode", "text");
  await app.keyboard.type("teh ");
  // This text is still being composed, with the caret after its five letters. The insertion that
  // follows replaces it, so "nihao" must not remain in the result.
  await input.send("Input.imeSetComposition", { text: "nihao", selectionStart: 5, selectionEnd: 5 });
  await input.send("Input.insertText", { text: "你好" });
  await input.send("Input.insertText", { text: "😀" });
  // Programs that type for the person press keys that have no name.
  await input.send("Input.dispatchKeyEvent", { type: "keyDown", text: "ж" });
  await expect.poll(() => page.valueOf("name")).toBe("teh 你好😀ж");
  // The app's field has to hold the same text as the page's, since the correction below selects by
  // position in it.
  await expect(keyboard).toHaveValue("teh 你好😀ж");

  // Corrects as a keyboard does, by replacing a range in the app's field: characters 0 to 3,
  // "teh", become "the". With execCommand the browser fires input events, which setting the value
  // from a script would not.
  await keyboard.evaluate((field: HTMLTextAreaElement) => {
    field.setSelectionRange(0, 3);
    document.execCommand("insertText", false, "the");
  });
  await expect.poll(() => page.valueOf("name")).toBe("the 你好😀ж");

  await app.keyboard.press("Control+A");
  await app.keyboard.press("Control+C");
  await expect.poll(() => app.evaluate(() => navigator.clipboard.readText())).toBe("the 你好😀ж");
  // A field of the app itself, outside the page, supplies the text to paste. Cutting it replaces
  // what the page has copied.
  await app.evaluate(() => document.body.append(Object.assign(document.createElement("input"), { id: "own" })));
  await app.locator("#own").fill("from the app");
  await app.keyboard.press("Control+A");
  await app.keyboard.press("Control+X");
  await page.tap("secret");
  // Waiting for the password type makes sure that the paste goes to the second field.
  await expect(keyboard).toHaveAttribute("type", "password");
  await app.keyboard.press("Control+V");
  await expect.poll(() => page.valueOf("secret")).toBe("from the app");
  await page.tap("name");
  // Once the page's focus has left the password, the app's password field must not keep its text.
  // It is looked up by type because it no longer has the focus.
  await expect(app.getByLabel("Web page").and(app.locator("[type=password]"))).toHaveValue("");
  await app.keyboard.press("Tab");
  await expect(keyboard).toHaveAttribute("type", "password");
  // Input methods show their suggestions beside the keyboard's field.
  const { y } = await page.placeOf("secret");
  // The fields in the page are some 300 pixels apart, so a keyboard field that had stayed at the
  // first one would miss this limit of 50.
  expect(Math.abs((await keyboard.boundingBox())!.y - y)).toBeLessThan(50);
});

test("what was copied last is pasted: a picture, nothing, or what only a page has", async ({
  page: app,
  host,
  site,
}) => {
  // The editor logs each paste as the file types, then the text, then a semicolon, so a picture
  // alone gives "image/png;". Its handler returns false when there are files, which stops the
  // browser from inserting them.
  const page = await ShownPage.open(
    app,
    host,
    site,
    `<input id="name" value="an old password"><output id="pasted"></output>
    <div id="editor" contenteditable style="height: 60px" onpaste="pasted.value +=
      [...event.clipboardData.files].map((file) => file.type) + event.clipboardData.getData('text') + ';';
      return event.clipboardData.files.length === 0"></div>
    <button id="copy" onclick="new OffscreenCanvas(9, 9).getContext('2d').canvas.convertToBlob().then((picture) =>
      navigator.clipboard.write([new ClipboardItem({ [picture.type]: picture })])).then(() => this.value = 'done')">Copy</button>`,
  );
  const keyboard = app.getByLabel("Web page").and(app.locator(":focus"));
  // Copies a known text inside the page and waits until the app's clipboard has it. Without that
  // wait the copy could arrive late and overwrite what a test puts there next.
  const copyText = async () => {
    await page.tap("name");
    await expect(keyboard).toHaveValue("an old password");
    await app.keyboard.press("Control+A");
    await app.keyboard.press("Control+C");
    await expect.poll(() => app.evaluate(() => navigator.clipboard.readText())).toBe("an old password");
  };
  const pasteByMenu = async () => {
    const { x, y } = await page.placeOf("editor");
    await app.mouse.click(x, y, { button: "right" });
    await app.getByRole("menuitem", { name: "Paste" }).click();
    // An open menu would lie over the page and could take the next tap.
    await expect(app.getByRole("menu")).toHaveCount(0);
  };
  await copyText();

  // The app writes this picture after the page's copy, so it is the latest content.
  await app.evaluate(async () => {
    const canvas = new OffscreenCanvas(500, 500);
    canvas.getContext("2d")!.fillRect(0, 0, 100, 100);
    const picture = await canvas.convertToBlob();
    await navigator.clipboard.write([new ClipboardItem({ [picture.type]: picture })]);
  });
  await page.tap("editor");
  await expect(keyboard).toHaveValue("");
  await app.keyboard.press("Control+V");
  // Nothing stands between the type and the semicolon: the text copied earlier must not come
  // along.
  await expect.poll(() => page.valueOf("pasted")).toBe("image/png;");
  await pasteByMenu();
  await expect.poll(() => page.valueOf("pasted")).toBe("image/png;image/png;");

  await copyText();
  // An empty text also counts as the latest copy, so neither way of pasting may bring back the old
  // password.
  await app.evaluate(() => navigator.clipboard.writeText(""));
  await page.tap("editor");
  await expect(keyboard).toHaveValue("");
  await app.keyboard.press("Control+V");
  await pasteByMenu();
  // Typed after both pastes: an editor that holds just "x" shows that they inserted nothing.
  await app.keyboard.type("x");
  await expect.poll(() => page.valueOf("editor")).toBe("x");

  await page.tap("copy");
  await expect.poll(() => page.valueOf("copy")).toBe("done");
  const copiedTypes = () => app.evaluate(async () => (await navigator.clipboard.read()).flatMap(({ types }) => types));
  // The picture was written by the page, and the app's clipboard is polled because it may get
  // there later than the page's own "done".
  await expect.poll(copiedTypes).toEqual(["image/png"]);
  await page.tap("editor");
  await expect(keyboard).toHaveValue("x");
  await app.keyboard.press("Control+V");
  // Just the end is compared, as the empty pastes in between may have left entries of their own.
  await expect.poll(() => page.valueOf("pasted")).toMatch(/image\/png;$/);
});

test("lists, dates, colours and files are chosen over the page", async ({ page: app, host, site }) => {
  // Outputs next to the controls show what their change handlers saw; an array assigned to one is
  // joined with commas. The third fruit looks like markup and has to be shown as plain text.
  const page = await ShownPage.open(
    app,
    host,
    site,
    `<select id="fruit"><option>Apple<option disabled>Pear<option>&lt;b>Plum</select>
    <select id="several" multiple onchange="this.nextElementSibling.value = [...this.selectedOptions].map((o) => o.text)">
      <option>one<option>two<option>three</select><output id="chosen"></output>
    <input id="day" type="date" value="2027-03-09" min="2027-03-05"><input id="born" type="date" max="2010-01-31">
    <input id="color" type="color"><input id="files" type="file" multiple
      onchange="Promise.all([...this.files].map((f) => f.text())).then((all) => names.value = all)"><output id="names"></output>
    <input id="folder" type="file" webkitdirectory
      onchange="places.value = [...this.files].map((f) => f.webkitRelativePath).sort()"><output id="places"></output>`,
  );
  await page.tap("fruit");
  await expect(app.getByRole("option", { name: "Pear" })).toBeDisabled();
  // Kept so that the size can be restored after each turn of the screen.
  const upright = app.viewportSize()!;
  const turned = { width: 640, height: 360 };
  await app.setViewportSize(turned);
  // Chromium's own list closes now, which must not close this one a moment later.
  await app.waitForTimeout(500);
  await app.getByRole("option", { name: "<b>Plum" }).click();
  await expect.poll(() => page.valueOf("fruit")).toBe("<b>Plum");
  await app.setViewportSize(upright);

  await page.tap("several");
  await app.getByRole("option", { name: "one" }).click();
  // Choosing a second entry must keep the first, and the page hears of the choice after the button
  // Done.
  await app.getByRole("option", { name: "three" }).click();
  await app.getByRole("button", { name: "Done" }).click();
  await expect.poll(() => page.valueOf("chosen")).toBe("one,three");

  await page.tap("day");
  // The field's minimum is March 5, so the day before it can't be chosen.
  await expect(app.getByRole("button", { name: "Thursday, March 4, 2027" })).toBeDisabled();
  await app.getByRole("button", { name: "Monday, March 15, 2027" }).click();
  await app.getByRole("button", { name: "Done" }).click();
  await expect.poll(() => page.valueOf("day")).toBe("2027-03-15");

  await page.tap("born");
  // Year and month come before the day, for February 29 exists only in leap years such as 1980.
  // Object.entries keeps the order in which the keys are written.
  for (const [part, choice] of Object.entries({ Year: "1980", Month: "Feb", Day: "29" })) {
    await app.getByRole("combobox", { name: part }).selectOption(choice);
  }
  await app.getByRole("button", { name: "Done" }).click();
  await expect.poll(() => page.valueOf("born")).toBe("1980-02-29");

  await page.tap("color");
  await app.getByLabel("Color code").fill("#12ab9f");
  await app.setViewportSize(turned);
  // At a height of 360 pixels the button still has to be wholly in view.
  await expect(app.getByRole("button", { name: "Done" })).toBeInViewport({ ratio: 1 });
  await app.getByRole("button", { name: "Done" }).click();
  await expect.poll(() => page.valueOf("color")).toBe("#12ab9f");
  await app.setViewportSize(upright);

  // The wait starts before the tap and is awaited after it; started later, it could miss the
  // event.
  const chooser = app.waitForEvent("filechooser");
  await page.tap("files");
  const file = (name: string, text: string) => ({ name, mimeType: "text/plain", buffer: Buffer.from(text) });
  // The page reads the contents, so both files must arrive readable and in this order, also the
  // one with an umlaut and a blank in its name.
  await (await chooser).setFiles([file("a.txt", "first"), file("ü b.txt", "second")]);
  await expect.poll(() => page.valueOf("names")).toBe("first,second");

  const folder = path.join(host.folder, "photos");
  await mkdir(path.join(folder, "2027"), { recursive: true });
  // The files are empty because the page reports paths, not contents.
  for (const name of ["a.jpg", "2027/b.jpg"]) await writeFile(path.join(folder, name), "");
  const folderChooser = app.waitForEvent("filechooser");
  await page.tap("folder");
  await (await folderChooser).setFiles(folder);
  // The paths start with the name of the chosen folder. Sorting puts digits before letters, hence
  // the file in "2027" comes first.
  await expect.poll(() => page.valueOf("places")).toBe("photos/2027/b.jpg,photos/a.jpg");
});

test("what a page suggests for a field is chosen with a finger or with keys", async ({ page: app, host, site }) => {
  // The output collects the keys that the page itself gets to see, which the last check compares.
  const page = await ShownPage.open(
    app,
    host,
    site,
    `<input id="city" list="cities" onkeydown="keys.value += event.key + ' '"><output id="keys"></output>
    <datalist id="cities"><option>Berlin<option>Bern<option>Rome</datalist>`,
  );
  const input = await app.context().newCDPSession(app);
  const options = app.getByRole("listbox").getByRole("option");
  await page.tap("city");
  await expect(options).toHaveText(["Berlin", "Bern", "Rome"]);
  // The list is narrowed while the text is still being composed, regardless of case: "be" keeps
  // Berlin and Bern and drops Rome.
  await input.send("Input.imeSetComposition", { text: "be", selectionStart: 2, selectionEnd: 2 });
  await expect(options).toHaveText(["Berlin", "Bern"]);
  await options.last().tap();
  // The choice replaces the composed "be" instead of being added to it.
  await expect.poll(() => page.valueOf("city")).toBe("Bern");
  await expect(options).toHaveCount(0);

  await app.keyboard.press("ArrowDown");
  // All three are offered again although the field says Bern, so opening by key doesn't filter by
  // the value.
  await expect(options).toHaveCount(3);
  // These keys belong to the open list: Enter takes the entry where the arrows have ended, and the
  // page must see none of them.
  for (const key of ["ArrowUp", "ArrowDown", "ArrowDown", "ArrowDown", "Enter"]) await app.keyboard.press(key);
  await expect.poll(() => page.valueOf("city")).toBe("Rome");
  await page.tap("city");
  await expect(options).toHaveCount(3);
  await app.keyboard.press("Escape");
  await expect(options).toHaveCount(0);
  await app.keyboard.type("!");
  // The test leaves open where in the text the caret was after the tap.
  await expect.poll(() => page.valueOf("city")).toContain("!");
  // The first arrow came while the list was closed and so reached the page, as did the typed
  // character. Everything pressed while the list was open, Escape included, is missing here.
  expect(page.valueOf("keys")).toBe("ArrowDown ! ");
});

test("a long press and a right click open menus, unless the page has its own", async ({ page: app, host, site }) => {
  const page = await ShownPage.open(
    app,
    host,
    site,
    `<a id="link" href="/next">A link</a><p id="text">wonderful</p><a id="own" href="/" oncontextmenu="return false">own</a>
    <input id="signs" readonly value="share://////////////////">
    <img id="picture" width=100 height=50 src="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>">`,
  );
  const input = await app.context().newCDPSession(app);
  // Holds a finger still for 700 milliseconds, long enough to count as a long press, and then
  // lifts it.
  const hold = async (id: string) => {
    await input.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [await page.placeOf(id)] });
    await app.waitForTimeout(700);
    await input.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  };
  await hold("link");
  await app.getByRole("menuitem", { name: "Copy link address" }).click();
  // The link says "/next"; what is copied is the full address, resolved against the page's own.
  expect(await app.evaluate(() => navigator.clipboard.readText())).toBe(`${site.address}/next`);

  await hold("picture");
  // The texts are compared as a whole list, so a picture outside a link gets this one entry and no
  // others.
  await expect(app.getByRole("menuitem")).toHaveText(["Download image"]);
  await app.keyboard.press("Escape");

  // Holding selects the word under the finger. In the second case that is "share" alone, without
  // the colon and the slashes behind it.
  for (const [id, word] of Object.entries({ text: "wonderful", signs: "share" })) {
    await hold(id);
    await expect(app.getByRole("toolbar")).toBeVisible();
    await app.getByRole("button", { name: "Copy" }).click();
    await expect.poll(() => app.evaluate(() => navigator.clipboard.readText())).toBe(word);
    // The toolbar must be gone before the next round, or it could be taken for the new one.
    await expect(app.getByRole("toolbar")).toHaveCount(0);
  }

  // The values of a place come as x, then y, which fits the first two arguments of a click. This
  // link cancels the event, so the page keeps the app's menu away.
  await app.mouse.click(...(Object.values(await page.placeOf("own")) as [number, number]), { button: "right" });
  const { y: textY } = await page.placeOf("text");
  await app.mouse.click(200, textY + 300, { button: "right" });
  await app.mouse.click(...(Object.values(await page.placeOf("link")) as [number, number]), { button: "right" });
  await expect(app.getByRole("menuitem", { name: "Open in new tab" })).toBeVisible();
  await app.keyboard.press("Escape");
  await expect(app.getByRole("menu")).toHaveCount(0);
  // Neither holding the link nor right-clicking it may follow it.
  expect(page.requests).not.toContain("/next");

  const { x, y } = await page.placeOf("text");
  // The reported point is 60 pixels inside this wide paragraph, so the drag starts 10 pixels from
  // its left edge and runs across the word. The right click then falls on selected text, for which
  // copying is offered.
  await app.mouse.move(x - 50, y);
  await app.mouse.down();
  await app.mouse.move(x + 100, y, { steps: 3 });
  await app.mouse.up();
  await app.mouse.click(x, y, { button: "right" });
  await expect(app.getByRole("menuitem", { name: "Copy" })).toBeVisible();
});

test("fingers scroll with momentum, and the Tab key goes in and out of the page", async ({ page: app, host, site }) => {
  const page = await ShownPage.open(
    app,
    host,
    site,
    `<button id="only">Only one</button><div style="height: 9000px"></div>`,
  );
  const input = await app.context().newCDPSession(app);
  const isInPage = () =>
    app
      .getByLabel("Web page")
      .first()
      .evaluate((field) => field === document.activeElement);
  // Presses Tab until the page's field has the focus. The limit ends the test after five presses
  // instead of letting it loop for ever.
  for (let press = 0; !(await isInPage()); press++) {
    expect(press).toBeLessThan(5);
    await app.keyboard.press("Tab");
  }
  await app.keyboard.press("Tab");
  // The page has a single button, so two presses have to be enough to lead out of it again.
  await app.keyboard.press("Tab");
  await expect.poll(isInPage).toBe(false);

  // The speed of a finger is told, not measured: a busy machine would take it for a slow one.
  let time = Date.now() / 1000;
  // Each event is stamped 10 milliseconds after the one before, however long sending takes.
  // Without a y no finger is left on the screen, as the end of a touch requires.
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", y?: number) => {
    time += 0.01;
    return input.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: y === undefined ? [] : [{ x: 200, y }],
      timestamp: time,
    });
  };
  await touch("touchStart", 700);
  // Steps of 20 pixels every 10 milliseconds make a speed of 2000 pixels a second.
  for (let y = 680; y >= 400; y -= 20) await touch("touchMove", y);
  await touch("touchEnd");
  // The finger itself travels 300 pixels, from 700 to 400, so more than 400 can be reached only if
  // the page rolls on after it is lifted.
  await expect.poll(() => page.scrolled).toBeGreaterThan(400);
});
