/*
 * Uses the browser as a person would, with taps, typing and the back button, and checks the
 * outcome in the app's interface and in the requests that reach a local site. Tests that restart
 * the host first let the app settle or leave its page, then look at what comes back. Steps that
 * depend on a page being ready to take a tap are repeated until the site hears of it. What can't
 * be read from the interface, such as highlighted text, is measured in a screenshot.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { Locator, Page } from "@playwright/test";
import { expect, type FakeSite, pageViewOf, searchFieldOf, test, untilIdle } from "./app.ts";
import { tapTwice } from "./quick-taps.ts";

// The tap calls in these tests fail in a context without touch.
test.use({ hasTouch: true });

const tabCount = (app: Page) => app.getByRole("button", { name: "Tabs" });

/** Opens what is typed on the new-tab page. */
async function type(app: Page, text: string): Promise<void> {
  // The tap gives the field the focus, which the keyboard needs, as it types into whatever has it.
  await searchFieldOf(app).tap();
  await app.keyboard.type(text);
  await app.keyboard.press("Enter");
}

/** The browser's own button, which the app takes as the phone's. */
const goBack = (app: Page) => app.evaluate(() => history.back());

/**
 * Registers a page and returns its address: "first" gives the path /first and the title "The first
 * page", by which the history search finds it.
 */
function page(site: FakeSite, name: string): string {
  return site.page(`/${name}`, `<meta name="viewport" content="width=device-width"><title>The ${name} page</title>`);
}

test("one types an address, finds the page again by its name, and has the same tabs after a restart", async ({
  app,
  host,
  site,
}) => {
  await type(app, page(site, "first"));
  await expect(app.getByRole("button", { name: "Address bar: 127.0.0.1" })).toBeVisible();
  await expect(pageViewOf(app)).toBeVisible();
  await app.getByRole("button", { name: "Home" }).tap();
  // Typed without its scheme, as people do, the address must still open as a page.
  await type(app, page(site, "second").replace("http://", ""));
  await expect.poll(() => site.requests).toContain("/second");

  await app.getByRole("button", { name: "Home" }).tap();
  await searchFieldOf(app).tap();
  // Matches "The first page" in spite of the capitals and the unfinished second word.
  await app.keyboard.type("FIRST p");
  const found = app.getByRole("button", { name: /^The first page/ });
  await found.waitFor();
  // By way of all else that there is to choose.
  const hasFocus = () => found.evaluate((row) => row === document.activeElement);
  // Six presses at most. If the row isn't reached by then, Enter goes elsewhere and the wait for
  // the second request fails.
  for (let presses = 0; presses < 6 && !(await hasFocus()); presses++) await app.keyboard.press("Tab");
  await app.keyboard.press("Enter");
  await expect.poll(() => site.requests.filter((path) => path === "/first")).toHaveLength(2);
  // Home was pressed before each of the later two pages, and each got a tab of its own, even the
  // one that was already open.
  await expect(tabCount(app)).toHaveText("3");

  await untilIdle(app);
  await app.goto("about:blank");
  await host.stop();
  // Emptied while the host is down, so that what is listed afterwards was loaded by the restarted
  // app.
  site.requests.length = 0;
  await host.startAgain();
  await app.goto(host.address);
  await expect(tabCount(app)).toHaveText("3");
  await expect.poll(() => site.requests).toContain("/first");
  // The others load only when they are looked at.
  expect(site.requests).not.toContain("/second");
});

test("a busy app that is closed has lost none of its tabs", async ({ app, host, site }) => {
  await type(app, page(site, "first"));
  await expect(pageViewOf(app)).toBeVisible();
  const session = await app.context().newCDPSession(app);
  // Makes the app run twenty times slower, so that work it has put off is likely still pending
  // when its page is left.
  await session.send("Emulation.setCPUThrottlingRate", { rate: 20 });
  await app.getByRole("button", { name: "Home" }).tap();
  await type(app, page(site, "second"));
  await expect.poll(() => site.requests).toContain("/second");
  // Leaves as soon as the second page is requested, without waiting for the app to be idle as the
  // test above does.
  await app.goto("about:blank");
  await session.send("Emulation.setCPUThrottlingRate", { rate: 1 });
  await app.goto(host.address);
  await expect(tabCount(app)).toHaveText("2");
});

test("back leads through the page's history and home, and asks before it leaves the app", async ({
  app,
  host,
  site,
}) => {
  await host.recordShell("moveToBackground", { result: null });
  // Both names lead to the same server, but the address bar shows them differently, which tells
  // the two pages apart.
  const next = page(site, "next").replace("127.0.0.1", "localhost");
  // The link covers the whole page, so it doesn't matter where the tap lands.
  await type(app, site.page("/start", `<a href="${next}" style="position: fixed; inset: 0">Next</a>`));
  await expect(async () => {
    await pageViewOf(app).tap();
    expect(site.requests).toContain("/next");
  }).toPass();
  await expect(app.getByRole("button", { name: "Address bar: localhost" })).toBeVisible();
  await goBack(app);
  await expect(app.getByRole("button", { name: "Address bar: 127.0.0.1" })).toBeVisible();
  const back = app.getByRole("button", { name: "Back", exact: true });
  // The page has no earlier entry in its history, so this step leads to the new-tab page, where
  // going back ends and the button is disabled.
  await back.tap();
  await expect(searchFieldOf(app)).toBeVisible();
  await expect(back).toBeDisabled();

  await host.takeShellCalls();
  // The first press just shows the hint. It takes the second to call moveToBackground.
  await goBack(app);
  await expect(app.getByText("Press back again to exit")).toBeVisible();
  await goBack(app);
  await expect
    .poll(async () => (await host.takeShellCalls()).map(({ method }) => method))
    .toContain("moveToBackground");
});

test("who leaves the app on a computer finds the tabs again", async ({ app, site }) => {
  await type(app, page(site, "kept"));
  await expect(app.getByRole("button", { name: "Address bar: 127.0.0.1" })).toBeVisible();
  await expect(searchFieldOf(app)).toBeHidden();
  // Three steps back in all: from the page to the new-tab page, then to the hint, then out of the
  // app, where "Start again" is offered.
  await goBack(app);
  await expect(searchFieldOf(app)).toBeVisible();
  await goBack(app);
  await expect(app.getByText("Press back again to exit")).toBeVisible();
  await goBack(app);
  await app.getByRole("button", { name: "Start again" }).tap();
  await expect(app.getByRole("button", { name: "Address bar: 127.0.0.1" })).toBeVisible();
});

test("the second of two quick taps isn't for the page, or the next tab, that comes under the finger", async ({
  app,
  site,
}) => {
  const head = `<meta name="viewport" content="width=device-width"><style>html { height: 100% }</style>`;
  // The page tells where it was tapped: below 600 pixels it asks for /low, higher up for /high.
  await type(app, site.page("/page", `${head}<script>onclick = ({ y }) => fetch(y > 600 ? "/low" : "/high")</script>`));
  await expect(pageViewOf(app)).toBeVisible();
  const openByTwoTaps = async (target: Locator) => {
    // Each round has to be judged by its own taps, not by those of the round before.
    site.requests.length = 0;
    await tapTwice(target, () => expect(target).toBeHidden());
    await expect(async () => {
      // Taps low on purpose until one arrives. By then a stray second tap from the opening would
      // have been reported too, as /high.
      await pageViewOf(app).tap({ position: { x: 200, y: 700 } });
      expect(site.requests).toContain("/low");
    }).toPass();
    expect(site.requests).not.toContain("/high");
  };
  const cards = app.locator("[aria-posinset]");
  await tabCount(app).tap();
  await openByTwoTaps(cards);
  await app.getByRole("button", { name: "Home" }).tap();
  await openByTwoTaps(app.getByRole("list", { name: "Shortcuts" }).getByRole("button", { name: "127.0.0.1" }));
  await tabCount(app).tap();
  // Two tabs are open by now. If the second tap also closed the card that moves up under the
  // finger, none would be left instead of one.
  await tapTwice(app.getByRole("button", { name: /^Close: / }).first(), () => expect(cards).toHaveCount(1));
});

test("an address from another program opens in a tab of its own, over whatever the person was doing", async ({
  app,
  host,
  site,
}) => {
  await type(app, page(site, "own"));
  // Puts the app in the middle of editing an address. The Cancel button stands for that state and
  // must be gone once the other page has opened.
  await app.getByRole("button", { name: "Address bar: 127.0.0.1" }).tap();
  await expect(app.getByRole("button", { name: "Cancel" })).toBeVisible();
  await host.openElsewhere(page(site, "handed"));
  await expect.poll(() => site.requests).toContain("/handed");
  await expect(tabCount(app)).toHaveText("2");
  await expect(app.getByRole("button", { name: "Cancel" })).toBeHidden();
});

/** For each line of a page that has marked text: whether it's the active match. */
async function marksIn(app: Page): Promise<boolean[]> {
  // The picture goes into the page as base64 text, since arguments of evaluate have to be
  // serializable. The page's own canvas then decodes it, with no image library needed.
  const picture = (await app.screenshot()).toString("base64");
  return app.evaluate(async (picture) => {
    const image = await createImageBitmap(new Blob([Uint8Array.from(atob(picture), (byte) => byte.charCodeAt(0))]));
    const { width, height } = image;
    const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
    context.drawImage(image, 0, 0);
    const rows = Array.from({ length: height }, (_, y) => {
      const { data } = context.getImageData(0, y, width, 1);
      let [marked, active] = [0, 0];
      for (let at = 0; at < data.length; at += 4) {
        const [red, green, blue] = data.subarray(at, at + 3) as unknown as [number, number, number];
        // Yellow such as 255, 255, 0 is an ordinary match and orange such as 255, 150, 50 the
        // active one. The ranges for green don't overlap, so no pixel counts as both.
        if (red > 220 && green > 220 && blue < 60) marked++;
        if (red > 220 && green > 120 && green < 180 && blue < 100) active++;
      }
      // Fewer than ten pixels of either colour count as no mark. Otherwise the more frequent
      // colour decides.
      return Math.max(marked, active) < 10 ? null : active > marked;
    });
    // Keeps a coloured row if the nine rows above it have no colour. A mark over rows 100 to 119
    // thus gives one entry, for row 100, while marks less than nine rows apart would be taken for
    // one.
    return rows.filter(
      (row, y) => row !== null && rows.slice(y - 9, y).every((before) => before === null),
    ) as boolean[];
  }, picture);
}

test("a page is searched for a text while one types", async ({ app, site }) => {
  // With the frame there are eleven places, of which eight count. Accents, invisible characters,
  // ruby notes and markup inside the word don't hide it. The word that is split by an image, the
  // one in hidden content and the one in a closed dialog are left out.
  const lines = [
    "a cloud, as everybody writes it",
    "another Cl<b>oú</b>d",
    "clo&shy;u&zwnj;d",
    "<ruby>clo<rt>1</rt>ud<rt>2</rt></ruby>",
    '<span style="user-select: none">cloud</span>',
    "<input value=cloud>",
    "clo<img>ud, two words",
    '<i style="content-visibility: hidden; display: block">cloud</i>',
    "<dialog>cloud</dialog>",
    "the last\n  cloud",
  ];
  const frame = site.page("/frame", "a cloud in a frame");
  const text = lines.map((line) => `<p>${line}`).join("");
  // The margins keep the lines far enough apart for marksIn to see each as a mark of its own.
  const head = `<meta name="viewport" content="width=device-width"><style>p { margin: 20px }</style>`;
  await type(app, site.page("/text", `${head}${text}<p><iframe src="${frame}" height="50"></iframe>`));
  await expect(pageViewOf(app)).toBeVisible();
  await app.getByRole("button", { name: "Menu" }).tap();
  await app.getByRole("button", { name: "Find in page" }).tap();
  await app.keyboard.type("cloud");
  await expect(app.getByText("1/8")).toBeVisible();
  // Eight marks with one active: marks(0) is true followed by seven times false.
  const marks = (active: number) => Array.from({ length: 8 }, (_, index) => index === active);
  await expect.poll(() => marksIn(app)).toEqual(marks(0));
  // Going back from the first match wraps round to the last.
  await app.getByRole("button", { name: "Previous" }).tap();
  await expect(app.getByText("8/8")).toBeVisible();
  await expect.poll(() => marksIn(app)).toEqual(marks(7));
  // Back ends the search and takes the marks away, but stays on the page.
  await goBack(app);
  await expect(app.getByRole("button", { name: "Address bar: 127.0.0.1" })).toBeVisible();
  await expect.poll(() => marksIn(app)).toEqual([]);
});

test("an incognito tab leaves nothing behind", async ({ app, host, site }) => {
  const cookies: (string | undefined)[] = [];
  const secret = site.page("/secret", ({ headers }, response) => {
    // One entry for each visit, undefined where the browser sent no cookie.
    cookies.push(headers.cookie);
    // With this lifetime an ordinary tab would still have the cookie after the restart, so its
    // absence there means something.
    response.setHeader("Set-Cookie", "seen=yes; Max-Age=9999");
    response.setHeader("Content-Type", "text/html").end("<title>The secret page</title>");
  });
  await type(app, page(site, "public"));
  await expect(pageViewOf(app)).toBeVisible();
  await app.getByRole("button", { name: "Menu" }).tap();
  await app.getByRole("button", { name: "Incognito" }).tap();
  await type(app, secret);
  await expect.poll(() => cookies).toEqual([undefined]);
  await app.getByRole("button", { name: "Home" }).tap();
  await type(app, secret);
  // Incognito tabs share their cookies as long as the session lasts.
  await expect.poll(() => cookies).toEqual([undefined, "seen=yes"]);

  await untilIdle(app);
  await app.goto("about:blank");
  await host.stop();
  await host.startAgain();
  await app.goto(host.address);
  // Of the tabs that were open, just the public one comes back.
  await expect(tabCount(app)).toHaveText("1");
  await app.getByRole("button", { name: "Home" }).tap();
  await searchFieldOf(app).tap();
  await app.keyboard.type("page");
  // Both titles contain "page". Waiting for the public one first makes sure that the results are
  // there before the secret one is found missing.
  await expect(app.getByRole("button", { name: /^The public page/ })).toBeVisible();
  await expect(app.getByText("The secret page")).toHaveCount(0);
  await searchFieldOf(app).fill(secret);
  await app.keyboard.press("Enter");
  await expect.poll(() => cookies).toEqual([undefined, "seen=yes", undefined]);
});

test("web pages are as dark as the app around them", async ({ app, site }) => {
  const looks: string[] = [];
  site.page("/look", (request, response) => {
    looks.push(request.url!.replace("/look?", ""));
    response.end();
  });
  // The script reports once on loading and again on each change of the colour scheme, for example
  // as "public-dark".
  const telling = (name: string) =>
    site.page(
      `/${name}`,
      `<script>
        const dark = matchMedia("(prefers-color-scheme: dark)");
        (dark.onchange = () => fetch("/look?${name}-" + (dark.matches ? "dark" : "light")))();
      </script>`,
    );
  await type(app, telling("public"));
  await expect.poll(() => looks).toEqual(["public-light"]);
  await app.emulateMedia({ colorScheme: "dark" });
  await expect.poll(() => looks).toEqual(["public-light", "public-dark"]);
  await app.emulateMedia({ colorScheme: "light" });
  await expect.poll(() => looks).toEqual(["public-light", "public-dark", "public-light"]);
  // From here on, any new report by the public page would stand out in the list.
  looks.length = 0;

  // The device is set to light again, so the dark look reported next comes from the incognito tab
  // alone.
  await app.getByRole("button", { name: "Menu" }).tap();
  await app.getByRole("button", { name: "Incognito" }).tap();
  await type(app, telling("private"));
  // The other page mustn't notice.
  await expect.poll(() => looks).toEqual(["private-dark"]);
});

test("a file that is dropped on the app doesn't take its place", async ({ app, host }) => {
  const file = path.join(host.folder, "letter.txt");
  await writeFile(file, "a letter");
  // The list stays in the page and is read through the handle. If the dropped file replaced the
  // app, the handle would die with the page and the last check would fail.
  const refusals = await app.evaluateHandle(() => {
    const heard: boolean[] = [];
    addEventListener("dragover", (event) => heard.push(event.defaultPrevented));
    return heard;
  });
  const input = await app.context().newCDPSession(app);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  // Sent through the devtools protocol, which can drag a real file from the disk over the page.
  const drag = (type: "dragEnter" | "dragOver" | "drop") =>
    input.send("Input.dispatchDragEvent", { type, x: 200, y: 300, data });
  await drag("dragEnter");
  // A busy page misses some of these. They go on as long as the file is held over it.
  await expect(async () => {
    await drag("dragOver");
    expect(await refusals.evaluate(([first]) => first)).toBe(true);
  }).toPass();
  await drag("drop");
  expect(await refusals.evaluate((all) => all.includes(false))).toBe(false);
});

test("two fingers enlarge a web page, and not the app around it", async ({ app, site }) => {
  const devtools = await app.context().newCDPSession(app);
  // Each number is the horizontal place of a finger at height 600, and its position in the list is
  // the finger's id, so the order must stay the same during a gesture. No numbers means that no
  // finger is left.
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...places: number[]) =>
    devtools.send("Input.dispatchTouchEvent", { type, touchPoints: places.map((x, id) => ({ x, y: 600, id })) });
  // The fingers start 40 pixels apart, at 180 and 220, and end 320 apart, at 40 and 360.
  const spread = async () => {
    await touch("touchStart", 180, 220);
    for (let way = 10; way < 150; way += 10) {
      await touch("touchMove", 180 - way, 220 + way);
      // Waits for a frame after each move, so that the moves come as a gradual gesture and not all
      // at once.
      await app.evaluate(() => new Promise(requestAnimationFrame));
    }
    await touch("touchEnd");
  };
  // The first gesture is made on the app itself, before any web page is open. The scale at the end
  // covers this one as well.
  await spread();
  await type(app, site.page("/map", `<script>visualViewport.onresize = () => fetch("/enlarged")</script>`));
  await expect(pageViewOf(app)).toBeVisible();
  await expect(async () => {
    await spread();
    expect(site.requests).toContain("/enlarged");
  }).toPass();
  expect(await app.evaluate(() => visualViewport!.scale)).toBe(1);
});
