/*
 * Runs `engineDisplayAddress` over a table of templates, one test for each row.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { engineDisplayAddress } from "./engine-display-address.ts";

const cases: [what: string, template: string, shown: string][] = [
  ["without scheme and www.", "https://WWW.searchhost/s?q={q}", "searchhost/s?q={q}"],
  ["without a user's name", "http://user@host/x?q={q}", "host/x?q={q}"],
  ["as it is when www. is all there is", "https://www./s?q={q}", "www./s?q={q}"],
  ["as it is when it is no web address", "ftp://host/{q}", "ftp://host/{q}"],
];
for (const [what, template, shown] of cases) {
  test(`an engine's address is shown ${what}`, () => assert.equal(engineDisplayAddress(template), shown));
}
