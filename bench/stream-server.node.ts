import { execFile } from "node:child_process";
import { readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { promisify } from "node:util";

const LATENCY_MS = 50;
const BYTES_A_SECOND = 10_000_000;

/**
 * Serves an encrypted stream of some 60 MB as a server far away would: each answer takes its time, and each connection
 * has a limit. The second argument is the folder for the stream; the first message to the parent tells where it is.
 */
const [, , folder] = process.argv as [string, string, string];
const place = (name: string) => path.join(folder, name);
await writeFile(place("key"), "a secret of 16 b");
await writeFile(place("key-info"), `key\n${place("key")}\n`);
await promisify(execFile)("ffmpeg", [
  "-v",
  "error",
  "-f",
  "lavfi",
  "-i",
  "testsrc2=s=1280x720:r=30,noise=alls=20:allf=t",
  "-f",
  "lavfi",
  "-i",
  "sine=r=48000",
  "-t",
  "60",
  "-c:v",
  "libx264",
  "-preset",
  "ultrafast",
  "-b:v",
  "8M",
  "-g",
  "60",
  "-c:a",
  "aac",
  "-f",
  "hls",
  "-hls_time",
  "2",
  "-hls_playlist_type",
  "vod",
  "-hls_key_info_file",
  place("key-info"),
  place("film.m3u8"),
]);

const server = createServer(async (request, response) => {
  const file = await readFile(place(path.basename(request.url!)));
  await setTimeout(LATENCY_MS);
  const start = performance.now();
  response.writeHead(200, { "content-length": file.length });
  for (let at = 0; at < file.length && !response.destroyed; at += 65_536) {
    const late = (at / BYTES_A_SECOND) * 1000 - (performance.now() - start);
    if (late > 1) await setTimeout(late);
    response.write(file.subarray(at, at + 65_536));
  }
  response.end();
});
server.listen(0, "127.0.0.1", () => {
  process.send!(`http://127.0.0.1:${(server.address() as AddressInfo).port}/film.m3u8`);
});
process.on("disconnect", () => process.exit());
