import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { X509Certificate } from "node:crypto";
import { once } from "node:events";
import fs, { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener, type ServerResponse } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { syncBuiltinESMExports } from "node:module";
import { type AddressInfo, createServer as createRawServer, type Server, type Socket } from "node:net";
import os, { tmpdir } from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate, setTimeout } from "node:timers/promises";
import { promisify } from "node:util";
import type { Dispatcher } from "undici";
import { NodeHttpClient, type NodeHttpOptions } from "./http.node.ts";
import type { HttpNetwork, HttpRequest } from "./http.ts";
import { HttpExchange } from "./http-exchange.node.ts";
import { TestAuthority } from "./test-authority.node.ts";

function openClient(t: TestContext, options?: NodeHttpOptions): NodeHttpClient {
  const client = new NodeHttpClient(options);
  t.after(() => client.close());
  return client;
}

/** Starts a server until the test ends. Answers its address. */
async function listen(t: TestContext, server: Server): Promise<string> {
  // `server.close()` only stops new connections and leaves raw sockets open, so each one is
  // remembered and destroyed at the end. Without the empty error listener, a connection that the
  // client resets would bring down the whole process.
  const sockets = new Set<Socket>();
  server.on("connection", (socket: Socket) => {
    sockets.add(socket);
    socket.on("error", () => {});
  });
  t.after(() => {
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  // Port 0 lets the system choose a free one, which is known only after "listening".
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** A server that answers every request with the same bytes and leaves the connection open. */
function listenRaw(t: TestContext, answer: string): Promise<string> {
  // Only the first data on a connection is answered. A second request on the same connection meets
  // silence, and an empty `answer` makes a server that accepts but never speaks; tests below rest
  // on both.
  return listen(
    t,
    createRawServer((socket) => socket.once("data", () => socket.write(answer))),
  );
}

/**
 * Answers with method, target, body and `rawHeaders`, the flat list of names and values in the
 * order and case in which they arrived. A parsed header object would hide both.
 */
const echo: RequestListener = async (request, response) => {
  const body = (await request.toArray()).join("");
  response.end(JSON.stringify([request.method, request.url, body, request.rawHeaders]));
};

/**
 * Each target is appended to the server's address, and `expected` is method, target and body as
 * the server saw them. "/a/../%2f" must arrive with its dots, which `new URL` would resolve, while
 * "#end" stays behind. In "/é x" the run "é " is escaped together to "%C3%A9%20"; the two halves
 * of the surrogate pair also need to be in one run, or they couldn't be encoded.
 */
const requests: [what: string, sent: Omit<HttpRequest, "url">, target: string, expected: unknown[]][] = [
  [
    "a target as written",
    { method: "GET" },
    "/a/../%2f/%C3%a9?b=1&a=%20+'#end",
    ["GET", "/a/../%2f/%C3%a9?b=1&a=%20+'", ""],
  ],
  [
    "what HTTP can't carry escaped",
    { method: "GET" },
    "/é x?ü=\u{1f98a}",
    ["GET", "/%C3%A9%20x?%C3%BC=%F0%9F%A6%8A", ""],
  ],
  ["an address without a path", { method: "OPTIONS" }, "?q", ["OPTIONS", "/?q", ""]],
  ["a body with DELETE", { method: "DELETE", body: "{}" }, "/x", ["DELETE", "/x", "{}"]],
  ["a method of its own", { method: "PROPFIND", body: new Uint8Array([65, 66]) }, "/x", ["PROPFIND", "/x", "AB"]],
];
for (const [what, sent, target, expected] of requests) {
  test(`a request carries ${what}`, async (t) => {
    const place = await listen(t, createServer(echo));
    const response = await openClient(t).send({ ...sent, url: `http://${place}${target}` });
    // The fourth element, the headers, contains a port that changes with each run; the next test
    // looks at it.
    assert.deepEqual(JSON.parse(await response.text()).slice(0, 3), expected);
  });
}

test("headers go out exactly as listed, and come back as sent", async (t) => {
  const client = openClient(t);
  const place = await listen(t, createServer(echo));
  const headers = [
    ["X-B", "1"],
    ["x-a", "2"],
    ["X-B", "3"],
  ] as const;
  const sent = await client.send({ method: "GET", url: `http://${place}`, headers });
  // The two headers that HTTP needs come first, then the caller's, with the repeated "X-B" neither
  // merged nor moved.
  assert.deepEqual(JSON.parse(await sent.text())[3], ["host", place, "connection", "keep-alive", ...headers.flat()]);

  // The 103 is only a forerunner and must not be taken for the answer. The 302 must come back as
  // it is, its location not followed.
  const raw = await listenRaw(
    t,
    "HTTP/1.1 103 Early Hints\r\nLink: </a>\r\n\r\n" +
      "HTTP/1.1 302 Look Over There\r\nSet-Cookie: a=1\r\nLocation: /next\r\nset-cookie: b=\xe9\r\nContent-Length: 2\r\n\r\nok",
  );
  // A rest pattern copies only own enumerable properties, so `body.text` exists only as long as
  // the answer carries its methods itself and not on a prototype.
  const { status, reason, headers: received, ...body } = await client.send({ method: "GET", url: `http://${raw}/` });
  assert.deepEqual([status, reason], [302, "Look Over There"]);
  const [cookie, location, second, length] = received;
  assert.deepEqual(
    [cookie, location, length],
    [
      ["Set-Cookie", "a=1"],
      ["Location", "/next"],
      ["Content-Length", "2"],
    ],
  );
  // Only the name is compared: the "é" in the value leaves as two UTF-8 bytes, and how they are
  // decoded isn't fixed here.
  assert.equal(second?.[0], "set-cookie");
  assert.equal(await body.text(), "ok");
});

test("304 and 204 end without a body, and their connection serves the next request", async (t) => {
  const ports = new Set<number | undefined>();
  const place = await listen(
    t,
    createServer((request, response) => {
      // The client's port tells its connections apart, so the size of the set is the number of
      // connections.
      ports.add(request.socket.remotePort);
      response.writeHead(Number(request.url?.slice(1)), { ETag: '"1"' }).end();
    }),
  );
  const client = openClient(t);
  for (const status of [304, 204, 304, 204, 200]) {
    const response = await client.send({ method: "GET", url: `http://${place}/${status}` });
    assert.deepEqual([response.status, await response.read()], [status, null]);
  }
  // If an answer without a body left its connection waiting for one, every request would need a
  // new connection and the count would be five.
  assert.ok(ports.size <= 2, `${ports.size} connections for five requests`);
});

test("names, pinned addresses and certificates lead to the right server", async (t) => {
  const authority = new TestAuthority();
  const secure = (...hosts: string[]) =>
    listen(
      t,
      createSecureServer(authority.issue(...hosts), (request, response) =>
        response.end(`${hosts[0]} for ${request.headers.host}`),
      ),
    );
  const names = {
    "api.example": "93.184.216.34",
    "93.184.216.34": await secure("api.example"),
    "93.184.216.35": await secure("api.example", "my.other.localhost"),
    "wrong.example": "93.184.216.34",
  };
  const client = openClient(t, { names, certificateAuthorities: [authority.certificate] });
  const get = async (url: string, network?: HttpNetwork) =>
    (await client.send({ method: "GET", url, ...(network && { network }) })).text();
  assert.equal(await get("https://API.example/"), "api.example for api.example");
  assert.equal(await get("https://api.example/", "public"), "api.example for api.example");
  // The network is judged by the public address that the name leads to, not by this machine, where
  // the connection really ends.
  await assert.rejects(get("https://api.example/", "local"), { code: "refused" });
  assert.deepEqual(await client.lookUp("api.example"), ["93.184.216.34"]);
  // my.other.localhost isn't among the names, so its URL must carry the port of the server itself.
  const { port } = new URL(`https://${names["93.184.216.35"]}`);
  assert.equal(await get(`https://my.other.localhost:${port}/`), `api.example for my.other.localhost:${port}`);

  await assert.rejects(get("https://wrong.example/"), { code: "insecure" });
  // Same names, but without the test's authority: leading a name somewhere doesn't make the
  // certificate there acceptable.
  await assert.rejects(openClient(t, { names }).send({ method: "GET", url: "https://api.example/" }), {
    code: "insecure",
  });
});

test("authorities that a person has added to the system are trusted", async (t) => {
  const authority = new TestAuthority("Company");
  const folder = mkdtempSync(path.join(tmpdir(), "nimbrel-"));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(path.join(folder, "added.pem"), authority.certificate);
  const place = await listen(
    t,
    createSecureServer(authority.issue("127.0.0.1"), (_, response) => response.end("ok")),
  );
  // The system's authorities are read only once in a process.
  const client = new URL("./http.node.ts", import.meta.url);
  // A process of its own is needed because the variable must be set before the authorities are
  // read.
  const script = `import { NodeHttpClient } from "${client}";
    const client = new NodeHttpClient();
    console.log(await (await client.send({ method: "GET", url: "https://${place}/" })).text());
    await client.close();`;
  const env = { ...process.env, SSL_CERT_FILE: path.join(folder, "added.pem") };
  // Must not become a synchronous call: the server that the child asks lives in this process and
  // couldn't answer while it is blocked.
  const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "-e", script], { env });
  assert.equal(stdout, "ok\n");
});

interface Forgotten {
  /** Who vouches for the issuer of the server's certificate; null for the issuer itself. */
  readonly by?: TestAuthority | null;
  /** Where the server says that the issuer's certificate is. */
  readonly at?: string;
  /**
   * How the issuer's server answers; when left out, it sends the certificate as text.
   */
  readonly answer?: (response: ServerResponse, certificate: string) => void;
}

const trusted = new TestAuthority("Trusted");
/**
 * `expected` is either the text of the answer or the code of the failure. The last row adds
 * 100,000 line feeds to the certificate, which exceeds the 64 * 1024 = 65,536 bytes that the
 * client accepts.
 */
const forgotten: [what: string, expected: string, how: Forgotten][] = [
  ["is got from where the server's own says", "ok", {}],
  ["may come in binary", "ok", { answer: (to, certificate) => to.end(new X509Certificate(certificate).raw) }],
  ["is no help when nobody trusts its authority", "insecure", { by: new TestAuthority("Unknown") }],
  ["can't be an authority by itself", "insecure", { by: null }],
  ["is never asked of this machine", "insecure", { at: "127.0.0.1" }],
  ["is never asked of this network by another name", "insecure", { at: "router.example" }],
  ["isn't followed elsewhere", "insecure", { answer: (to, text) => to.writeHead(302, { location: "/" }).end(text) }],
  ["may not be endless", "insecure", { answer: (to, certificate) => to.end(certificate + "\n".repeat(100_000)) }],
];
for (const [what, expected, how] of forgotten) {
  test(`a certificate that a server forgets to send ${what}`, async (t) => {
    // A default replaces only undefined, so `by: null` survives it and then gives the issuer no
    // authority above itself.
    const { by = trusted, at = "issuer.example", answer = (to, certificate) => to.end(certificate) } = how;
    const issuer = new TestAuthority("Issuer", by ?? undefined);
    issuer.url = `http://${at}/`;
    let asked = 0;
    const store = createServer((_, response) => {
      asked++;
      answer(response, issuer.certificate);
    });
    const names = {
      "issuer.example": "93.184.216.34",
      "router.example": "192.168.1.1",
      "93.184.216.34": await listen(t, store),
      "192.168.1.1": "93.184.216.34",
      "127.0.0.1:80": "93.184.216.34",
    };
    const client = openClient(t, { names, certificateAuthorities: [trusted.certificate] });
    // Closing the connection forces the second turn through a new handshake; on a kept connection
    // it would prove nothing about the certificate.
    const answerOnce: RequestListener = (_, response) => response.setHeader("connection", "close").end("ok");
    const place = await listen(t, createSecureServer(issuer.issue("127.0.0.1"), answerOnce));
    const get = async () => (await client.send({ method: "GET", url: `https://${place}/` })).text();
    for (let turn = 0; turn < 2; turn++) assert.equal(await get().catch((error) => error.code), expected);
    // What was found is kept for the server's next connections.
    assert.equal(asked, how.at ? 0 : expected === "ok" ? 1 : 2);
  });
}

/** Moves the clock on, which doesn't disturb the timers. */
function pass(t: TestContext, ms: number): void {
  // Built on `performance.now()`, so the clock jumps by `ms` once and then runs on normally.
  // Calling the replaced `Date.now` in here would recurse without end.
  t.mock.method(Date, "now", () => performance.timeOrigin + performance.now() + ms);
}

/** Node lists no interface without a signal, whether it still has its address or not. */
function loseSignal(t: TestContext): void {
  // Changing the `os` object alone doesn't reach modules that import `networkInterfaces` by name;
  // `syncBuiltinESMExports` passes the change on to them, and is needed again after the original
  // is put back.
  const { networkInterfaces } = os;
  t.after(() => {
    os.networkInterfaces = networkInterfaces;
    syncBuiltinESMExports();
  });
  os.networkInterfaces = () => ({});
  syncBuiltinESMExports();
}

const breaks: [what: string, happen: (t: TestContext) => void][] = [
  ["has slept", (t) => pass(t, 300_000)],
  [
    "has left the network",
    (t) => {
      // Must come before `loseSignal`, whose sync also hands the replaced `readFileSync` to named
      // imports. Its restoring is registered first for the same reason: the sync in the other
      // cleanup should find the original.
      const { mock } = t.mock.method(fs, "readFileSync", () => "");
      t.after(() => mock.restore());
      loseSignal(t);
    },
  ],
  [
    "has had no signal for long",
    (t) => {
      // The time is what differs from the test of a moment without a signal further down, which
      // loses the signal but leaves the clock alone.
      pass(t, 15_000);
      loseSignal(t);
    },
  ],
];
for (const [what, happen] of breaks) {
  test(`connections aren't used any more when the machine ${what}`, async (t) => {
    // Each connection answers once and then falls silent.
    const place = await listenRaw(t, "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
    const client = openClient(t);
    const get = async () => (await client.send({ method: "GET", url: `http://${place}/` })).text();
    const wait = () => setTimeout(10);
    // The first request uses up connection A, and the pause lets A become free. The second goes
    // out on A and hangs; the third therefore opens B, gets its answer and leaves B idle but used
    // up. After the break, a fourth request sent on B would hang without limit, so its "ok" proves
    // a new connection, and the request on A must have failed.
    assert.equal(await get(), "ok");
    await wait();
    // Not awaited yet, but the rejection already has its handler, so it doesn't count as unhandled
    // when it comes during a later step.
    const isOver = assert.rejects(get(), { code: "failed" });
    assert.equal(await get(), "ok");
    await wait();
    happen(t);
    assert.equal(await get(), "ok");
    await isOver;
  });
}

test("a connection outlives a moment without a signal", async (t) => {
  const site = createServer(async ({ url }, response) => {
    response.write("be");
    // The listener is added while this request is being handled, so only the next request can
    // release it. The long answer thus ends only when its connection has survived the sending of
    // "/".
    if (url === "/long") await once(site, "request");
    response.end("gun");
  });
  const place = await listen(t, site);
  const client = openClient(t);
  const get = (path: string) => client.send({ method: "GET", url: `http://${place}${path}` });
  // `send` resolves with the head, so this body is still under way when the signal goes.
  const long = await get("/long");
  loseSignal(t);
  assert.equal(await (await get("/")).text(), "begun");
  assert.equal(await long.text(), "begun");
});

test("every limit ends its request alone, and so does an abort", async (t) => {
  const silent = await listenRaw(t, "");
  const half = await listenRaw(t, "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf");
  const client = openClient(t);
  const send = (place: string, limits: Partial<HttpRequest>, signal?: AbortSignal) =>
    client.send({ method: "GET", url: `http://${place}/`, ...limits }, signal);

  // Opened before all the failures on the same server and read after them, to show that a limit or
  // an abort takes only its own request along.
  const other = await send(half, {});
  await assert.rejects(send(silent, { headTimeoutMs: 30 }), { code: "timeout" });
  // The generous head limit shows that the body's time is measured separately.
  await assert.rejects((await send(half, { headTimeoutMs: 5000, bodyTimeoutMs: 30 })).text(), { code: "timeout" });
  await assert.rejects((await send(half, { idleTimeoutMs: 30 })).text(), { code: "timeout" });
  await assert.rejects(send(silent, {}, AbortSignal.abort()), { code: "aborted" });
  await assert.rejects(send(silent, {}, AbortSignal.timeout(30)), { code: "aborted" });

  const abort = new AbortController();
  const response = await send(half, {}, abort.signal);
  assert.equal((await response.read())?.length, 4);
  // Two reads wait at once, and the abort must reject both, not just the one that asked first.
  const waiting = [response.read(), response.read()];
  abort.abort();
  for (const read of waiting) await assert.rejects(read, { code: "aborted" });
  assert.equal((await other.read())?.length, 4);
  other.close();
  await assert.rejects(other.read(), { code: "aborted" });
});

test("a server waits for a slow reader, who misses nothing", async (t) => {
  const size = 32 * 1024 * 1024;
  const block = Buffer.alloc(1024 * 1024, "0123456789abcdef");
  let connection: Socket | undefined;
  const place = await listen(
    t,
    createServer(async (request, response) => {
      connection = request.socket;
      response.writeHead(200, { "Content-Length": size });
      // Waits for "drain", so the server sends only as fast as the connection takes the bytes and
      // `bytesWritten` tells how far it got.
      for (let sent = 0; sent < size; sent += block.length) if (!response.write(block)) await once(response, "drain");
      response.end();
    }),
  );
  const response = await openClient(t).send({ method: "GET", url: `http://${place}/` });
  await setTimeout(300);
  // Nobody has read for 300 ms. Buffers on the way may fill, but a client that fetched ahead
  // without bound would have taken more than these 16 MiB.
  assert.ok(connection!.bytesWritten < size / 2, `${connection!.bytesWritten} bytes were sent to nobody`);
  const whole = Buffer.from(await response.bytes());
  // The length is checked too because the content repeats every 16 bytes: a gap of that size
  // wouldn't show in the comparison alone.
  assert.equal(whole.length, size);
  for (let at = 0; at < size; at += block.length) assert.ok(block.equals(whole.subarray(at, at + block.length)));
});

test("a body stands still only when the server is to blame, not its reader", async () => {
  const exchange = new HttpExchange({ idleTimeoutMs: 20 }, undefined);
  // Stands in for undici's controller, so that the test decides when data comes and can see
  // whether the exchange has paused.
  const controller = {
    paused: false,
    rawHeaders: [],
    pause: () => Object.assign(controller, { paused: true }),
    resume: () => Object.assign(controller, { paused: false }),
    abort: () => {},
  } as unknown as Dispatcher.DispatchController;
  exchange.onRequestStart(controller);
  exchange.onResponseStart(controller, 200, {});
  // One MiB at once is enough to make the exchange pause. From here on it is the reader who is
  // slow: 100 ms pass, five times the idle limit, without a failure. Reading the piece resumes the
  // flow, and only then does the server's silence count and end in "timeout".
  exchange.onResponseData(controller, Buffer.alloc(2 ** 20));
  assert.equal(controller.paused, true);
  const response = await exchange.response;
  await setTimeout(100);
  assert.equal((await response.read())?.length, 2 ** 20);
  assert.equal(controller.paused, false);
  await assert.rejects(response.read(), { code: "timeout" });
});

test("a piece of a body stays as it is while it is used, whatever else arrives", async (t) => {
  // Word number i of a body holds `start + i`. There are 4,194,304 words and the starts lie
  // 100,000,000 apart, so no value occurs in two bodies and each tells where it belongs.
  const words = new Uint32Array(4 * 1024 * 1024);
  const place = await listen(
    t,
    createServer((request, response) => {
      const start = Number(request.url?.slice(1));
      const body = Buffer.from(words.map((_, index) => start + index).buffer);
      if (start > 0) response.setHeader("Content-Length", body.length);
      response.end(body);
    }),
  );
  const client = openClient(t);
  async function check(start: number) {
    const response = await client.send({ method: "GET", url: `http://${place}/${start}` });
    let at = 0;
    await response.forEachPiece(async (piece) => {
      // The other downloads read in the meantime, and must not write over this piece.
      await setTimeout(1);
      // A piece may begin at any byte, which a `DataView` can read and a `Uint32Array` can't.
      const view = new DataView(piece.buffer, piece.byteOffset, piece.length);
      // Skips to the first whole word. With `at` = 6 this is (4 - 2) % 4 = 2, so reading starts at
      // byte 8 of the body, which is word 2. Words cut by the border between two pieces aren't
      // compared.
      const first = (4 - (at % 4)) % 4;
      for (let i = first; i + 4 <= piece.length; i += 4) {
        // The check is a plain comparison because it runs millions of times; the message is built
        // only on failure.
        if (view.getUint32(i, true) !== start + (at + i) / 4) assert.fail(`another body's bytes at ${at + i}`);
      }
      at += piece.length;
    });
    assert.equal(at, words.byteLength);
  }
  await Promise.all([check(0), check(100_000_000), check(200_000_000)]);
  // A second round on the same client, after three bodies have already gone through it.
  await Promise.all([check(300_000_000), check(0)]);
});

for (const isCut of [false, true]) {
  test(`a large body ${isCut ? "in small parts " : ""}goes through little memory`, async (t) => {
    const size = 32 * 1024 * 1024;
    const block = Buffer.alloc(isCut ? 64 * 1024 : 1024 * 1024);
    const place = await listen(
      t,
      createServer(async (_, response) => {
        // Without a length, Node sends the body in chunked encoding, so the client meets its 64
        // KiB blocks as separate parts.
        response.writeHead(200, isCut ? {} : { "Content-Length": size });
        for (let sent = 0; sent < size; sent += block.length) if (!response.write(block)) await once(response, "drain");
        response.end();
      }),
    );
    const response = await openClient(t).send({ method: "GET", url: `http://${place}/` });
    // Counts distinct buffers, not pieces. A fresh buffer for every 64 KiB of the 32 MiB would
    // make 512, so staying below 12 means that memory is used again, and a piece must not be kept
    // after its callback has ended.
    const memory = new Set<ArrayBufferLike>();
    await response.forEachPiece(async ({ buffer }) => {
      memory.add(buffer);
      // Makes the reader slower than the server.
      await setImmediate();
    });
    assert.ok(memory.size < 12, `${memory.size} blocks of memory`);
  });
}

test("a body that breaks off gives what came of it, then fails", async (t) => {
  const place = await listen(
    t,
    createRawServer((socket) =>
      socket.once("data", () => socket.end("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf")),
    ),
  );
  const client = openClient(t);
  const response = await client.send({ method: "GET", url: `http://${place}/` });
  // Gives the end of the connection time to arrive before the first read: the four bytes that came
  // must still be handed out ahead of the failure.
  await setTimeout(20);
  assert.equal((await response.read())?.length, 4);
  await assert.rejects(response.read(), { code: "failed" });

  const short = await client.send({
    method: "GET",
    url: `http://${await listenRaw(t, "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nfour")}/`,
  });
  // The fourth byte exceeds the limit of 3, although the body itself is complete and correct.
  await assert.rejects(short.bytes(3), { code: "tooLarge" });
});

test("who can't be reached is told from what is no address", async (t) => {
  const client = openClient(t);
  const closed = createRawServer();
  const place = await listen(t, closed);
  // Listening first and closing at once yields a port where nobody answers. The cleanup closes it
  // a second time, which does no harm without a callback.
  closed.close();
  await assert.rejects(client.send({ method: "GET", url: `http://${place}/` }), { code: "unreachable" });
  await assert.rejects(client.lookUp("nowhere.invalid"), { code: "unreachable" });
  await assert.rejects(client.send({ method: "GET", url: "http://nowhere.invalid/" }), { code: "unreachable" });
  // No host, another scheme, and a backslash that parsers read differently: some end the host
  // there, others take what stands before the "@" as a user name. They give "failed" and not
  // "unreachable", since `send` turns them down before it looks for any server.
  for (const url of ["https:foo/x", "ftp://host/", "http://good.example\\@evil.example/"]) {
    await assert.rejects(client.send({ method: "GET", url }), { code: "failed" }, url);
  }
});
