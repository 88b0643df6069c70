/*
 * Lets web pages ask, open windows, fail and be reloaded, and checks how the app presents this to
 * the person. The pages report their answers and loads as requests to a local site, so a test can
 * tell what a page was told from what the app shows. Further tests go through the menu and the tab
 * overview, where buttons pressed twice in a row must act once.
 */
import type { Locator, Page } from "@playwright/test";
import { expect, searchFieldOf, tapPageUntil, test } from "./app.ts";

test.use({ hasTouch: true });

const head = '<meta name="viewport" content="width=device-width"><body>';

async function open(app: Page, url: string): Promise<void> {
  await searchFieldOf(app).fill(url);
  await app.keyboard.press("Enter");
}

/**
 * A dialog that has been answered is still on its way out when the next one opens. Nobody answers that as fast as a
 * test, whose taps would count as one double tap: clicks never do.
 */
const press = (app: Page, name: string) => app.getByRole("button", { name, exact: true }).last().click();

/** Two taps that come before the app has done anything, as on a slow phone. */
function pressTwice(button: Locator): Promise<void> {
  // Both clicks run in one call inside the page, so the app can't draw anything between them.
  return button.evaluate((element: HTMLElement) => {
    element.click();
    element.click();
  });
}

test("a page's questions come as dialogs with its name, but only while it is in front", async ({ app, site }) => {
  // A tap leads through an alert, a confirmation, a prompt and a request for the camera, each
  // waiting for the answer to the one before. Half a second after losing the focus or being
  // hidden, the page asks once more.
  const questions = `${head}<script>
    const tell = (...answers) => fetch("/answers?" + answers.map(String).join("+"));
    onclick = () => {
      alert("Ready?");
      tell(confirm("Sure?"), prompt("Your name?", "Ada "));
      navigator.mediaDevices.getUserMedia({ video: true }).catch(() => tell("no", "camera"));
    };
    onblur = () => setTimeout(() => tell("hidden", confirm("Still there?")), 500);
    document.onvisibilitychange = () => document.hidden && onblur();
  </script>`;
  await open(app, site.page("/questions", questions));
  await tapPageUntil(app, app.getByRole("alertdialog", { name: "127.0.0.1 says" }).getByText("Ready?"));
  await press(app, "OK");
  await expect(app.getByText("Sure?")).toBeVisible();
  await press(app, "OK");
  await expect(app.getByLabel("Your name?")).toHaveValue("Ada ");
  // Typed without clearing the field. The answer "Bo L" therefore also shows that the suggested
  // "Ada " was selected and got replaced.
  await app.getByLabel("Your name?").pressSequentially("Bo L");
  await press(app, "OK");
  await expect.poll(() => site.requests).toContain("/answers?true+Bo%20L");
  await expect(app.getByText("127.0.0.1 wants to use your camera")).toBeVisible();
  await press(app, "Block");
  await expect.poll(() => site.requests).toContain("/answers?no+camera");

  await press(app, "Home");
  // The question of the hidden page is answered with false on the person's behalf, and no dialog
  // appears over the new-tab page.
  await expect.poll(() => site.requests).toContain("/answers?hidden+false");
  await expect(app.getByRole("alertdialog")).toBeHidden();
});

test("who signs in through a window that a page opens is led back to the page", async ({ app, site }) => {
  const signIn = site.page(
    "/sign-in",
    `${head}<script>
    onclick = () => { opener.postMessage("Ada", "*"); window.close(); };
  </script>`,
  );
  const shop = site.page(
    "/shop",
    `${head}<script>
    onclick = () => open("${signIn.replace("127.0.0.1", "localhost")}", "sign-in", "width=300,height=400");
    onmessage = ({ data }) => fetch("/welcome?" + data);
  </script>`,
  );
  await open(app, shop);
  // First the shop is tapped until the sign-in page is in front, then that page until it has
  // closed itself and the shop is back.
  for (const host of ["localhost", "127.0.0.1"])
    await tapPageUntil(app, app.getByRole("button", { name: `Address bar: ${host}` }));
  await expect(app.getByRole("button", { name: "Tabs" })).toHaveText("1");
  // The message has reached the page that opened the window, so the shop was kept alive meanwhile.
  await expect.poll(() => site.requests).toContain("/welcome?Ada");
});

test("a page that can't be opened says why and loads when its site is back", async ({ app, site }) => {
  let isBroken = true;
  const url = site.page("/shaky", (_, response) => {
    // Closing the connection without a single byte is what the browser reports as an empty
    // response.
    if (isBroken) response.destroy();
    else response.end(`${head}Here it is`);
  });
  await open(app, url);
  await expect(app.getByText("This page can't be opened")).toBeVisible();
  // The error may be shown by its name or by its number, 324.
  await expect(app.getByText("ERR_EMPTY_RESPONSE").or(app.getByText("ERR_324"))).toBeVisible();
  isBroken = false;
  await press(app, "Reload");
  await expect(app.getByText("This page can't be opened")).toBeHidden();
});

test("the menu bookmarks the page and changes how it is shown", async ({ app, site }) => {
  const agents: string[] = [];
  const url = site.page("/page", ({ headers }, response) => {
    // Adds one entry per load, so the list tells both how often the page was loaded and as which
    // kind of device.
    agents.push(/Mobile/.test(headers["user-agent"]!) ? "phone" : "desktop");
    response.setHeader("Content-Type", "text/html").end(`${head}<title>A page</title><img src="/picture">`);
  });
  await open(app, url);
  await expect.poll(() => site.requests).toContain("/picture");
  await press(app, "Menu");
  await press(app, "Bookmark");
  await expect(app.getByText("Bookmarked")).toBeVisible();
  // The second click mustn't open another menu or close the first: the check at the end wants no
  // dialog left after a single Escape.
  await pressTwice(app.getByRole("button", { name: "Menu" }));
  await expect(app.getByRole("button", { name: "Remove bookmark" })).toBeVisible();
  // The picture was fetched on the first load. Forgetting that lets the later check speak for the
  // two loads without images.
  site.requests.length = 0;
  await app.getByRole("switch", { name: "No images" }).last().tap();
  // Switching images off loads the page a second time, still as a phone. The switch after it
  // causes the third load.
  await expect.poll(() => agents).toEqual(["phone", "phone"]);
  await app.getByRole("switch", { name: "Desktop site" }).last().tap();
  await expect.poll(() => agents).toEqual(["phone", "phone", "desktop"]);
  expect(site.requests).not.toContain("/picture");
  await app.keyboard.press("Escape");
  await expect(app.getByRole("dialog")).toHaveCount(0);
});

test("tabs are found, closed, brought back and kept apart from private ones", async ({ app, site }) => {
  for (const name of ["Apples", "Bread", "Cheese"]) {
    // Reports when the page comes to the front again, which is different from being loaded again.
    const script = `document.onvisibilitychange = () => document.hidden || fetch("/again?${name}")`;
    await open(app, site.page(`/${name}`, `${head}<title>${name}</title><script>${script}</script>`));
    await expect.poll(() => site.requests).toContain(`/${name}`);
    if (name !== "Cheese") await press(app, "Home");
  }
  const card = (name: string) => app.getByRole("button", { name, exact: true });
  await app.getByRole("button", { name: "Tabs" }).tap();
  await expect(card("Cheese")).toBeVisible();
  // The slash occurs in the address and not in the title, so this finds the tab by its address,
  // whatever the case of the letters.
  await app.getByRole("searchbox").fill("/brEAD");
  await expect(card("Cheese")).toBeHidden();
  await press(app, "Close: Bread");
  await expect(app.getByText("No matching tabs")).toBeVisible();
  await press(app, "Undo");
  // The visit from the start of the test must not be mistaken for a new load.
  site.requests.length = 0;
  await card("Bread").tap();
  await expect.poll(() => site.requests).toContain("/again?Bread");
  // The page that was closed and brought back is the same one, still running: it became visible
  // without being requested again.
  expect(site.requests).not.toContain("/Bread");
  await app.getByRole("button", { name: "Tabs" }).tap();

  // Pushed aside, and taken from the list of closed ones.
  const box = (await card("Apples").boundingBox())!;
  // The whole gesture is repeated if the card is still there after two seconds.
  await expect(async () => {
    await app.mouse.move(box.x + 20, box.y + 100);
    await app.mouse.down();
    // On a busy machine this may come so late that it counts as the end of a long press.
    await app.mouse.move(box.x + box.width, box.y + 100, { steps: 5 });
    await app.mouse.up();
    await expect(card("Apples")).toBeHidden({ timeout: 2000 });
  }).toPass();
  // Apples is the one closed tab. Bread isn't counted any more, since closing it was undone.
  await press(app, "Recently closed · 1");
  await app.getByRole("button", { name: /^Apples http/ }).tap();
  await app.getByRole("button", { name: "Tabs" }).tap();
  await expect(card("Apples")).toBeVisible();
  await app.getByRole("tab", { name: "Incognito · 0" }).tap();
  await expect(app.getByText("No history")).toBeVisible();
  await pressTwice(app.getByRole("button", { name: "New incognito tab" }).first());
  await app.getByRole("button", { name: "Tabs" }).tap();
  // Two quick clicks have opened a single tab, and the overview opens on the incognito side, as
  // that is where the person was.
  await expect(app.getByRole("tab", { name: "Incognito · 1" })).toHaveAttribute("aria-selected", "true");
  await expect(card("Bread")).toBeHidden();
});
