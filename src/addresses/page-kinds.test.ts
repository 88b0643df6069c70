/*
 * Checks how local origins separate the app's own pages from those of the web, and what may be
 * opened from outside. The origins outlive a test, so each one empties them in `finally`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isLocalPageOrigin, isOpenableFromOutside, isWebPageUrl, setLocalPageOrigins } from "./page-kinds.ts";

test("the app's own pages are no pages of the web", () => {
  assert.equal(isLocalPageOrigin("http://127.0.0.1:9000/a"), false);
  setLocalPageOrigins(["http://127.0.0.1:9000/activity", "about:blank"]);
  try {
    assert.equal(isLocalPageOrigin(" HTTP://127.0.0.1:9000/b#c "), true);
    assert.equal(isWebPageUrl("http://127.0.0.1:9000/b"), false);
    assert.equal(isWebPageUrl("http://127.0.0.1/"), true);
    // The scheme is compared as written, so "HTTP" in capitals doesn't count as a web page here.
    for (const other of ["HTTP://a.example/", "about:blank", "chrome-extension://a/"]) {
      assert.equal(isWebPageUrl(other), false, other);
    }
  } finally {
    setLocalPageOrigins([]);
  }
});

test("nobody outside opens the app's own pages, however their address is written", () => {
  setLocalPageOrigins(["http://hub.localhost/hub/"]);
  try {
    // All five spellings parse to the host "hub.localhost"; the check works on the parsed address,
    // not on the text.
    for (const place of [
      "hub.localhost/",
      "hub。localhost/",
      "ｈub.localhost/",
      "/hub.localhost/",
      "hub.localhost\\",
    ]) {
      assert.equal(isOpenableFromOutside(`http://${place}`), false, place);
    }
    // Whole origins are compared, so a longer host that merely begins alike stays open.
    assert.equal(isOpenableFromOutside("HTTP://hub.localhost.example"), true);
  } finally {
    setLocalPageOrigins([]);
  }
});
