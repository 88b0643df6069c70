/*
 * Fetches a picture from a test cloud through `CloudPages` and checks that the policy which
 * sandboxes it arrives with it.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import { get } from "node:https";
import { test } from "node:test";
import { TestCloud } from "../../../cloud/test-cloud.node.ts";
import { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { CloudPages } from "./cloud-pages.node.ts";

test("what people keep in the cloud may do nothing when it is opened as a page", async (t) => {
  const cloud = await TestCloud.start(t);
  const http = new NodeHttpClient({ cloud: cloud.place });
  t.after(() => http.close());
  const pages = await CloudPages.start(http);
  t.after(() => pages.stop());
  const [, host, port] = /^MAP (.+):443 .+:(\d+)$/.exec(pages.rules[0]!)!;
  const place = `https://127.0.0.1:${port}/media/feed/pictures/aurora-tall.webp`;
  // No resolver knows Chromium's rule, so the request goes to the address itself and names the
  // host in its header. The certificate is self-signed, hence no check.
  const [answer] = (await once(get(place, { headers: { host }, rejectUnauthorized: false }), "response")) as [
    IncomingMessage,
  ];
  // Nobody reads the body; unless it is discarded, it would keep the connection busy.
  answer.resume();
  assert.deepEqual([answer.statusCode, answer.headers["content-security-policy"]], [200, "sandbox"]);
});
