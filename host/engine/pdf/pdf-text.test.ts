/*
 * Checks `PdfText` on one small text whose places can be counted by hand: each query is searched
 * with `find`, and each match goes through `fragmentsOf`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PdfText } from "./pdf-text.ts";

const text = new PdfText("The mayor came.\nThe mayor left - CAFÉ (now)\n市长为大桥剪彩，市\n民来到河边");

/**
 * The outer list has one entry for each match. The second "mayor" starts at 20: five letters
 * before it (" The ") or two after it (" l") are the least that make it unique, and the leading
 * space then pulls in the full stop.
 */
const cases: [what: string, query: string, fragments: string[][]][] = [
  ["words over the end of a line", "came. the", [["came.%20The"]]],
  ["no word that a line only seems to hold", "came.the", []],
  ["other capitals and accents", "cafe (n", [["CAF%C3%89%20(n"]]],
  ["a dash, which fragments use themselves", "left -", [["left%20%2D"]]],
  ["Chinese words over the end of a line", "市民", [["%E5%B8%82%20%E6%B0%91"]]],
  ["the second of two by the little that tells them apart", "mayor", [["mayor"], [".%20The-,mayor", "mayor,-l"]]],
];
for (const [what, query, fragments] of cases) {
  test(`the text of a PDF document gives ${what}`, () => {
    assert.deepEqual(
      text.find(query).map((match) => text.fragmentsOf(match)),
      fragments,
    );
  });
}

test("a document of nothing but spaces or one letter doesn't hold up or fill the host", () => {
  assert.deepEqual(new PdfText(" ".repeat(1e6)).find(" b"), []);
  assert.equal(new PdfText("b".repeat(1e6)).find("b").length, 100_000);
});
