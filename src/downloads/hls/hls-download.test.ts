/*
 * Runs the HLS engine from playlist to finished file against a small local web server, with
 * streams that ffmpeg makes before the tests. Each `TestStream` has its own server, gateway and
 * job folder, and talks to the engine by messages. Requests end up in `#answer`, which notes the
 * file's name in `asked` and lets the test's own `answers` stand in for the real file. Several
 * runs on one `TestStream` share the job folder, which is how the tests see what a later attempt
 * takes over from an earlier one.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { after, before, type TestContext, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { MediaGateway } from "../../../host/engine/media/media-gateway.node.ts";
import { NodeHttpClient } from "../../platform/http.node.ts";
import { linkedMessengers } from "../../platform/message-link.ts";
import { remoteService, serveService } from "../../platform/remote-service.ts";
import { serveDownloadEngine } from "../engine-worker.node.ts";
import { ffmpeg, playToEnd, testPictures, testTone, usualCodecs } from "../remux/test-streams.node.ts";
import type { TransferCalls, TransferEnd, TransferNews, TransferProgress } from "../transfer-calls.ts";
import { HlsEngine, type HlsLimits } from "./hls-engine.node.ts";

/** A test decides about the answers to some of the requests; all others get the file of that name. */
type Answer = (request: IncomingMessage, response: ServerResponse, file: Buffer) => unknown;

const folder = mkdtempSync(path.join(tmpdir(), "nimbrel-hls-"));
const streams = path.join(folder, "streams");
/**
 * Must be exactly 16 bytes long, or `fetchKeys` turns it down.
 */
const key = Buffer.from("a secret of 16 b");
after(() => rmSync(folder, { recursive: true, force: true }));

/** The same film in every way in which streams come, each four segments long. */
const ways: Readonly<Record<string, string[]>> = {
  plain: [],
  encrypted: ["-hls_key_info_file", path.join(streams, "key-info")],
  ranges: ["-hls_flags", "single_file"],
  fmp4: ["-hls_segment_type", "fmp4", "-hls_fmp4_init_filename", "fmp4-init.mp4"],
  "fmp4-ranges": ["-hls_segment_type", "fmp4", "-hls_flags", "single_file"],
  sound: ["-vn"],
};
// The film is made first, since all the streams are cut from it. They are copied without encoding
// anew, which is why their pictures can later be compared with those of the film.
before(async () => {
  mkdirSync(streams);
  writeFileSync(path.join(streams, "key"), key);
  // The first line is the address that ffmpeg writes into the playlist, so the engine asks the
  // test server for "key". The second is where ffmpeg itself reads the key.
  writeFileSync(path.join(streams, "key-info"), `key\n${path.join(streams, "key")}\n`);
  const film = path.join(streams, "film.mp4");
  await ffmpeg(...testPictures, ...testTone, "-t", "4", ...usualCodecs, film);
  const hls = ["-c", "copy", "-f", "hls", "-hls_time", "1", "-hls_playlist_type", "vod"];
  await Promise.all(
    Object.entries(ways).map(([name, options]) => {
      // With "single_file" all segments are byte ranges of one file, so no pattern for names is
      // given. The others get numbered files such as "encrypted0.ts" to "encrypted3.ts", names
      // that the tests below rely on.
      const segments = options.includes("single_file")
        ? []
        : ["-hls_segment_filename", path.join(streams, `${name}%d.ts`)];
      return ffmpeg("-i", film, ...hls, ...segments, ...options, path.join(streams, `${name}.m3u8`));
    }),
  );
});

class TestStream {
  /** Where the streams seem to come from: a public site. */
  readonly site = "http://media.example/";
  readonly asked: string[] = [];
  /** By the names of files; "" for all others. */
  readonly answers: Record<string, Answer> = {};
  /**
   * `run` passes the same output file and work folder each time, so a second run finds what the
   * first has left.
   */
  readonly directory = mkdtempSync(path.join(folder, "job-"));
  readonly output = path.join(this.directory, "1-1.part");
  readonly work = path.join(this.directory, "1-1.work");
  restarts = 0;
  progress: TransferProgress[] = [];
  #gateway!: MediaGateway;
  #http!: NodeHttpClient;
  #calls!: TransferCalls;

  static async open(t: TestContext, limits: Partial<HlsLimits> = {}): Promise<TestStream> {
    const stream = new TestStream();
    const server = createServer((request, response) => stream.#answer(request, response));
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const place = `127.0.0.1:${(server.address() as AddressInfo).port}`;
    // The site's name leads to a public address, and only the connection to that address is turned
    // to the local server. "trap.example" leads straight to this machine, which has to be refused.
    const names = { "media.example": "93.184.216.34", "93.184.216.34": place, "trap.example": place };
    stream.#http = new NodeHttpClient({ names });
    stream.#gateway = new MediaGateway(stream.#http, { cookies: async () => [], rangeAsked: async () => {} });
    // The two ends stand for the two sides of a worker: the engine is served at `there`, while the
    // test calls it and receives its news at `here`.
    const [here, there] = linkedMessengers();
    const finish: (() => void | Promise<void>)[] = [];
    serveDownloadEngine(new HlsEngine(limits))({
      messenger: there,
      options: null,
      http: {},
      onStop: (work) => finish.push(work),
    });
    serveService<TransferNews>(here, "downloads", {
      progress: async (_, progress) => void stream.progress.push(progress),
      restarted: async () => void stream.restarts++,
      saveMemo: async () => true,
    });
    stream.#calls = remoteService<TransferCalls>(here, "transfers");
    // The engine's own work ends first, while the gateway and the client that it uses are still
    // there. Open connections are cut before the server closes, because the trickle test never
    // ends its response and `close` would wait for it.
    t.after(async () => {
      for (const work of finish) await work();
      await stream.#gateway.stop();
      await stream.#http.close();
      server.closeAllConnections();
      server.close();
    });
    return stream;
  }

  /** One attempt at a playlist. */
  async run(name: string, hints: Record<string, unknown> = {}): Promise<TransferEnd> {
    const url = new URL(name, this.site).href;
    const gateway = await this.#gateway.open({ url, headers: {}, userAgent: "", storage: "" });
    const job = { id: "1-1", url, kind: "hls", hints, outputFile: this.output, jobDirectory: this.work };
    return this.#calls.run({ ...job, gateway, memo: {} });
  }

  stop(): Promise<void> {
    // The id has to be the one that `run` gives its job.
    return this.#calls.stop("1-1");
  }

  #answer(request: IncomingMessage, response: ServerResponse): unknown {
    // The query is dropped, so an address with a token still finds its file and its entry in
    // `answers`. A name without a file gives an empty buffer, which `sendFile` answers with 404.
    const name = path.basename(request.url!.replace(/\?.*/, ""));
    this.asked.push(name);
    const file = path.join(streams, name);
    const bytes = existsSync(file) ? readFileSync(file) : Buffer.alloc(0);
    return (this.answers[name] ?? this.answers[""] ?? sendFile)(request, response, bytes);
  }
}

const sendFile: Answer = (request, response, file) => {
  // The whole match becomes NaN and is skipped; the two numbers follow. Without a range both are
  // undefined, and the whole file is sent.
  const [, start, end] = /bytes=(\d+)-(\d+)/.exec(request.headers.range ?? "")?.map(Number) ?? [];
  if (start === undefined)
    return response.writeHead(file.length > 0 ? 200 : 404, { "content-length": file.length }).end(file);
  // The end of a range is inclusive: "bytes=0-99" gives `subarray(0, 100)`, which is 100 bytes.
  const part = file.subarray(start, end! + 1);
  response.writeHead(206, { "content-length": part.length, "content-range": `bytes ${start}-${end}/${file.length}` });
  response.end(part);
};

/** What is seen or heard, without the times. */
const contentOf = (frames: readonly string[]) => frames.map((frame) => frame.replace(/.* /, ""));

for (const name of Object.keys(ways)) {
  test(`a stream of the kind "${name}" becomes one file that plays like the film`, async (t) => {
    const stream = await TestStream.open(t);
    const end = await stream.run(`${name}.m3u8`);
    const hasPictures = name !== "sound";
    // The fMP4 kinds are MP4 as soon as their units are joined, while the others reach this ending
    // by remuxing. Without pictures that gives ".m4a".
    assert.equal(end.type === "whole" && end.extension, hasPictures ? ".mp4" : ".m4a");
    const [film, own] = [await playToEnd(path.join(streams, "film.mp4")), await playToEnd(stream.output)];
    assert.equal(own.complaints, "");
    assert.deepEqual(contentOf(own.pictures), hasPictures ? contentOf(film.pictures) : []);
    assert.ok(own.sound.length >= film.sound.length);
    // The three logs have to stay: from them a later attempt sees that the job is complete.
    // Segments, playlist and temporary files have to be gone.
    const files = readdirSync(stream.work).sort();
    assert.deepEqual(files, ["assembled.log", "done.log", "state.json"], "the segments are gone");
  });
}

// The pieces are ADTS files that each begin with an ID3 tag, so `looksLikePlainAac` has to step
// over the tag to find the first frame. Such sound isn't remuxed.
test("a stream of plain sound stays what it is and is called so", async (t) => {
  const pieces = ["-f", "segment", "-segment_time", "1", "-segment_list", path.join(streams, "plain-sound.m3u8")];
  const tagged = ["-segment_format", "adts", "-segment_format_options", "write_id3v2=1"];
  await ffmpeg(...testTone, "-t", "3", "-c:a", "aac", ...pieces, ...tagged, path.join(streams, "plain-sound%d.aac"));
  const stream = await TestStream.open(t);
  const end = await stream.run("plain-sound.m3u8");
  assert.equal(end.type === "whole" && end.extension, ".aac");
  const { sound } = await playToEnd(stream.output);
  assert.ok(sound.length > 100, `${sound.length} pieces of sound in 3 s`);
});

test("three segments are asked for at once, and a stopped download goes on where it was", async (t) => {
  const stream = await TestStream.open(t);
  const waiting: (() => void)[] = [];
  // Segment requests are held back until the test lets them go; the playlist and the key are
  // answered at once.
  stream.answers[""] = (request, response, file) => {
    if (/key|m3u8/.test(request.url!)) sendFile(request, response, file);
    else waiting.push(() => sendFile(request, response, file));
  };
  const first = stream.run("encrypted.m3u8");
  while (waiting.length < 3) await sleep(5);
  // Gives a fourth request the time to show up, if there were one.
  await sleep(50);
  assert.equal(waiting.length, 3);
  // Letting the first segment through frees one worker, which asks for the fourth. Once three are
  // waiting again, unit 0 is renamed and counted, so the stop finds exactly one whole segment.
  waiting.shift()!();
  while (waiting.length < 3) await sleep(5);
  await stream.stop();
  assert.equal((await first).type, "aborted");
  assert.deepEqual(
    readdirSync(stream.work).filter((name) => name.startsWith("seg_")),
    ["seg_00000"],
  );
  delete stream.answers[""];
  stream.asked.length = 0;
  assert.equal((await stream.run("encrypted.m3u8")).type, "whole");
  // The playlist and the key are fetched anew in each attempt that isn't complete, but
  // "encrypted0.ts" isn't asked for again.
  assert.deepEqual(stream.asked.sort(), ["encrypted.m3u8", "encrypted1.ts", "encrypted2.ts", "encrypted3.ts", "key"]);

  // It ended between its last byte and its name.
  stream.asked.length = 0;
  // By now the output is an MP4 whose length differs from the one in "assembled.log". It still
  // counts as complete because it begins like an MP4, so not even the key is needed.
  assert.equal((await stream.run("encrypted.m3u8")).type, "whole");
  assert.deepEqual([stream.asked, stream.restarts], [["encrypted.m3u8"], 0]);
  assert.equal((await stream.run("plain.m3u8")).type, "whole");
  assert.equal(stream.restarts, 1, "another film begins anew");
});

test("expired addresses are renewed once for all, and what has come stays", async (t) => {
  const stream = await TestStream.open(t);
  let token = 1;
  let served = 0;
  stream.answers["plain.m3u8"] = (_, response, file) =>
    response.end(String(file).replaceAll(".ts", `.ts?token=${token}`));
  stream.answers[""] = (request, response, file) => {
    // The second segment request makes the token 2, so that request and others still carrying
    // token 1 get a 403. The segment served before it stays.
    if (served++ === 1) token++;
    if (request.url!.endsWith(`token=${token}`)) sendFile(request, response, file);
    else response.writeHead(403).end();
  };
  assert.equal((await stream.run("plain.m3u8")).type, "whole");
  // One request is the first reading and the other the renewal, however many workers were refused.
  // The renewed plan is accepted although its addresses differ.
  assert.equal(stream.asked.filter((name) => name === "plain.m3u8").length, 2);
  assert.equal(stream.restarts, 0);
});

const status =
  (code: number): Answer =>
  (_, response) =>
    response.writeHead(code).end();
const send =
  (change: (file: Buffer) => string | Buffer): Answer =>
  (_, response, file) =>
    response.end(change(file));
const moved =
  (location: string): Answer =>
  (_, response) =>
    response.writeHead(302, { location }).end();
/**
 * Puts another address into the playlist in place of the third segment.
 */
const name = (address: string) => send((file) => String(file).replace("encrypted2.ts", address));

const signIn: Answer = (_, response) => {
  response.writeHead(200, { "content-type": "text/html" }).end("<!DOCTYPE html>");
};

/**
 * `kind` and `retryable` are what the engine must report. Refusals first cause a renewal, so
 * "仍被拒绝" shows that the second try was refused as well. The half segment fails in decryption, not
 * by its length: 1000 is no multiple of the cipher's 16-byte blocks.
 */
const failures: [what: string, answers: Record<string, Answer>, kind: string, retryable: boolean, message?: RegExp][] =
  [
    ["a busy server", { "encrypted2.ts": status(503) }, "network", true, /HTTP 503/],
    ["a segment that is refused for good", { "encrypted2.ts": status(410) }, "sourceExpired", false, /仍被拒绝/],
    ["a sign-in page in place of a segment", { "encrypted2.ts": signIn }, "sourceExpired", false, /仍被拒绝/],
    ["a playlist that is gone", { "encrypted.m3u8": status(404) }, "sourceExpired", false, /清单取不到/],
    ["a key that is refused", { key: status(403) }, "sourceExpired", false, /取密钥被拒绝/],
    ["a key of another length", { key: send(() => "short") }, "unsupported", false, /密钥长度/],
    ["an endless key", { key: send(() => "x".repeat(70_000)) }, "unsupported", false, /64 KB/],
    ["another key", { key: send(() => "x".repeat(16)) }, "network", true, /解密失败/],
    ["half a segment", { "encrypted2.ts": send((file) => file.subarray(0, 1000)) }, "network", true, /解密失败/],
    ["an empty segment", { "encrypted2.ts": send(() => "") }, "network", true],
    [
      "a segment without an end",
      { "encrypted2.ts": send(() => Buffer.alloc(2_000_000)) },
      "unsupported",
      false,
      /上限/,
    ],
    [
      "an endless playlist",
      { "encrypted.m3u8": send(() => `#EXTM3U\n${"#\n".repeat(2_700_000)}`) },
      "unsupported",
      false,
    ],
    ["a web page", { "encrypted.m3u8": send(() => "<html>") }, "unsupported", false, /不是 HLS/],
    ["a trickle", { "encrypted2.ts": (_, response) => response.write("x") }, "network", true, /下得太慢/],
    [
      "a name that leads to this machine",
      { "encrypted.m3u8": name("http://trap.example/x") },
      "unsupported",
      false,
      /private/,
    ],
    ["a redirect to this machine", { "encrypted2.ts": moved("http://127.0.0.1:1/") }, "unsupported", false, /private/],
    ["a key on this machine", { key: moved("http://trap.example/key") }, "unsupported", false, /private/],
  ];
// Where no message is given, `/./` just asks for one that isn't empty.
for (const [what, answers, kind, retryable, message = /./] of failures) {
  test(`${what} ends the attempt, and nothing half stays`, async (t) => {
    // Only the trickle gets a short time limit, so that it fails quickly while slow machines don't
    // make the others fail. The 2,000,000 bytes of the segment without an end are over the size
    // limit set here.
    const stream = await TestStream.open(t, {
      unitTimeLimitMs: what === "a trickle" ? 500 : 60_000,
      maxUnitBytes: 1_000_000,
    });
    Object.assign(stream.answers, answers);
    const end = await stream.run("encrypted.m3u8");
    assert.ok(end.type === "failed", end.type);
    assert.deepEqual([end.kind, end.retryable], [kind, retryable], end.message);
    assert.match(end.message, message);
    // The folder is made only after the playlist has been read, so failures of the playlist leave
    // none.
    const files = existsSync(stream.work) ? readdirSync(stream.work) : [];
    assert.deepEqual(
      files.filter((file) => file.endsWith(".part")),
      [],
    );
  });
}
