/*
 * Runs `sendFileRange` against an HTTP server on this machine, with a file of random bytes to
 * send. Each test opens its own storage through `openStorage`, which picks the server's answer by
 * the path of the address and gives back a `send` with defaults for all but that path. The tests
 * cover what arrives, how failures are told apart, and cancelling.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { truncate, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { NodeHttpClient } from "../../platform/http.node.ts";
import { openTestPlatform } from "../../platform/test-platform.node.ts";
import { sendFileRange } from "./send-file-range.node.ts";
import type { FileRange } from "./upload-calls.ts";
import { UploadException } from "./upload-exception.ts";

/**
 * Large enough for the pieces to grow from 128 KiB to 2 MiB and for their memory to be used again;
 * the 5 odd bytes make the last piece shorter than its buffer.
 */
const SIZE = 20 * 1024 * 1024 + 5;

type Answer = (request: IncomingMessage, response: ServerResponse) => unknown;

/** A storage whose addresses each have their own way to answer, and a file to send there. */
async function openStorage(t: TestContext, answers: Readonly<Record<string, Answer>>) {
  const server = createServer((request, response) => void answers[request.url!.slice(1)]!(request, response));
  server.listen(0, "127.0.0.1");
  // Port 0 lets the system choose one, so the address is known only from here on.
  await once(server, "listening");
  const http = new NodeHttpClient();
  t.after(async () => {
    // Some answers never end, and `close` alone would leave their connections open.
    server.closeAllConnections();
    server.close();
    await http.close();
  });
  const file = path.join(openTestPlatform(t).folder, "film.mp4");
  const bytes = randomBytes(SIZE);
  await writeFile(file, bytes);
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const progress: number[] = [];
  const send = (
    where: string,
    {
      signal = new AbortController().signal,
      patienceMs = 60_000,
      ...range
    }: Partial<FileRange> & {
      signal?: AbortSignal;
      patienceMs?: number;
    } = {},
  ) =>
    sendFileRange(
      http,
      { path: file, offset: 0, length: null, method: "PUT", url: base + where, headers: {}, ...range },
      { signal, patienceMs, onProgress: (sent) => progress.push(sent) },
    );
  return { send, file, bytes, progress };
}

test("a stretch of a file arrives as it is, with its own length", async (t) => {
  const received: { length: string | undefined; bytes: Buffer }[] = [];
  const { send, bytes, progress } = await openStorage(t, {
    async store(request, response) {
      const pieces: Buffer[] = [];
      for await (const piece of request) {
        pieces.push(piece);
        // One that takes its time now and then: what waits meanwhile must stay as it is.
        if (pieces.length % 50 === 0) await wait(5);
      }
      received.push({ length: request.headers["content-length"], bytes: Buffer.concat(pieces) });
      response.writeHead(201, { etag: '"1"' }).end("stored");
    },
  });
  // The 99 must give way to the real length, 5, however the header is spelled.
  const headers = await send("store", { offset: 12, length: 5, headers: { "content-LENGTH": "99" } });
  assert.ok(headers.some(([name, value]) => name === "etag" && value === '"1"'));
  // Starting at the very end leaves 0 bytes, which is a valid range and goes out with an empty
  // body.
  await send("store", { offset: SIZE });
  // All sends of a storage add to the same list; only the whole file's progress is counted below.
  progress.length = 0;
  await send("store");
  for (const [index, expected] of [bytes.subarray(12, 17), Buffer.alloc(0), bytes].entries()) {
    assert.equal(received[index]!.length, String(expected.length));
    assert.ok(received[index]!.bytes.equals(expected));
  }
  // Even if the pieces never grew, 160 of 128 KiB and one of 5 bytes would make 161 calls.
  assert.ok(progress.at(-1) === SIZE && progress.length <= 201);
});

test("whatever keeps a file from arriving has its name", async (t) => {
  const cases: [where: string, answer: Answer, reason: string][] = [
    // Before it has read anything, and then it hangs up.
    [
      "refuses",
      (_, response) => response.writeHead(403, { connection: "close" }).end("é".repeat(5000)),
      "rejected 403",
    ],
    ["redirects", (_, response) => response.writeHead(307, { location: "/refuses" }).end(), "rejected 307"],
    ["is broken", (request, response) => request.resume() && response.writeHead(503).end(), "network 503"],
    ["hangs up", (request) => request.once("data", () => request.socket.destroy()), "network "],
    ["is silent", (request) => request.resume(), "network  stalled"],
    ["reads nothing", () => {}, "network  stalled"],
    ["stops", (request, response) => request.resume() && response.writeHead(201).write("x"), "network  stalled"],
    [
      "sees it shrink",
      (request) =>
        request.once("data", async () => {
          // While the storage takes nothing, the sender can't run through to the end before the
          // file is cut. Its next read then starts beyond byte 10 and gets nothing.
          request.pause();
          await truncate(file, 10);
          request.resume();
        }),
      "localFile  file shrank",
    ],
  ];
  const { send, file } = await openStorage(
    t,
    Object.fromEntries(cases.map(([where, answer]) => [encodeURIComponent(where), answer])),
  );
  // One after the other and in this order: the last case leaves only 10 bytes of the file that all
  // of them send.
  for (const [where, , reason] of cases) {
    // Whoever is to hear something else first isn't hurried.
    const patienceMs = reason.endsWith("stalled") ? 300 : 60_000;
    await assert.rejects(send(encodeURIComponent(where), { patienceMs }), (error) => {
      assert.ok(error instanceof UploadException, where);
      const { failure, code, message } = error;
      // A failure without a status leaves two spaces in a row. Only the beginning is compared, so
      // "network " accepts whatever message a broken connection brings.
      assert.equal(`${failure} ${code ?? ""} ${message}`.slice(0, reason.length), reason, where);
      // The refusal has 10000 bytes, since "é" takes two; at most 2048 of them, 1024 letters, may
      // be kept.
      assert.ok(Buffer.byteLength(message) <= 2048);
      return true;
    });
  }
  // Both of these fail before a request goes out, so "nowhere" needs no answer.
  await assert.rejects(send("nowhere", { offset: 5, length: SIZE }), { message: "range out of file" });
  await assert.rejects(send("nowhere", { path: `${file}.gone` }), { failure: "localFile" });
});

test("whoever cancels gets their way at once", async (t) => {
  const { send } = await openStorage(t, { silent: (request) => request.resume() });
  const stop = new AbortController();
  setTimeout(() => stop.abort(), 50);
  await assert.rejects(send("silent", { signal: stop.signal }), { failure: "cancelled" });
  // This signal is aborted before the call, so its event won't come again: the state has to be
  // looked at first.
  await assert.rejects(send("silent", { signal: stop.signal }), { failure: "cancelled" });
});
