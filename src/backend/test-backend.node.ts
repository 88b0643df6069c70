import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { openTestPlatform, type TestPlatform } from "../platform/test-platform.node.ts";
import type { Clock } from "../toolkit/clock.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import type { ApiEndpoint } from "./api-endpoint.ts";
import { BackendClient } from "./backend-client.ts";

export interface ReceivedRequest {
  /** "GET /api/v1/account/me?x=1" */
  readonly line: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly token: string | null;
  readonly body: unknown;
}

export interface Reply {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** A text is sent as it stands, everything else as JSON. */
  readonly body?: unknown;
}

/** A cut connection in place of a reply. */
export const hangUp = "hangUp";

export interface TestBackend {
  readonly platform: TestPlatform;
  readonly clock: FakeClock;
  readonly client: BackendClient;
  readonly received: ReceivedRequest[];
  /** What the server answers; a test may change it at any time. */
  answer: (request: ReceivedRequest) => Reply | typeof hangUp | Promise<Reply | typeof hangUp>;
}

/** An HTTP server on this machine with a client of it. The server's clock shows what the test's clock shows. */
export async function openTestBackend(
  test: { after(release: () => Promise<void>): void },
  answer: TestBackend["answer"],
  options: { basePath?: string; timeoutMs?: number; endpoint?: Partial<ApiEndpoint>; clock?: Clock } = {},
): Promise<TestBackend> {
  const clock = new FakeClock();
  const server = createServer(async (request, response) => {
    const text = (await request.toArray()).join("");
    const headers = request.headers as Record<string, string>;
    const received: ReceivedRequest = {
      line: `${request.method} ${request.url}`,
      headers,
      token: headers.authorization?.replace("Bearer ", "") ?? null,
      body: text === "" ? null : JSON.parse(text),
    };
    backend.received.push(received);
    const reply = await backend.answer(received);
    if (reply === hangUp) return void request.socket.destroy();
    const { status = 200, body = "" } = reply;
    response.writeHead(status, {
      "content-type": "application/json",
      date: new Date(clock.now()).toUTCString(),
      ...reply.headers,
    });
    response.end(typeof body === "string" ? body : JSON.stringify(body));
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const platform = openTestPlatform(test);
  test.after(async () => {
    server.closeAllConnections();
    server.close();
  });
  const baseUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}${options.basePath ?? ""}`;
  const endpoint: ApiEndpoint = { environment: "test", baseUri, ...options.endpoint };
  const client = new BackendClient({ ...options, http: platform.http, endpoint, clock: options.clock ?? clock });
  const backend: TestBackend = { platform, clock, client, received: [], answer };
  return backend;
}

/** An error as the server words it. */
export function refusal(status: number, code: string, details: Record<string, unknown> = {}): Reply {
  return { status, body: { error: { code, message: "" }, ...details } };
}
