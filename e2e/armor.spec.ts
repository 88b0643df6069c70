import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, searchFieldOf, test } from "./app.ts";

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
  const readStats = async () => JSON.parse(await readFile(file("armor_stats.json"), "utf8").catch(() => "{}"));

  await searchFieldOf(app).fill(page);
  await app.keyboard.press("Enter");
  await expect.poll(told).toBe("/told?8,4,915");
  await expect.poll(async () => (await readStats()).siteReads?.["127.0.0.1"]).toEqual({ screen: 1, hw: 2 });

  await host.stop();
  const settings = { schema: 1, level: "standard", allow: ["127.0.0.1"] };
  await writeFile(file("armor.json"), JSON.stringify(settings));
  await host.startAgain();
  await app.goto(host.address);
  // The tab comes back, and its page with it.
  await expect.poll(told).not.toBe("/told?8,4,915");
});
