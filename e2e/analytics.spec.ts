/*
 * Checks what the app reports about its use, and when: nothing before consent, searches once each,
 * and none that were cleared or made in private. The tests compare two places, the events that
 * reached the cloud and the file in the host's data folder where unsent ones wait. Making the
 * cloud refuse reports keeps events in that file long enough to look at them.
 */
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "@playwright/test";
import type { TestCloud } from "../cloud/test-cloud.node.ts";
import { expect, searchFieldOf, test, untilIdle } from "./app.ts";

test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

const BATCH = "/reports/api/eventTracking/batchReport.json";

async function search(app: Page, words: string): Promise<void> {
  await searchFieldOf(app).fill(words);
  await searchFieldOf(app).press("Enter");
}

/**
 * Events of other kinds become an empty list, which flatMap drops: an install followed by a search
 * for "red fox" gives just ["red fox"].
 */
const searchesOf = (cloud: TestCloud) =>
  cloud.reportedEvents().flatMap(({ event, payload }) => (event === "keyword_search" ? payload.keyword : []));

test.describe("somebody new", () => {
  test.use({ newcomer: true });

  test("is reported only once they have agreed, and then to the last thing they do", async ({ app, host, cloud }) => {
    const documents = path.join(host.dataFolder, "documents");
    await app.getByRole("button", { name: "Agree and continue" }).waitFor();
    // Gives the page time to do what it has put off, so that an early report would show up in the
    // check below.
    await untilIdle(app);
    const isReport = (request: string) => /analytics|reports/.test(request);
    expect([cloud.requests.filter(isReport), await readdir(documents)]).toEqual([[], []]);

    await app.getByRole("button", { name: "Agree and continue" }).tap();
    await app.getByRole("button", { name: "Skip" }).tap();
    await expect.poll(() => cloud.reportedEvents().map(({ event }) => event)).toContain("app_install");
    await search(app, "red fox");
    await untilIdle(app);
    // A busy browser waits half a second for a page that it closes, and as long as it takes for one that it loads again.
    await app.reload();
    const endings = () => cloud.reportedEvents().map(({ payload }) => payload.lifecycle_event_key);
    await expect.poll(endings).toContain("terminate");
    // The whole list is compared, so a search that was lost in the reload or reported twice fails
    // the test.
    expect(searchesOf(cloud)).toEqual(["red fox"]);
  });
});

test("searches that haven't left yet go with the history, and private ones are never kept", async ({
  app,
  host,
  cloud,
}) => {
  // No count is given, so reports are refused until the null further down lifts this.
  cloud.fail(BATCH, { status: 503 });
  // A file that doesn't exist yet reads as empty, which lets the polls below go on instead of
  // failing.
  const kept = () => readFile(path.join(host.dataFolder, "documents/vexel_events_cache.jsonl"), "utf8").catch(() => "");
  // Nothing is reported before the library is ready.
  await expect.poll(kept).toContain("sdk_init");
  await search(app, "red fox");
  await expect.poll(kept).toContain("red fox");

  await app.getByRole("button", { name: /^Tabs/ }).tap();
  await app.getByRole("tab", { name: /^Incognito/ }).tap();
  await app.getByRole("button", { name: "New incognito tab", exact: true }).last().tap();
  await search(app, "white whale");
  await app.getByRole("button", { name: /^Tabs/ }).tap();
  await app.getByRole("tab", { name: /^Tabs/ }).tap();
  await app.getByRole("button", { name: "New tab", exact: true }).last().tap();

  await app.getByRole("button", { name: "Menu", exact: true }).tap();
  await app.getByRole("dialog").getByRole("button", { name: "Settings" }).tap();
  await app.getByRole("button", { name: "Clear browsing data" }).tap();
  await app.getByRole("button", { name: "Clear data", exact: true }).tap();
  await expect(app.getByText("Browsing data cleared")).toBeVisible();
  // Other events have to survive the clearing. This also shows that the next check isn't passed
  // merely because the file is empty.
  expect(await kept()).toContain("sdk_init");
  expect(await kept()).not.toMatch(/red fox|white whale|keyword_search/);
  cloud.fail(BATCH, null);
  // After a few tries in vain the next one comes a minute later.
  await expect.poll(() => cloud.reportedEvents().length, { timeout: 120_000 }).toBeGreaterThan(0);
  // Checked only after some events have arrived, since an empty list would prove nothing before
  // that.
  expect(searchesOf(cloud)).toEqual([]);
});
