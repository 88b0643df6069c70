/*
 * Checks the strict decoder, which takes a text only if encoding its bytes again gives the same
 * text, against the lenient one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodeBase64, decodeBase64Lenient, encodeBase64, encodeBase64Url } from "./base64.ts";

/**
 * The first three bytes give the six-bit values 62, 63, 63, 62, so both letters in which the
 * alphabets differ occur; the fourth leaves a remainder that needs padding.
 */
const bytes = Uint8Array.of(0xfb, 0xff, 0xfe, 0x01);

test("base64 is taken only in its one canonical form", () => {
  assert.equal(encodeBase64(bytes), "+//+AQ==");
  assert.equal(encodeBase64Url(bytes), "-__-AQ");
  assert.deepEqual(decodeBase64("+//+AQ=="), bytes);
  assert.deepEqual(decodeBase64("-__-AQ", "url"), bytes);
  assert.deepEqual(decodeBase64(""), new Uint8Array());
  // Without padding, with stray last bits, of the other alphabet, with a line break, with too much padding.
  for (const text of ["+//+AQ", "+//+AR==", "-__-AQ==", "+//+\nAQ==", "+//+AQ===", "A", "é"]) {
    assert.equal(decodeBase64(text), null, text);
  }
  assert.equal(decodeBase64("+//+AQ", "url"), null);
});

test("lenient base64 takes both alphabets but no white space", () => {
  for (const text of ["+//+AQ==", "-__-AQ", "-//+AQ"]) assert.deepEqual(decodeBase64Lenient(text), bytes, text);
  for (const text of ["+//+ AQ", "A", "é"]) assert.equal(decodeBase64Lenient(text), null, text);
});
