/*
 * Works on the home page in a wide window: its shortcuts, its search field and the layouts that
 * the cloud or the stored settings give it. Most tests stop the host, change its settings and
 * start it again before they open the page, so that it begins in a known state. What a search or a
 * tile leads to is read from the site's requests or from what is in view.
 */
import { expect, pageViewOf, searchFieldOf, test, untilIdle } from "./app.ts";

test.use({ viewport: { width: 1000, height: 800 } });

test("shortcuts are arranged, removed, brought back and added, and stay so", async ({ app, host, site }) => {
  const shortcuts = app.getByRole("list", { name: "Shortcuts" });
  const tile = (name: string) => shortcuts.getByRole("button", { name, exact: true });
  const button = (name: string) => app.getByRole("button", { name, exact: true });
  // The right click begins the arranging, in which the arrow key moves the tile one place to the
  // left.
  await tile("Wikipedia").click({ button: "right" });
  await tile("Wikipedia").press("ArrowLeft");
  await button("Delete GitHub").click();
  await button("Delete Bilibili").click();
  // A deleted shortcut is offered again under its plain name. Taken back, it stands at the end, no
  // longer at its old place.
  await button("GitHub").click();
  await button("Done").click();
  await tile("Add").click();
  await app.getByRole("textbox", { name: "Address", exact: true }).fill(site.page("/mill", "<h1>The mill</h1>"));
  await app.getByRole("textbox", { name: "Name (optional)" }).fill("Mill");
  await button("OK").click();
  const names = ["Check-in", "Downloads", "Wikipedia", "History", "OpenStreetMap", "GitHub", "Mill", "Add"];
  // Compares number and order, too: Bilibili has to be missing, and "Add" stays behind the new
  // tile.
  await expect(shortcuts.getByRole("listitem")).toHaveText(names.map((name) => new RegExp(`${name}$`)));

  // The host is stopped only when the page has nothing more to send, or the last change might not
  // be stored.
  await untilIdle(app);
  await host.stop();
  await host.startAgain();
  await app.goto(host.address);
  await expect(shortcuts.getByRole("listitem")).toHaveText(names.map((name) => new RegExp(`${name}$`)));
  await tile("Mill").click();
  await expect(pageViewOf(app)).toBeVisible();
  await expect.poll(() => site.requests).toContain("/mill");
});

test("searches go to the person's own engine, and are offered again outside of incognito", async ({
  page: app,
  host,
  site,
}) => {
  // The engine's id is what `search_engine` refers to, and `{q}` is where the words go: "old
  // mills" arrives as "old+mills".
  const engine = { id: "u_own1", name: "Own", url: `${site.page("/find", "<h1>Found</h1>")}?q={q}` };
  await host.stop();
  host.changeSettings({ search_custom_engines: JSON.stringify([engine]), search_engine: engine.id });
  await host.startAgain();
  await app.goto(host.address);
  await searchFieldOf(app).fill("old mills");
  await app.keyboard.press("Enter");
  // Counted instead of looked up, since the same search is made twice and the second one must
  // reach the site as well.
  const searches = () => site.requests.filter((request) => request === "/find?q=old+mills").length;
  await expect.poll(searches).toBe(1);
  await app.getByRole("button", { name: "Home" }).click();
  await searchFieldOf(app).click();
  await app.getByRole("region", { name: "Recent" }).getByRole("button", { name: "old mills" }).click();
  await expect.poll(searches).toBe(2);

  await app.getByRole("button", { name: "Menu" }).click();
  await app.getByRole("button", { name: "Incognito" }).click();
  await searchFieldOf(app).fill("x");
  // First "x" must bring its suggestion and then lose it again. That proves that the list has
  // followed the emptied field, so the missing "old mills" isn't merely late.
  await expect(app.getByText('Search "x"')).toBeVisible();
  await searchFieldOf(app).fill("");
  await expect(app.getByText('Search "x"')).toBeHidden();
  await expect(app.getByText("old mills"), "nobody shall see that in incognito").toBeHidden();
});

test("whatever the servers make of the home page, addresses can be typed", async ({ page: app, host, cloud, site }) => {
  // A module of an unknown kind and none for searching, given both by the cloud and by the stored
  // settings, so neither can make up for the other.
  const layout = JSON.stringify({ layout: "immersive", modules: [{ kind: "casino" }] });
  cloud.fail("/api/v1/home/config", { body: layout });
  await host.stop();
  host.changeSettings({ home_config: layout });
  await host.startAgain();
  await app.goto(host.address);
  // Without a search module, the address bar is the way that must remain.
  await app.getByRole("textbox", { name: "Address bar" }).fill(site.page("/mill", "<h1>The mill</h1>"));
  await app.keyboard.press("Enter");
  await expect.poll(() => site.requests).toContain("/mill");
});

test("a channel's tile leads to it on the home page, or to a page of its own; Home leads to the top", async ({
  page: app,
  host,
  cloud,
}) => {
  // Movies is among the feed's channels and Food isn't. This makes the difference between the two
  // tiles: "Films" leads down the home page, "Kitchen" opens a page of its own.
  const feed = { kind: "feed", source: "brand", channels: [{ id: "picks" }, { id: "movies" }] };
  const layout = JSON.stringify({ layout: "immersive", modules: [{ kind: "search" }, { kind: "sites" }, feed] });
  cloud.fail("/api/v1/home/config", { body: layout });
  const added = [
    { id: "user:1", title: "Films", target: "page:feed/movies" },
    { id: "user:2", title: "Kitchen", target: "page:feed/food" },
  ];
  await host.stop();
  host.changeSettings({ home_config: layout, home_entry_edits: JSON.stringify({ added }) });
  await host.startAgain();
  await app.goto(host.address);
  const tile = (name: string) => app.getByRole("list", { name: "Shortcuts" }).getByRole("button", { name });
  await tile("Kitchen").click();
  await expect(app.getByRole("heading", { name: "Food" })).toBeVisible();
  await expect(app.getByRole("button", { name: /^Noodle Alley/ }).last()).toBeVisible();
  await app.getByRole("button", { name: "Back" }).last().click();

  await tile("Films").click();
  await expect(app.getByRole("heading", { name: "Movies" })).toBeInViewport();
  // The heading alone could have been in view from the start; the search field out of sight shows
  // that the page has scrolled.
  await expect(searchFieldOf(app)).not.toBeInViewport();
  await app.getByRole("button", { name: "Home" }).click();
  await expect(searchFieldOf(app)).toBeInViewport();
});
