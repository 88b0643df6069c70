/**
 * What the app adds to a request to its servers: the way from the page over the host, headers, and the reading of the
 * reply. Beside it the same request without the app, and the built-in JSON parser.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { request } from "undici";
import { AppHost } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { BackendClient } from "../src/backend/backend-client.ts";
import { parseTypedJson } from "../src/formats/json.ts";
import { createPagePlatform } from "../src/platform/page-platform.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import { connectAsPage } from "./connect-as-page.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const REQUESTS = 400;
const PARSES = 100;

export default async function bench(): Promise<Measure[]> {
  // The parser has its turn only when the requests are done and the host and the server are gone,
  // so they don't compete for the machine.
  return [...(await measureRequests()), measureParser()];
}

async function measureRequests(): Promise<Measure[]> {
  await buildApp();
  const reply = JSON.stringify({
    id: "u_7d1f",
    username: "mira",
    email: null,
    display_name: "Mira",
    has_password: true,
  });
  // Answers whatever path is asked with the same text, made once beforehand, so the server costs
  // both ways the same. Port 0 lets the system pick a free one.
  const server = createServer((_, response) => {
    response.setHeader("Content-Type", "application/json");
    response.end(reply);
  }).listen(0, "127.0.0.1");
  // Until the server listens it has no address, and the port in the next line could not be read.
  await once(server, "listening");
  const baseUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const host = await AppHost.start({ NIMBREL_CLOUD: "off" });
  try {
    // This replaces the global WebSocket of the whole process. The bare requests don't go through
    // it, as undici speaks HTTP by itself.
    const connection = await connectAsPage(host.address);
    const { http } = createPagePlatform(connection, host.address);
    const client = new BackendClient({ http, endpoint: { environment: "test", baseUri }, clock: systemClock });
    const path = "/api/v1/account/me";
    const bare: number[] = [];
    const app: number[] = [];
    for (let i = 0; i < REQUESTS; i++) {
      // The bare request reads and parses its reply, too, so the difference holds only what the
      // app does beyond that. One of each in every pass lets a busy moment meet both.
      bare.push(await timed(async () => (await request(baseUri + path)).body.json()));
      app.push(await timed(() => client.get(path)));
    }
    // The goal is for the difference of the two medians: with 1 ms bare and 2.2 ms through the
    // app, 1.2 ms are reported.
    const usual = percentile(bare, 0.5);
    return [
      { what: "a bare request, 50 % within", value: usual, unit: "ms" },
      { what: "more through the app", value: percentile(app, 0.5) - usual, unit: "ms", goal: { atMost: 1.5 } },
    ];
  } finally {
    await host.dispose();
    // Connections that were kept alive for further requests would otherwise hold up the closing.
    server.closeAllConnections();
    server.close();
  }
}

/** A page of changes as the sync of bookmarks gets it. */
function measureParser(): Measure {
  // Mixes long numbers, booleans, empty strings and text with digits in it. The versions run from
  // 1772353800100 to 1772353803599, one below the cursor.
  const items = Array.from({ length: 3500 }, (_, i) => ({
    id: `0b9c4a${i}-51f0-4c8e-9a77-2f60d3c1${i}`,
    version: 1772353800100 + i,
    title: `News of the day, part ${i}`,
    url: `https://a.example/some/path/${i}?page=3.0&sort=newest`,
    is_folder: false,
    sort: i,
    parent_id: "",
    created_at: "2026-03-01T08:00:00.000Z",
    updated_at: "2026-03-01T08:30:00.000Z",
  }));
  const text = JSON.stringify({ cursor: "1772353803600", has_more: false, items });
  const times = { builtIn: [] as number[], app: [] as number[] };
  for (let i = 0; i < PARSES; i++) {
    // Both parse the very same string in each pass, and what they return is thrown away.
    for (const [name, parse] of [
      ["builtIn", JSON.parse],
      ["app", parseTypedJson],
    ] as const) {
      const start = performance.now();
      parse(text);
      times[name].push(performance.now() - start);
    }
  }
  const value = percentile(times.app, 0.5) / percentile(times.builtIn, 0.5);
  // All of the text is ASCII, so its length in characters is also its size in bytes.
  return {
    what: `reading ${(text.length / 1024 ** 2).toFixed(1)} MB of JSON`,
    value,
    unit: "× the built-in time",
    goal: { atMost: 2 },
  };
}
