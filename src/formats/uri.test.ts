/*
 * Covers splitting, resolving, changing and escaping of addresses. Splitting comes first because
 * the other address functions parse their input or their result with it. Resolving is tested
 * twice: against fixed answers, and by comparing the quick resolver for whole documents with the
 * plain function.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  decodeFormText,
  decodeUriText,
  encodeFormComponent,
  encodeUriComponent,
  parseUri,
  queryParametersOf,
  referenceResolver,
  resolveUri,
  type Uri,
  withParts,
  withQuery,
} from "./uri.ts";

test("addresses are split without being rewritten", () => {
  const cases: [text: string, expected: Partial<Uri> | null][] = [
    ["https:foo/x", { scheme: "https", authority: null, host: "", path: "foo/x" }],
    ["https://A.example:443", { host: "a.example", port: 443, path: "", query: null, fragment: null }],
    ["http://127.1/?", { host: "127.1", path: "/", query: "", fragment: null }],
    ["HTTP://me:pw@x@Host:/a b/%zz?q=?/#f#?", { scheme: "http", userInfo: "me:pw@x", host: "host", port: null }],
    ["http://[FE80::1%25en0]:8080/", { host: "fe80::1%25en0", port: 8080 }],
    ["http://%31%32%37.0.0.1/%31", { host: "127.0.0.1", path: "/%31" }],
    ["//host/x", { scheme: "", host: "host", path: "/x" }],
    ["data:text/plain,a\nb?c", { scheme: "data", path: "text/plain,a\nb", query: "c" }],
    ["", { scheme: "", path: "" }],
    [" https://a/", null],
    ["127.0.0.1:8080", null],
    [":x", null],
    ["http://a:8x/", null],
    ["http://[::1/", null],
    ["http://[1:2]/", null],
    ["http://a b/", null],
    // Browsers end the host at the "\" and would open evil.example.
    ["https://evil.example\\@good.example/", null],
    ["https://ev\til.example/", null],
  ];
  for (const [text, expected] of cases) {
    const uri = parseUri(text);
    // Laying the expected parts over the parsed ones compares just the parts a case names, and
    // that `text` is unchanged.
    if (expected === null || uri === null) assert.equal(uri, expected, text);
    else assert.deepEqual({ ...uri, ...expected, text }, uri, text);
  }
});

test("references resolve like the examples of RFC 3986", () => {
  const cases = {
    "g:h": "g:h",
    g: "http://a/b/c/g",
    "./g": "http://a/b/c/g",
    "g/": "http://a/b/c/g/",
    "/g": "http://a/g",
    "//g": "http://g",
    "?y": "http://a/b/c/d;p?y",
    "g?y": "http://a/b/c/g?y",
    "#s": "http://a/b/c/d;p?q#s",
    "g#s": "http://a/b/c/g#s",
    "g?y#s": "http://a/b/c/g?y#s",
    ";x": "http://a/b/c/;x",
    "g;x": "http://a/b/c/g;x",
    "g;x?y#s": "http://a/b/c/g;x?y#s",
    "": "http://a/b/c/d;p?q",
    ".": "http://a/b/c/",
    "./": "http://a/b/c/",
    "..": "http://a/b/",
    "../": "http://a/b/",
    "../g": "http://a/b/g",
    "../..": "http://a/",
    "../../": "http://a/",
    "../../g": "http://a/g",
    "../../../g": "http://a/g",
    "../../../../g": "http://a/g",
    "/./g": "http://a/g",
    "/../g": "http://a/g",
    "g.": "http://a/b/c/g.",
    ".g": "http://a/b/c/.g",
    "g..": "http://a/b/c/g..",
    "..g": "http://a/b/c/..g",
    "./../g": "http://a/b/g",
    "./g/.": "http://a/b/c/g/",
    "g/./h": "http://a/b/c/g/h",
    "g/../h": "http://a/b/c/h",
    "g;x=1/./y": "http://a/b/c/g;x=1/y",
    "g;x=1/../y": "http://a/b/c/y",
    "g?y/./x": "http://a/b/c/g?y/./x",
    "g?y/../x": "http://a/b/c/g?y/../x",
    "g#s/./x": "http://a/b/c/g#s/./x",
    "g#s/../x": "http://a/b/c/g#s/../x",
    "http:g": "http:g",
  };
  const base = "http://a/b/c/d;p?q";
  const resolve = referenceResolver(base);
  for (const [reference, expected] of Object.entries(cases)) {
    assert.equal(resolveUri(base, reference)?.text, expected, reference);
    // The resolver cuts and joins strings where `resolveUri` parses again, so both need the same
    // table.
    assert.equal(resolve(reference), expected, reference);
  }
  // The scheme is lower-cased, but the authority is copied as written, with its capital and its
  // default port.
  assert.equal(resolveUri("HTTPS://Host:443", "a/../b")?.text, "https://Host:443/b");
  // The path of this address doesn't start with "/", so its "/../" is data and must survive.
  const picture = "data:image/svg+xml,<g/><a/../>";
  assert.equal(resolveUri("http://a/", picture)?.text, picture);
});

test("the references of one document mean the same when they are resolved together", () => {
  const bases = [
    "HTTPS://Me@Host:1",
    "http://a?x/y",
    "http://a/b//c/../d/?x#f",
    "file:///a/b",
    "data:a/b",
    "http://a b/",
    "/a/b",
  ];
  const references = [
    "",
    "?",
    "#f",
    "?x/../y",
    "b/",
    "..",
    "../..//x/",
    "../../../../x?/..",
    "./x:1",
    "x:1",
    "/../x/./",
    "//",
    "a\\..",
    "%2e%2e/x",
  ];
  for (const base of bases) {
    const resolve = referenceResolver(base);
    for (const reference of references)
      assert.equal(resolve(reference), resolveUri(base, reference)?.text ?? null, `${base} ${reference}`);
  }
});

test("replaced parts stay within their place", () => {
  const uri = parseUri("http://me@Host:81/a?x=1#f")!;
  const cases: [changed: Uri, text: string][] = [
    [withQuery(uri, { q: "a b*~", "&": "=" }), "http://me@Host:81/a?q=a+b%2A~&%26=%3D#f"],
    [withQuery(uri, new Map()), "http://me@Host:81/a#f"],
    [withParts(uri, { host: "::1", path: "b?c", query: "#", fragment: null }), "http://me@[::1]:81/b%3Fc?%23"],
    [withParts(parseUri("a:b")!, { path: "//c" }), "a:/.//c"],
  ];
  for (const [changed, text] of cases) assert.equal(changed.text, text);
});

test("query parameters keep their place when one is changed", () => {
  const uri = parseUri("http://a/?b=1+%2B&a=%zz&&c&b=2=3")!;
  const parameters = queryParametersOf(uri);
  // The second "b" overwrites the value but not the place of the first, and is split at its first
  // "=" only. "%zz" can't be decoded and stays as written; the empty piece between "&&" is
  // skipped.
  assert.deepEqual([...parameters], Object.entries({ b: "2=3", a: "%zz", c: "" }));
  // Writing escapes the "%" of the undecodable value, so "%zz" becomes "%25zz".
  assert.equal(withQuery(uri, parameters.set("b", "é")).query, "b=%C3%A9&a=%25zz&c=");
});

test("texts are escaped and read back", () => {
  // Half a surrogate pair is replaced by U+FFFD, the bytes EF BF BD, because `encodeURIComponent`
  // throws on it.
  assert.equal(encodeUriComponent("a b/!'()*~\ud800"), "a%20b%2F!'()*~%EF%BF%BD");
  assert.equal(encodeFormComponent("a+b 50%中-._~!'()*"), "a%2Bb+50%25%E4%B8%AD-._~%21%27%28%29%2A");
  assert.equal(decodeUriText("%E4%BD%A0+"), "你+");
  assert.equal(decodeFormText("%E4%BD%A0+"), "你 ");
  // "%E4%BD" has two bytes of a three-byte character, and FF never occurs in UTF-8.
  for (const broken of ["%zz", "%", "%E4%BD", "%FF"]) assert.equal(decodeUriText(broken), null, broken);
});
