/*
 * Checks that the app stays honest when something breaks: a setting that can't be written, and a
 * host stopped right after a page was opened.
 */
import path from "node:path";
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import { expect, test } from "./app.ts";

test("a setting that can't be stored says so and goes back", async ({ app, host }) => {
  await app.getByRole("button", { name: "Menu" }).click();
  const file = path.join(host.dataFolder, "support", "nimbrel.sqlite");
  const database = openDatabaseFile(file, path.join(host.dataFolder, "temporary"));
  // The file is opened a second time beside the running host, and its table is taken away, so that
  // the next attempt to store a setting fails.
  database.exec("DROP TABLE settings_entries");
  database.close();

  const images = app.getByRole("switch", { name: "No images" });
  await images.click();
  await expect(app.getByRole("alert")).toHaveText(/didn't work/);
  await expect(images).not.toBeChecked();
});

test("a page that has just come is there again after Ctrl+C", async ({ app, host, site }) => {
  await host.openElsewhere(site.page("/aurora", "<title>Aurora forecast</title>"));
  const addressBar = app.getByRole("button", { name: "Address bar: 127.0.0.1" });
  await expect(addressBar).toBeVisible();
  // SIGINT is what Ctrl+C sends. There is no wait for idleness before it, as the page that has
  // just come must be kept even so.
  await host.stop("SIGINT");
  await host.startAgain();
  await app.goto(host.address);
  await expect(addressBar).toBeVisible();
});
