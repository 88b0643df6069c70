/*
 * Runs the client against a test backend whose answer each test chooses, then checks what the
 * client returned or threw and what the backend received. Two tables drive many of the tests: one
 * maps replies to results, the other maps refused tokens to the tokens that must be sent. The
 * tests of refusals put a scripted session into `client.account`, and the client reads its token
 * and generation around each step. Where a test assigns `answer` anew, later requests get the new
 * reply while `received` keeps growing, so the order of calls within a test matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ApiException } from "./api-exception.ts";
import type { BackendSession } from "./backend-client.ts";
import { hangUp, openTestBackend, type Reply, refusal } from "./test-backend.node.ts";

const html = { "content-type": "text/html" };
/**
 * Both odd types are deliberate: "yes" is no boolean, so `retryable` becomes null, and the number
 * 7 is turned into the text "7".
 */
const conflict = { error: { code: "version_conflict", message: "m", retryable: "yes" }, request_id: 7 };

/**
 * Integers are expected as bigints because the client parses them so. An envelope counts for
 * relative paths such as "checkin/today", where its code outranks the HTTP status: status 400 with
 * code 200 is a success, status 200 with code 500 an error.
 */
const replies: [what: string, path: string, reply: Reply, expected: unknown][] = [
  ["a reply without an envelope", "/api/v1/x", { body: { code: 500, data: 1 } }, { code: 500n, data: 1n }],
  ["no content", "/api/v1/x", { status: 204 }, null],
  ["an empty reply", "/api/v1/x", {}, null],
  ["a reply that hasn't changed", "/api/v1/x", { status: 304 }, null],
  ["an enveloped reply", "checkin/today", { status: 400, body: { code: 200, data: [1] } }, [1n]],
  [
    "an enveloped error",
    "checkin/today",
    { body: { code: 500, data: 1, msg: "x" } },
    { code: 500, errorCode: null, message: "x", body: 1n },
  ],
  ["an error without a body", "/api/v1/x", { status: 404 }, { code: 404, errorCode: null, message: "Not Found" }],
  ["no JSON", "/api/v1/x", { status: 500, headers: html, body: "<p>" }, { code: 500, message: "bad json" }],
  [
    "an error",
    "/api/v1/x",
    { status: 409, body: conflict },
    { code: 409, errorCode: "version_conflict", message: "m", httpStatus: 409, retryable: null, requestId: "7" },
  ],
  ["an older error", "/api/v1/x", { status: 422, body: { code: 12, title: "t" } }, { errorCode: "12", message: "t" }],
  [
    "a redirect, which is no success",
    "/api/v1/x",
    { status: 307, headers: { location: "http://127.0.0.1:9/" } },
    { code: 307 },
  ],
];
for (const [what, path, reply, expected] of replies) {
  test(`reads ${what}`, async (t) => {
    const { client } = await openTestBackend(t, () => reply);
    const result = await client.get(path).catch((error: unknown) => error);
    if (!(result instanceof ApiException)) return assert.deepEqual(result, expected);
    // Of an error, the fields that the row names are compared, so a row can leave out what it
    // isn't about.
    const shown = Object.keys(expected as object).map((key) => [key, result[key as keyof ApiException]]);
    assert.deepEqual(Object.fromEntries(shown), expected);
  });
}

test("requests say what the server needs to know, at the root of its host", async (t) => {
  const headers: unknown[] = [];
  // The prefix must vanish: paths are resolved against "/v1/" at the root of the host, so
  // "auth/login" becomes "/v1/auth/login" and "/api/v1/x" stays as it is.
  const backend = await openTestBackend(t, () => ({ headers: { etag: '"1"' } }), { basePath: "/some/prefix" });
  const { client, received } = backend;
  await client.get("/api/v1/x", { query: { "a b": "c&d" }, onResponseHeaders: (map) => headers.push(map.get("etag")) });
  await client.get("auth/login", { query: {}, headers: { "accept-language": "xx" } });
  // The id is 2^53 + 1, which a number can't hold exactly, and `JSON.stringify` would throw on a
  // bigint.
  await client.delete("/api/v1/x", { body: { id: 9007199254740993n } });
  assert.deepEqual(
    received.map(({ line }) => line),
    ["GET /api/v1/x?a+b=c%26d", "GET /v1/auth/login", "DELETE /api/v1/x"],
  );
  assert.deepEqual(headers, ['"1"']);
  assert.match(
    received[0]!.headers["x-request-id"]!,
    /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/,
  );
  assert.equal(received[0]!.headers["content-type"], undefined);
  assert.equal(received[1]!.headers["accept-language"], "xx");
  assert.equal(received[2]!.headers["content-type"], "application/json");
  // Two leading slashes name another host. The client compares origins before it sends anything,
  // so the token can't leave for that host.
  await assert.rejects(client.get("//127.0.0.1:9/x"), /no path of the backend/);
});

test("signed requests carry what the server can check", async (t) => {
  const signing = { appId: "app", key: "secret" };
  const { client, received, clock } = await openTestBackend(t, () => ({}), { endpoint: { signing } });
  clock.setNow(1_800_000_000_999);
  await client.get("adm/users", { query: { b: "2", a: "1" } });
  const { headers } = received[0]!;
  const empty = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
  // The signed path lacks "/v1/adm", the query is sorted by name, and the 999 milliseconds are cut
  // off. The nonce is random, so it is taken from the request received.
  const text = `GET\n/users\na=1&b=2\n${empty}\n1800000000\n${headers["x-nonce"]}`;
  const { createHmac } = await import("node:crypto");
  assert.equal(headers["x-signature"], createHmac("sha256", "secret").update(text).digest("hex"));
});

test("what doesn't answer in time fails", { timeout: 10_000 }, async (t) => {
  const backend = await openTestBackend(t, () => new Promise(() => {}), { timeoutMs: 20 });
  await assert.rejects(backend.client.get("/api/v1/x"), { code: -1, message: "timeout" });
  // A connection that breaks off has the same code as a timeout, but another message, which isn't
  // pinned here.
  backend.answer = () => hangUp;
  await assert.rejects(backend.client.get("/api/v1/x"), { code: -1 });
});

test("the server's clock is followed, but not that of whoever stands in front of it", async (t) => {
  const backend = await openTestBackend(t, () => ({ body: [] }));
  const { client, clock } = backend;
  const hourAhead = { date: new Date(clock.now() + 3_600_000).toUTCString() };
  // Each of these replies fails one condition: a server error, a type other than JSON, and a date
  // whose form doesn't match.
  for (const reply of [
    { status: 500, headers: hourAhead },
    { headers: { ...html, ...hourAhead } },
    { headers: { date: hourAhead.date.toLowerCase() } },
  ]) {
    backend.answer = () => reply;
    await client.get("/api/v1/x").catch(() => {});
    assert.equal(client.serverOffsetMs, 0);
  }
  backend.answer = () => ({ headers: hourAhead });
  await client.get("/api/v1/x");
  // The hour plus the 500 ms that the client adds because the header has whole seconds.
  assert.equal(client.serverOffsetMs, 3_600_500);
  assert.equal(client.serverNowSeconds, Math.trunc((clock.now() + 3_600_500) / 1000));
});

/** A session whose first token is refused and which gets a new one when it is asked to. */
class TestSession implements BackendSession {
  generation = 1;
  token = "old";
  readonly ended: unknown[] = [];
  readonly #canRefresh: boolean;

  constructor(canRefresh = true) {
    this.#canRefresh = canRefresh;
  }

  async accessToken(): Promise<string> {
    return this.token;
  }

  /**
   * The generation stays the same, since a refresh continues the session; a change would make the
   * client give up with -3 instead of repeating the request.
   */
  async refreshAfterUnauthorized(): Promise<boolean> {
    if (this.#canRefresh) this.token = "new";
    return this.#canRefresh;
  }

  onAuthFailure(error: ApiException, token: string | null): void {
    this.ended.push([error.errorCode, token]);
  }
}

/**
 * `refuse` maps a token to the error code that it is answered with; `tokens` are those the backend
 * must see, in order.
 */
const refusals: [
  what: string,
  refuse: Record<string, string>,
  canRefresh: boolean,
  tokens: string[],
  ended: unknown[],
][] = [
  ["one refused token is replaced", { old: "unauthorized" }, true, ["old", "new"], []],
  ["a second refusal is final", { old: "unauthorized", new: "unauthorized" }, true, ["old", "new"], []],
  ["other refusals aren't about the token", { old: "vault_locked" }, true, ["old"], []],
  ["without a new token the refusal stands", { old: "unauthorized" }, false, ["old"], []],
  ["a dead session ends", { old: "invalid_refresh_token" }, true, ["old"], [["invalid_refresh_token", "old"]]],
  [
    "a session may end at the second try",
    { old: "unauthorized", new: "invalid_refresh_token" },
    true,
    ["old", "new"],
    [["invalid_refresh_token", "new"]],
  ],
];
for (const [what, refuse, canRefresh, tokens, ended] of refusals) {
  test(what, async (t) => {
    const backend = await openTestBackend(t, ({ token }) => (refuse[token!] ? refusal(401, refuse[token!]!) : {}));
    const session = new TestSession(canRefresh);
    backend.client.account = session;
    // The last token sent decides the outcome: if it isn't in `refuse`, the request must succeed.
    const last = refuse[tokens.at(-1)!];
    const request = backend.client.get("/api/v1/x");
    await (last ? assert.rejects(request, { errorCode: last }) : request);
    assert.deepEqual(
      backend.received.map(({ token }) => token),
      tokens,
    );
    assert.deepEqual(session.ended, ended);
  });
}

test("a request of one account never goes out in the name of the next", async (t) => {
  const backend = await openTestBackend(t, () => refusal(401, "unauthorized"));
  const session = new TestSession();
  backend.client.account = session;
  // The account changes while the token is being fetched, so the client must stop before sending.
  session.accessToken = async () => {
    session.generation++;
    return "other";
  };
  await assert.rejects(backend.client.get("/api/v1/x"), { code: -3 });
  assert.equal(backend.received.length, 0);

  session.accessToken = async () => "old";
  // Now the change comes while the request is under way: the 401 must lead to neither a refresh
  // nor a second try.
  backend.answer = () => {
    session.generation++;
    return refusal(401, "unauthorized");
  };
  await assert.rejects(backend.client.get("/api/v1/x"), { code: -3 });
  // Without `auth` the session isn't consulted, so the request goes out with no token, whatever
  // the generation.
  await backend.client.get("/api/v1/x", { auth: false }).catch(() => {});
  assert.deepEqual(
    backend.received.map(({ token }) => token),
    ["old", null],
  );
});
