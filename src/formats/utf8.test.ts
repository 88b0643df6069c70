/*
 * Both decoders keep a leading U+FEFF and differ only on broken input: the strict one gives null,
 * the lossy one a replacement character.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodeUtf8, decodeUtf8Lossy, encodeUtf8 } from "./utf8.ts";

test("UTF-8 keeps its byte-order mark and shows where it is broken", () => {
  assert.equal(decodeUtf8(encodeUtf8("\ufeffé")), "\ufeffé");
  assert.equal(decodeUtf8Lossy(encodeUtf8("\ufeffé")), "\ufeffé");
  // 0xC3 announces a second byte that never comes.
  assert.equal(decodeUtf8(Uint8Array.of(0x61, 0xc3)), null);
  assert.equal(decodeUtf8Lossy(Uint8Array.of(0x61, 0xc3)), "a\ufffd");
});
