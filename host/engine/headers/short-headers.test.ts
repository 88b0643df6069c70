import assert from "node:assert/strict";
import { test } from "node:test";
import { shortHeaders } from "./short-headers.ts";

test("long cookies don't keep out the page from which a film was asked for", () => {
  const headers = { Cookie: "a".repeat(8100), Referer: `https://site.example/${"film/".repeat(20)}` };
  assert.deepEqual(shortHeaders(headers), { Referer: headers.Referer });
});
