/*
 * Tests the feed from outside, by sending HTTP requests to a cloud started for each test. The
 * first test walks through the pages, then fetches the pictures and clips that the collected
 * replies name, and goes on to byte ranges and refused requests. The second checks which title a
 * search puts first and how many it holds back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type HttpHeaders, headerOf } from "../src/platform/http.ts";
import { openTestPlatform } from "../src/platform/test-platform.node.ts";
import colours from "./feed/colours.json" with { type: "json" };
import { catalogue } from "./feed-catalogue.ts";
import { TestCloud } from "./test-cloud.node.ts";

test("the feed serves every title with its picture and its clip, page by page, and nothing else", async (t) => {
  const cloud = await TestCloud.start(t);
  const { http } = openTestPlatform(t, { http: { cloud: cloud.place } });
  const get = async (url: string, headers: HttpHeaders = []) => {
    const response = await http.send({ method: "GET", url, headers });
    return { status: response.status, headers: response.headers, body: await response.bytes() };
  };
  // Parses the body whatever the status, so refusals must carry JSON too.
  const ask = async (path: string) => {
    const { status, body } = await get(`https://feed.nimbrel.example/feed/${path}`);
    return { status, reply: JSON.parse(new TextDecoder().decode(body)) };
  };

  const titles: { id: string; image: { url: string }; action: { kind: string; target: string } }[] = [];
  for (const channel of ["picks", "late"]) {
    // The empty string stands for the first page and sends no cursor at all; null from the server
    // ends the loop.
    for (let cursor = ""; cursor !== null; ) {
      const { reply } = await ask(`items?channel=${channel}&limit=18&lang=zh-CN${cursor && `&cursor=${cursor}`}`);
      titles.push(...reply.items);
      cursor = reply.next_cursor;
    }
  }
  // Both sides are sorted because channels have their own order. A title missing from both
  // channels, or listed twice, fails here.
  assert.deepEqual(titles.map(({ id }) => id).sort(), catalogue.map(({ id }) => id).sort());
  for (const { image, action } of titles) {
    assert.equal((await get(image.url)).status, 200, image.url);
    // Titles to read are skipped, since their target is an article and not a media file.
    if (action.kind === "play") assert.equal((await get(action.target)).status, 200, action.target);
  }

  const clip = titles.find(({ action }) => action.target.endsWith(".mp4"))!.action.target;
  const whole = (await get(clip)).body;
  // The three forms of a range: closed, open-ended, and counted from the end. HTTP includes the
  // last byte but subarray leaves it out, so 100-199 is compared with subarray(100, 200), and the
  // expected header has end - 1.
  for (const [range, start, end] of [
    ["bytes=100-199", 100, 200],
    [`bytes=${whole.length - 5}-`, whole.length - 5, whole.length],
    ["bytes=-7", whole.length - 7, whole.length],
  ] as const) {
    const part = await get(clip, [["Range", range]]);
    assert.deepEqual([part.status, part.body], [206, whole.subarray(start, end)]);
    assert.equal(headerOf(part.headers, "content-range"), `bytes ${start}-${end - 1}/${whole.length}`);
  }
  // Offsets start at 0, so a range beginning at the length lies just past the last byte.
  assert.equal((await get(clip, [["Range", `bytes=${whole.length}-`]])).status, 416);

  const media = "https://media.nimbrel.example/media/feed";
  // With the slash written as %2f, URL parsing does not fold the dots away as it would a plain
  // "../". The name "none.mp4" is well formed, so there it is the absent file that gives 404.
  for (const path of ["..%2f/feed.node.ts", "pictures/..%2f..%2ffeed.node.ts", "clips/none.mp4", "pictures/%00.webp"]) {
    assert.equal((await get(`${media}/${path}`)).status, 404, path);
  }
  // 1e9 is read as a whole number, so it is the upper bound of 100 that refuses it.
  for (const path of ["items?channel=none", "items?channel=picks&cursor=x", "search?q=a&limit=1e9"]) {
    assert.equal((await ask(path)).status, 400, path);
  }
});

test("titles are found by what somebody says of them, and by the colours of a picture", async (t) => {
  const cloud = await TestCloud.start(t);
  const { http } = openTestPlatform(t, { http: { cloud: cloud.place } });
  const search = async (query: Readonly<Record<string, string>>) => {
    const url = `https://media.nimbrel.example/media/search?${new URLSearchParams({ lang: "en", ...query })}`;
    const response = await http.send({ method: "GET", url, headers: [] });
    const reply = JSON.parse(new TextDecoder().decode(await response.bytes()));
    // A success is cut down to the first id, or null without items, and the hidden count; a
    // failure is just its status.
    return response.status === 200 ? [reply.items[0]?.id ?? null, reply.hidden] : response.status;
  };
  const cover = colours.cat[0]!.match(/.{6}/g)!;
  // Takes the cover as 8 rows of 8 colours and turns it a quarter clockwise: place 0 gets colour
  // 56 (bottom left) and place 7 gets colour 0 (top left). The turned cover must still find its
  // title.
  const turned = cover.map((_, i) => cover[(7 - (i % 8)) * 8 + Math.floor(i / 8)]).join("");
  // The same question appears with and without adult=1: first nothing is shown and one is hidden,
  // then that title is shown and none is hidden. The last question is one character too long.
  for (const [query, expected] of [
    [{ q: "a mystery by the sea" }, ["lighthouse", 0]],
    [{ q: "a comedy" }, ["upstairs-tuba", 1]],
    [{ q: "a comedy for children" }, ["goose-mayor", 0]],
    [{ q: "midnight open mic" }, [null, 1]],
    [{ q: "midnight open mic", adult: "1" }, ["late-stage", 0]],
    [{ colours: turned }, ["rooftop-cats", 0]],
    [{ colours: "red" }, 400],
    [{ q: "a".repeat(501) }, 400],
  ] as const) {
    assert.deepEqual(await search(query), expected, JSON.stringify(query));
  }
});
