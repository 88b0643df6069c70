/*
 * Checks what a line typed into the address bar opens, from the raw text to the final URL. One
 * test per table row runs against a made-up engine; two more cover a missing engine and
 * searchLineFor, whose result goes back through resolveOmniboxInput.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveActivityPage } from "../addresses/internal-addresses.ts";
import { InternalPageRegistry } from "../addresses/internal-pages.ts";
import { SearchEngine } from "../brand/search-engine.ts";
import { resolveOmniboxInput, searchLineFor } from "./omnibox-input.ts";

/**
 * The port and the second {q} matter: a search without terms must open the origin with its port,
 * and both placeholders must be filled.
 */
const engine = new SearchEngine({ id: "a", name: "A", url: "https://a.example:8443/find?q={q}&again={q}" });
const search = (encoded: string) => `https://a.example:8443/find?q=${encoded}&again=${encoded}`;

const cases: [typed: string, opened: string][] = [
  [" ", "https://a.example:8443/"],
  ["?", "https://a.example:8443/"],
  ["?foo.bar", search("foo.bar")],
  ["foo.bar", "https://foo.bar"],
  [" Foo.BAR/path ", "https://Foo.BAR/path"],
  ["1.5", "https://1.5"],
  ["localhost:8080/x", "http://localhost:8080/x"],
  ["news.localhost:7507", "http://news.localhost:7507"],
  ["printer.local/jobs", "http://printer.local/jobs"],
  ["172.31.255.1", "http://172.31.255.1"],
  ["172.32.0.1", "https://172.32.0.1"],
  ["LOCALHOST", search("LOCALHOST")],
  ["foo.bar?q=1", search("foo.bar%3Fq%3D1")],
  ["foo.bar/?q=1", "https://foo.bar/?q=1"],
  ["HTTP://Foo.bar/a b", "HTTP://Foo.bar/a b"],
  ["MAILTO:someone", "MAILTO:someone"],
  ["sms:123", search("sms%3A123")],
  ["me@localhost", search("me%40localhost")],
  ["a b.bar", search("a+b.bar")],
  ["a+b 50% a*b -._~ $&", search("a%2Bb+50%25+a%2Ab+-._~+%24%26")],
  ["例子.中国", search("%E4%BE%8B%E5%AD%90.%E4%B8%AD%E5%9B%BD")],
];
for (const [typed, opened] of cases) {
  test(`"${typed}" opens ${opened}`, () => assert.equal(resolveOmniboxInput(typed, engine), opened));
}

test("without an engine only addresses open", () => {
  assert.equal(resolveOmniboxInput("foo bar", null), null);
  assert.equal(resolveOmniboxInput("foo.bar", null), "https://foo.bar");
});

test("hot words are searched, whatever they look like", () => {
  // "?why" becomes "??why": one mark is cut off, the other is searched for as %3Fwhy. Replacing
  // one %20 is enough, as no entry has more than one blank.
  for (const words of ["plain words", "evil.example/x", "page:settings", "about:blank", "?why", "data:text/html,x"]) {
    assert.equal(
      resolveOmniboxInput(searchLineFor(words), engine),
      search(encodeURIComponent(words).replace("%20", "+")),
    );
    assert.equal(resolveActivityPage(InternalPageRegistry.shared, searchLineFor(words)), null);
  }
});
