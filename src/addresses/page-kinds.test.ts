import assert from "node:assert/strict";
import { test } from "node:test";
import { isLocalPageOrigin, isWebPageUrl, setLocalPageOrigins } from "./page-kinds.ts";

test("the app's own pages are no pages of the web", () => {
  assert.equal(isLocalPageOrigin("http://127.0.0.1:9000/a"), false);
  setLocalPageOrigins(["http://127.0.0.1:9000/activity", "about:blank"]);
  try {
    assert.equal(isLocalPageOrigin(" HTTP://127.0.0.1:9000/b#c "), true);
    assert.equal(isWebPageUrl("http://127.0.0.1:9000/b"), false);
    assert.equal(isWebPageUrl("http://127.0.0.1/"), true);
    for (const other of ["HTTP://a.example/", "about:blank", "chrome-extension://a/"]) {
      assert.equal(isWebPageUrl(other), false, other);
    }
  } finally {
    setLocalPageOrigins([]);
  }
});
