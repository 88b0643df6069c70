/*
 * Drives the app against a local site whose pages send what they read back to that site as
 * requests. The list of requests is thus the evidence for which device values or cookies a page
 * was given, whatever the app itself claims. The tests change settings through the shield's panel,
 * the overview or the settings file, and then wait for the next report. Where an earlier report
 * could pass for a new one, the list is emptied or its length is checked.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, pageViewOf, searchFieldOf, test } from "./app.ts";

test("a site finds a common phone, is counted, and sees the real device once it is allowed", async ({
  app,
  host,
  site,
}) => {
  const page = site.page(
    "/curious",
    `<title>Curious</title><script>fetch("/told?" + [navigator.hardwareConcurrency, navigator.deviceMemory, screen.height])</script>`,
  );
  const told = () => site.requests.filter((request) => request.startsWith("/told")).at(-1);
  const file = (name: string) => path.join(host.dataFolder, "support/armor", name);
  // A file that isn't there yet counts as empty statistics, so polling goes on until the app has
  // written it.
  const readStats = async () => JSON.parse(await readFile(file("armor_stats.json"), "utf8").catch(() => "{}"));

  await searchFieldOf(app).fill(page);
  await app.keyboard.press("Enter");
  await expect.poll(told).toBe("/told?8,4,915");
  // Processor count and memory are both counted as "hw", hence 2, while the screen height is the
  // single "screen" read.
  await expect.poll(async () => (await readStats()).siteReads?.["127.0.0.1"]).toEqual({ screen: 1, hw: 2 });

  await host.stop();
  const settings = { schema: 1, level: "standard", allow: ["127.0.0.1"] };
  // Written while the host is stopped, so that the next start is what picks the settings up.
  await writeFile(file("armor.json"), JSON.stringify(settings));
  await host.startAgain();
  await app.goto(host.address);
  // The tab comes back, and its page with it.
  await expect.poll(told).not.toBe("/told?8,4,915");
});

test("the shield tells what a site has read, and lets it through", async ({ app, site }) => {
  const page = site.page(
    "/curious",
    `<title>Curious</title><script>fetch("/told?" + [navigator.hardwareConcurrency, screen.height])</script>`,
  );
  // Keeps every report and not just the last, because the number of loads matters below.
  const told = () => site.requests.filter((request) => request.startsWith("/told"));
  await searchFieldOf(app).fill(page);
  await app.keyboard.press("Enter");

  const shield = (label: string) => app.getByRole("button", { name: label, exact: true });
  await shield("This site read 2 items").click();
  const panel = app.getByRole("dialog");
  // This page reads one hardware value, not two as in the test before, so each row says 1x and the
  // button says 2 items.
  await expect(panel.getByRole("listitem")).toHaveText([/^Screen1xUnified$/, /^Hardware1xUnified$/]);
  await panel.getByRole("switch", { name: "Allow this site" }).click();
  await expect(panel).toContainText("127.0.0.1 reads real values");

  await panel.getByRole("button", { name: "Open overview" }).click();
  await expect(app.getByRole("region", { name: "Allowed sites" })).toContainText("127.0.0.1");
  // Choosing another identity and cancelling must leave the old choice in place.
  await app.getByRole("radio", { name: "Real device" }).click();
  await app.getByRole("button", { name: "Cancel" }).click();
  await expect(app.getByRole("radio", { name: "Auto" })).toBeChecked();
  await app.getByRole("button", { name: "Back" }).click();

  await expect(shield("This site is unprotected")).toBeVisible();
  // Allowing the site doesn't load the page anew by itself: there is still the one report with the
  // made-up values.
  expect(told()).toEqual(["/told?8,915"]);
  await app.getByRole("button", { name: "Reload" }).click();
  await expect.poll(() => told().length).toBe(2);
  expect(told()[1]).not.toBe("/told?8,915");
});

test("one is signed in as oneself, and as somebody else with a fixed identity, over a restart, too", async ({
  app,
  host,
  site,
}) => {
  /** The cookie that the site gives to browsers without one. */
  let newcomer = "me";
  // The handler looks at newcomer on each request, so a new value holds for whichever browser
  // identity comes next without a cookie.
  const page = site.page("/", ({ headers }, response) => {
    // A browser that already sends a cookie keeps it, so the report shows which identity's cookies
    // the page runs with. Max-Age makes the cookie outlive the session, which the restart below
    // needs.
    const cookie = headers.cookie ? {} : { "set-cookie": `${newcomer}; Max-Age=9999` };
    response.writeHead(200, { "content-type": "text/html", ...cookie });
    response.end(`<title>Mail</title><script>fetch("/told?" + document.cookie)</script>`);
  });
  const told = () => site.requests.filter((request) => request.startsWith("/told")).at(-1);
  // Starts and ends on the web page, so it can be called again. It counts on the site being
  // protected, since the button is found by that name.
  const choose = async (identity: string) => {
    await app.getByRole("button", { name: "This site is protected" }).click();
    await app.getByRole("dialog").getByRole("button", { name: "Open overview" }).click();
    await app.getByRole("radio", { name: identity }).click();
    await app.getByRole("button", { name: "Back" }).click();
  };
  await searchFieldOf(app).fill(page);
  await app.keyboard.press("Enter");
  await expect.poll(told).toBe("/told?me");

  // Set before the switch, because choosing the identity loads the page again at once.
  newcomer = "colleague";
  await choose("Fixed");
  await expect(app.getByText("Sites don't know you with this identity yet")).toBeVisible();
  await expect.poll(told).toBe("/told?colleague");

  // Would turn up in the report if the fixed identity had lost its cookie in the restart.
  newcomer = "stranger";
  await host.stop();
  // Without this, the report from before the restart would satisfy the check that follows.
  site.requests.length = 0;
  await host.startAgain();
  await app.goto(host.address);
  await expect.poll(told).toBe("/told?colleague");
  await choose("Auto");
  // The first identity still has its own cookie, neither replaced by "colleague" nor lost while
  // the other was in use.
  await expect.poll(told).toBe("/told?me");
});

test("who has written something in any tab is asked before another identity loads all pages anew", async ({
  app,
  site,
}) => {
  // Reports its loading, each change of the text and each attempt to leave it. Returning false
  // from onbeforeunload makes the browser ask before it unloads the page.
  const shop = site.page(
    "/shop",
    `<!doctype html><title>Shop</title><meta name="viewport" content="width=device-width"><body style="margin: 0">
      <textarea style="width: 100%; height: 400px" oninput="fetch('/typed?' + this.value)"></textarea><script>
        fetch("/loaded");
        onbeforeunload = () => { fetch("/leaving"); return false };
      </script>`,
  );
  const count = (path: string) => site.requests.filter((request) => request.startsWith(path)).length;
  await searchFieldOf(app).fill(shop);
  await app.keyboard.press("Enter");
  // Clicks until the app's own input element has the focus with a text keyboard, which shows that
  // the tap has reached the text area. Typing earlier could lose letters.
  await expect(async () => {
    await pageViewOf(app).click({ position: { x: 100, y: 100 } });
    const keyboard = app.getByLabel("Web page").and(app.locator(":focus"));
    await expect(keyboard).toHaveAttribute("inputmode", "text", { timeout: 1000 });
  }).toPass();
  await app.keyboard.type("a letter");
  await expect.poll(() => count("/typed?a%20letter")).toBe(1);
  // The text is left behind in a background tab, so the question further down can't be about the
  // page in front.
  await app.getByRole("button", { name: "Tabs" }).click();
  await app.getByRole("button", { name: "New tab", exact: true }).click();

  await searchFieldOf(app).fill(site.page("/other", "<title>Other</title>"));
  await app.keyboard.press("Enter");
  await app.getByRole("button", { name: "This site is protected" }).click();
  await app.getByRole("dialog").getByRole("button", { name: "Open overview" }).click();
  const choose = (identity: string) => app.getByRole("radio", { name: identity }).click();
  const isAsked = () => expect(app.getByRole("alertdialog")).toContainText("what you have typed there is lost");
  // Both clicks happen in one call inside the page, with no time in between for the app to show
  // its dialog.
  await app.getByRole("radio", { name: "Fixed" }).evaluate((choice: HTMLElement) => {
    // An impatient person is asked once, too.
    choice.click();
    choice.click();
  });
  await isAsked();
  await app.getByRole("button", { name: "Stay" }).click();
  // A second question, caused by the second click, would still be open here.
  await expect(app.getByRole("alertdialog")).toBeHidden();
  await expect(app.getByRole("radio", { name: "Auto" })).toBeChecked();
  // The person is asked before any page is: the shop has neither been told to leave nor been
  // loaded again.
  expect([count("/leaving"), count("/loaded")]).toEqual([0, 1]);

  await choose("Fixed");
  await app.getByRole("button", { name: "Leave" }).click();
  await expect(app.getByRole("radio", { name: "Fixed" })).toBeChecked();
  // Nothing is left to be lost.
  await choose("Auto");
  await expect(app.getByRole("radio", { name: "Auto" })).toBeChecked();
});
