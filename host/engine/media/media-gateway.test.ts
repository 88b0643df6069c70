import assert from "node:assert/strict";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { after, test } from "node:test";
import { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { MediaGateway } from "./media-gateway.node.ts";

const film = Buffer.from("0123456789");
const server = createServer((request, response) => {
  const { url = "", headers } = request;
  if (url === "/film.mp4") {
    if (headers.cookie !== "id=7" || headers.referer !== "https://page.example/") return response.writeHead(403).end();
    const start = Number(/bytes=(\d+)-/.exec(headers.range ?? "")?.[1] ?? 0);
    response.writeHead(headers.range ? 206 : 200, {
      etag: '"a"',
      "set-cookie": "secret=1",
      ...(headers.range && { "content-range": `bytes ${start}-9/10` }),
    });
    response.end(film.subarray(start));
  } else if (url === "/moved") response.writeHead(302, { location: "/film.mp4" }).end();
  else if (url === "/to-local") response.writeHead(302, { location: `http://127.0.0.1:${port}/film.mp4` }).end();
  else if (url === "/live.m3u8") {
    response.end('#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI="key"\n#EXTINF:2,\nfilm.mp4\n#EXTINF:2,\n');
  } else response.writeHead(404).end();
});
await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
const { port } = server.address() as AddressInfo;

// Public names, so that the rules for local addresses apply.
const names = { "media.example": `127.0.0.1:${port}` };
const http = new NodeHttpClient({ names });
const gateway = new MediaGateway(http);
after(async () => {
  await gateway.stop();
  await http.close();
  server.close();
});

function open(url: string) {
  return gateway.open({
    url,
    headers: { referer: "https://page.example/", host: "evil.example" },
    cookiesFor: async () => "id=7",
    userAgent: async () => "test",
  });
}

test("media are asked for as the page would, in parts, and only until the address is revoked", async () => {
  const address = (await open(`http://127.0.0.1:${port}/moved`))!;
  const part = await fetch(address, { headers: { range: "bytes=4-" } });
  assert.deepEqual([part.status, await part.text()], [206, "456789"]);
  assert.deepEqual([part.headers.get("content-range"), part.headers.get("etag")], ["bytes 4-9/10", '"a"']);
  assert.equal(part.headers.get("set-cookie"), null);
  assert.equal(gateway.revoke(address), true);
  assert.equal((await fetch(address)).status, 404);
  assert.equal(gateway.revoke(address), false);
  assert.equal(await open("file:///etc/passwd"), null);
});

test("the player's playlists lead through the gateway, those of downloads stay as they are", async () => {
  const address = (await open(`http://127.0.0.1:${port}/live.m3u8`))!;
  assert.match(await (await fetch(address)).text(), /\nfilm\.mp4\n/);
  const ranges: unknown[] = [];
  gateway.onRange = (url, start) => ranges.push([url, start]);
  const player = { headers: { "user-agent": "libmpv", range: "bytes=0-" } };
  const playlist = await (await fetch(address, { headers: { "user-agent": "libmpv" } })).text();
  const [, key, segment] = /URI="([^"]+)".*\n(http[^\n]+)\n/s.exec(playlist)!;
  assert.ok(key!.startsWith(new URL(address).origin));
  assert.equal(await (await fetch(segment!, player)).text(), "0123456789");
  assert.deepEqual(ranges.at(-1), [`http://127.0.0.1:${port}/film.mp4`, 0]);
});

test("a public server can't lead the gateway into this network", async () => {
  const address = (await open("http://media.example/to-local"))!;
  assert.equal((await fetch(address)).status, 403);
});

test("a request waits while its server can't be reached", async () => {
  const late = createServer((_, response) => response.end("late"));
  await new Promise<void>((resolve) => late.listen(0, "127.0.0.1", resolve));
  const latePort = (late.address() as AddressInfo).port;
  await new Promise((resolve) => late.close(resolve));
  const waiting = fetch((await open(`http://127.0.0.1:${latePort}/a`))!);
  await new Promise<void>((resolve) => late.listen(latePort, "127.0.0.1", resolve));
  assert.equal(await (await waiting).text(), "late");
  late.closeAllConnections();
  late.close();
});
