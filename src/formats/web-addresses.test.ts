/*
 * Runs tables of addresses through the origin, scheme and file-name helpers, where null or an
 * empty text stands for a refusal. The loops over a table pass the input as the assertion's
 * message, so a failure names its entry.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseUri } from "./uri.ts";
import {
  decodeUrlComponentSafe,
  isHttpUrlWithHost,
  lastPathSegment,
  originOfUrl,
  webAddressOf,
} from "./web-addresses.ts";

test("origins always carry their port", () => {
  const cases = {
    "HTTPS://Shop.EXAMPLE/Path": "https://shop.example:443",
    "http://shop.example:8080": "http://shop.example:8080",
    "ftp://shop.example/": null,
    "https:shop.example": null,
    "https:///x": null,
  };
  for (const [url, origin] of Object.entries(cases)) assert.equal(originOfUrl(url), origin, url);
});

test("web addresses are told from other texts", () => {
  // Neither spaces around the address nor capitals in its scheme matter.
  assert.equal(isHttpUrlWithHost(" HTTP://a "), true);
  for (const other of [null, "", "a", "file:///a", "http://"]) assert.equal(isHttpUrlWithHost(other), false);
});

test("a web address may lack its scheme", () => {
  const cases = {
    "https://a.example/x": "https://a.example/x",
    "127.0.0.1:8765": "http://127.0.0.1:8765",
    "localhost:8080/x": "http://localhost:8080/x",
    "a.example?to=https://b.example": "http://a.example?to=https://b.example",
    "javascript:alert(1)": null,
    "file:///etc/hosts": null,
    "/etc/hosts": null,
    "two words": null,
    "localhost:99999": null,
    "": null,
  };
  for (const [text, address] of Object.entries(cases)) assert.equal(webAddressOf(text), address, text);
});

test("file names are read from the path", () => {
  // The slash in "?e/f" belongs to the query and doesn't split the path.
  const cases = { "http://a/b/c%20d?e/f": "c d", "http://a/b/": "", "http://a": "", "http://a/%zz": "" };
  for (const [url, name] of Object.entries(cases)) assert.equal(lastPathSegment(parseUri(url)), name, url);
  assert.equal(lastPathSegment(null), "");
  // One broken escape leaves the whole text as it was, valid escapes included.
  assert.equal(decodeUrlComponentSafe("%E4%BD%A0%zz"), "%E4%BD%A0%zz");
});
