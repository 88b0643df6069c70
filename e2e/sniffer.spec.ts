/*
 * Serves a page with a trailer and a film in two qualities, and checks that the app finds both,
 * estimates the size and downloads only the chosen quality. The site's record of requests tells at
 * the end which segments were really fetched.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { ffmpeg, testPictures, testTone, usualCodecs } from "../src/downloads/remux/test-streams.node.ts";
import { expect, searchFieldOf, test } from "./app.ts";

test.use({ hasTouch: true });

test("a film is found while its page plays it, and loaded in the quality that the person wants", async ({
  app,
  host,
  site,
}) => {
  const folder = await mkdtemp(path.join(os.tmpdir(), "nimbrel-film-"));
  const segment = path.join(folder, "segment.ts");
  await ffmpeg(...testPictures, ...testTone, "-t", "1", ...usualCodecs, segment);
  const film = await readFile(segment);
  await rm(folder, { recursive: true });

  const qualities = [
    ["high", "BANDWIDTH=8000000,RESOLUTION=1920x1080"],
    ["low", "BANDWIDTH=800000,RESOLUTION=640x360"],
  ] as const;
  for (const [name] of qualities) {
    // Each list claims 60 seconds although the segment lasts one: the size shown is worked out
    // from the list, not from the file.
    site.page(`/${name}.m3u8`, `#EXTM3U\n#EXTINF:60,\n${name}.ts\n#EXT-X-ENDLIST`);
    site.page(`/${name}.ts`, (_, response) => response.end(film));
  }
  const list = qualities.map(([name, facts]) => `#EXT-X-STREAM-INF:${facts}\n${name}.m3u8`).join("\n");
  site.page("/film.m3u8", `#EXTM3U\n${list}`);
  site.page("/trailer.mp4", (_, response) => {
    response.writeHead(200, { "Content-Type": "video/mp4" }).end(Buffer.alloc(400_000));
  });
  // The page asks for the main list and then for one of its qualities, as a player would. With the
  // trailer that makes three addresses, but two videos.
  const script = `fetch("/film.m3u8").then(() => fetch("/high.m3u8"))`;
  const page = site.page(
    "/watch",
    `<title>A night</title><video src="/trailer.mp4"></video><script>${script}</script>`,
  );

  await searchFieldOf(app).fill(page);
  await app.keyboard.press("Enter");
  await app.getByRole("button", { name: "2 videos found" }).tap();
  const found = app.getByRole("region", { name: "A night" });
  // 8,000,000 bits a second for 60 seconds are 60,000,000 bytes, or about 57 MB at 1,048,576 bytes
  // each.
  await expect(found.getByRole("button", { name: "Download" })).toHaveText("Download  ~57 MB");
  await found.getByRole("radio", { name: "360P" }).check();
  await found.getByRole("button", { name: "Download" }).tap();
  await expect(app.getByText("Downloading A night")).toBeVisible();
  await expect.poll(() => readdir(path.join(host.dataFolder, "support/downloads/state"))).toContain("A night.mp4");
  // Checked only once the finished film is in the folder, so the absence of the high segment means
  // something.
  expect(site.requests).toContain("/low.ts");
  expect(site.requests).not.toContain("/high.ts");
});
